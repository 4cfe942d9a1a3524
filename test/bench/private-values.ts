/*
 * Times PiiMap.redact on about a million characters of prose, beside a loop that only looks at
 * each character. The map and the text are built once, when the module loads, so neither is part
 * of the measured time.
 */
import { PiiMap } from '../../src/capabilities/profile/internal/pii-map.ts';
import type { ProfileField } from '../../src/shared/sdk/index.ts';
import { measure, type Wait } from '../measure.ts';

/**
 * The label doubles as the id, so fields need different labels to have different ids.
 */
const field = (
  label: string,
  piiType: ProfileField['piiType'],
  value: unknown,
  fieldType: ProfileField['fieldType'] = 'text',
): ProfileField => ({ id: label, profileId: '1', label, fieldType, value, piiType, sortOrder: 0 });

const map = new PiiMap();
// The values have several shapes: strings, objects for the phone and the address, and lists for
// education and experience. The twelve documents get values such as X1-7654321 and X2-15308642.
map.buildFromFields([
  field('First Name', 'name', 'Avery'),
  field('Last Name', 'name', 'Lindgrove'),
  field('Email', 'email', 'avery.lindgrove@example.com'),
  field('Phone', 'phone', { countryCode: '+1', number: '(415) 555-0132' }, 'phone'),
  field(
    'Address',
    'location',
    { city: 'Sacramento', state: 'CA', country: 'United States', postalCode: '95814' },
    'address',
  ),
  field('LinkedIn URL', 'url', 'https://www.linkedin.com/in/avery-lindgrove-example'),
  field('GitHub URL', 'url', 'https://github.com/avery-lindgrove-example'),
  field('Education', 'school', [{ school: 'Redwood Bay University' }, { school: 'Millbrook College' }], 'education'),
  field('Experience', 'employer', [{ company: 'Northlight Systems' }, { company: 'Tidepool Software' }], 'experience'),
  field('Work Authorization', 'work_auth', 'US Citizen', 'select'),
  field('Requires Sponsorship', 'work_auth', 'false', 'boolean'),
  field('Gender', 'demographic', 'Prefer to self-describe', 'select'),
  field('Veteran Status', 'demographic', 'I am not a protected veteran', 'select'),
  field('Disability', 'demographic', "I don't wish to answer", 'select'),
  ...Array.from({ length: 12 }, (_, index) =>
    field(`Document ${index}`, 'sensitive', `X${index}-${7_654_321 * index}`),
  ),
]);

/**
 * Each repetition holds Avery and Sacramento, both values of the map, so there is something to
 * find among much ordinary text.
 */
const PROSE = `The committee met on Thursday — in the town hall, as it does every month — and heard what Avery had to say
  about the plan for the northern harbour. Nobody found the estimate of 240 boats too high, because most of them would
  only call there in summer. The older members remembered a time when the quay was empty from October to May; the younger
  ones asked who would pay for the lights. In the end it was agreed to wait for the letter from Sacramento. `;
/**
 * Rounds up to whole repetitions, so the page has at least 2 ** 20 characters. If the prose had
 * 400, that would be 2,622 repetitions and 1,048,800 characters.
 */
const PAGE = PROSE.repeat(Math.ceil(2 ** 20 / PROSE.length));

export default async function* (): AsyncGenerator<Wait> {
  const hide = () => void map.redact(PAGE);
  yield await measure('1 MB of text has no private values any more', hide, 'a look at each character', look, 21);
}

function look(): void {
  let spaces = 0;
  for (let at = 0; at < PAGE.length; at++) if (PAGE.charCodeAt(at) === 32) spaces++;
  // Gives the count a use, so that an optimising engine has no ground to drop the loop.
  if (spaces === 0) throw new Error('The text is empty.');
}

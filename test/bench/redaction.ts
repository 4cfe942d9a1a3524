/** What hiding the user's values costs main, beside reading the text once. */
import { PiiMap } from '../../src/capabilities/profile/internal/pii-map.ts';
import type { ProfileField } from '../../src/shared/sdk/index.ts';

/**
 * `value` is unknown because its shape depends on the field type: a string for most, an object or
 * a list for others.
 */
const field = (
  label: string,
  piiType: ProfileField['piiType'],
  value: unknown,
  fieldType: ProfileField['fieldType'] = 'text',
): ProfileField => ({ id: label, profileId: '1', label, fieldType, value, piiType, sortOrder: 0 });

const map = new PiiMap();
// Built once, before anything is timed. Document 3, for example, gets the value X3-22962963, since
// 7,654,321 × 3 = 22,962,963, and the letter below contains it.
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

const prose = `The committee met on Thursday — in the town hall, as it does every month — and heard what Avery had to say
  about the plan for the northern harbour. Nobody found the estimate of 240 boats too high, because most of them would
  only call there in summer. The older members remembered a time when the quay was empty from October to May; the younger
  ones asked who would pay for the lights. In the end it was agreed to wait for the letter from Sacramento. `;
/**
 * Nearly all of this is values, and some are written otherwise than in the map: the phone number
 * stands here as 415 555 0132, but as (415) 555-0132 in its field.
 */
const letter = `Avery Lindgrove, +1 415 555 0132, avery.lindgrove@example.com, Sacramento, CA 95814, United States,
  Redwood Bay University, X3-22962963: {"sponsorship": false}. `;

/**
 * Two opposite loads: long text with few values, and 102,400 characters dense with them. A limit
 * is only printed beside the time; going over it does not fail the run.
 */
const cases = [
  { name: '1 MB of prose', text: fill(prose, 2 ** 20), limit: 10 },
  { name: '100 KB full of values', text: fill(letter, 100 * 2 ** 10), limit: 5 },
];
for (const { name, text, limit } of cases) {
  // Both are timed on the same text, so the ratio does not depend on its length alone: 6 ms to
  // redact and 1.5 ms to read are printed as 4.0 times.
  const times = { read: median(() => read(text)), redact: median(() => map.redact(text)) };
  // One more redaction, outside the timing, provides the text that `restore` is measured on.
  const redacted = map.redact(text);
  console.log(
    `redact ${name}: ${times.redact.toFixed(1)} ms (limit ${limit}), ${(times.redact / times.read).toFixed(1)} times a look at each character; restore: ${median(() => map.restore(redacted)).toFixed(1)} ms`,
  );
}

function read(text: string): number {
  let spaces = 0;
  for (let at = 0; at < text.length; at++) if (text.charCodeAt(at) === 32) spaces++;
  return spaces;
}

function fill(text: string, length: number): string {
  // Repeats the text until it is long enough and cuts it to the exact length, so the end may fall
  // inside a word. For 300 characters and a length of 1,000 that is four repetitions, 1,200
  // characters, cut to 1,000. An empty text throws, since the count becomes infinite.
  return text.repeat(Math.ceil(length / text.length)).slice(0, length);
}

function median(run: () => unknown): number {
  // The first runs may be slower while the engine is still compiling the code; a median gives them
  // little weight.
  const times = Array.from({ length: 21 }, () => {
    const start = performance.now();
    run();
    return performance.now() - start;
  });
  // Of 21 sorted times, index 10 has ten on either side. The index is fixed, so it has to change
  // together with the count above.
  return times.sort((a, b) => a - b)[10]!;
}

/*
 * Runs the tools of a fill run against a served copy of the form in a real page, from the scan to
 * the submission. One server, bridge and folder serve all the tests, while each test starts with a
 * new run, a freshly loaded page and an empty `told`. Every answer passes through `call`, which
 * adds it to `told`, so that a test can check what has been disclosed. When the form is sent, the
 * script of the page replaces the title and body with the result, and the test reads it from
 * there.
 */
import assert from 'node:assert/strict';
import { mkdtemp, readFile, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { after, before, beforeEach, test } from 'node:test';
import { startTestPages, type TestPages } from '../../../../../shell/chromium/testing/pages.ts';
import { openTestBridge } from '../../../../browser/testing.ts';
import type { PrivateFillRun } from '../../agent-tools/fill-run.ts';
import { createTabFillRun } from '../../agent-tools/tab-fill-run.ts';
import { answerOf } from '../../agent-tools/testing-calls.ts';
import type { FormField, ScanCoverage } from '../form-adapter.ts';

/**
 * There is no `Full Name` here, yet the test asks for it and expects `Maria Lopez`, so it has to
 * be put together from two entries. The location likewise needs the state as well as the city.
 */
const PROFILE = {
  'First Name': 'Maria',
  'Last Name': 'Lopez',
  Email: 'maria@example.com',
  Phone: '+1 503 555 0137',
  City: 'Portland',
  State: 'OR',
  LinkedIn: 'https://linkedin.example/maria',
  Company: 'Globex',
  'Education School': 'Aalto University',
};
/**
 * Parts of the profile that no answer may contain. The school is not among them, because the scan
 * itself lists it as an option, and neither is `OR`, which occurs inside ordinary words.
 */
const HIDDEN = /maria|lopez|503 555|portland|linkedin\.example|globex/i;

/**
 * The scan uses the name of a control as the id of its field, so these constants serve both to
 * address a question and to find its answer in what was sent.
 */
const LANGUAGES = 'cards[a69a985a-eae9-4c14-90fb-b5a4b891523e][field0]';
const NICKNAME = 'cards[a69a985a-eae9-4c14-90fb-b5a4b891523e][field1]';
const AUTHORIZED = 'cards[1c719ca9-5069-4afe-9e82-39ca420e0edb][field0]';
const SPONSORSHIP = 'cards[1c719ca9-5069-4afe-9e82-39ca420e0edb][field1]';
const UNIVERSITY = 'cards[3da58b41-acf5-40a1-945e-c7f047ef8050][field0]';
const NOTETAKER = 'cards[73796cde-fc01-4758-9002-c85155f3503d][field0]';
const PROJECT = 'cards[ce72d538-c9ad-41f3-8e9a-618d40c82e3a][field0]';
/**
 * This name is built from the id of the survey and the position of the question in its template,
 * here the first.
 */
const AGE = 'surveysResponses[bac3a9d1-51c7-4a54-9c3c-0f3a5b1f7e20][responses][field0]';

let engine: TestPages;
let bridge: Awaited<ReturnType<typeof openTestBridge>>;
let folder: string;
let run: PrivateFillRun;
/** All that a model would have read. */
let told: string;

before(async () => {
  process.env.ZIVRA_FILL_DWELL_MS = '0';
  const files = ['form.page.html', 'form.page.js'].map((name) => readFile(join(import.meta.dirname, name), 'utf8'));
  const [html, script] = await Promise.all(files);
  // Every request gets the same page. The script follows the markup because it looks up the form
  // and its fields as soon as it runs.
  engine = await startTestPages((_request, response) => {
    response.writeHead(200, { 'content-type': 'text/html' }).end(`${html}<script>${script}</script>`);
  });
  bridge = await openTestBridge(engine.openPage());
  folder = await mkdtemp(join(tmpdir(), 'lever-'));
});
// Closes in the reverse order of opening: the bridge works on a page of the engine, so it goes
// first.
after(async () => {
  delete process.env.ZIVRA_FILL_DWELL_MS;
  await bridge.close();
  await engine.close();
  await rm(folder, { recursive: true });
});
beforeEach(async () => {
  told = '';
  const resumePath = join(folder, 'Maria Lopez.pdf');
  await writeFile(resumePath, 'resume');
  const source = { current: async () => ({ tabId: 'a', bridge }) };
  run = createTabFillRun({ source, profile: { ...PROFILE, resumePath }, signal: new AbortController().signal });
  // Loading the page again discards what an earlier test has typed, and brings the form back after
  // a submission has replaced the body.
  await bridge.navigate(engine.site);
});

/**
 * The type of the answer is asserted, not checked. Only answers are recorded and not the
 * parameters, since the test itself supplies those.
 */
async function call<Answer = { ok: boolean }>(tool: string, params?: object): Promise<Answer> {
  const answer = (await answerOf(run, tool, params)) as Answer;
  told += JSON.stringify(answer);
  return answer;
}

interface Scan {
  adapter: string;
  fields: FormField[];
  coverage: ScanCoverage;
}

test('a scan shows the questions as people read them, and misses no control', async () => {
  const { adapter, fields, coverage } = await call<Scan>('scan_form');
  // Builds one line for each field: label, `*` if required, `?` if conditional, role, then
  // options. `What is your age range??` therefore has its own question mark and that of a
  // conditional field.
  const lines = fields.map(({ label, role, required, conditional, options = [] }) => {
    const texts = options.map((it) => (typeof it === 'string' ? it : it.text));
    return [label, required ? '*' : '', conditional ? '?' : '', ` ${role}`, texts.length > 0 && `: ${texts.join(', ')}`]
      .filter(Boolean)
      .join('');
  });
  assert.deepEqual({ adapter, unseen: coverage.unseenIds }, { adapter: 'lever', unseen: [] });
  // The order is that of the scan: standard questions, custom pronouns, cards, surveys, and last
  // what was found outside of these.
  assert.deepEqual(lines, [
    'Resume/CV* file',
    'Full name* text',
    'Email* text',
    'Phone text',
    'Current location* text',
    'Pronouns checkbox-group: He/him, She/her, They/them, Custom',
    'Current company text',
    'LinkedIn URL text',
    'GitHub URL text',
    'Portfolio URL text',
    'What is your location? select: Canada, United States',
    'Custom pronouns? text',
    'Language Skill(s) (Check all that apply)* checkbox-group: English (ENG), Spanish (SPA), French (FRA), Choose not to disclose, Other',
    'Preferred Name | What would you like us to call you? text',
    'Are you legally authorized to work in the country for which you are applying?* radio-group: Yes, No',
    'Will you now or in the future require sponsorship for employment visa status (e.g., H-1B, etc.)?* radio-group: Yes, No',
    'Which university are you currently attending or did you last attend?* select: Aalborg University, Aalto University, Academy of Technology - AOT, Other (School Not Listed)',
    'As part of our interview process, we may use AI notetakers to transcribe conversations.* radio-group: Yes, I consent, No, I do not consent',
    'What has been your favorite project or proudest accomplishment? Why? textarea',
    'What is your age range?? radio-group: 18-20, 21-29, 30-39, 40 or older, I prefer not to answer',
    'Additional information textarea',
  ]);
});

test('the form is filled from the profile and sent, also with what it shows only after an answer', async () => {
  await call('scan_form');
  // The upload comes before the filling because the page, two seconds after a resume is chosen,
  // writes its own name, email and company over the fields. The values expected below show that
  // those of the profile prevail.
  await call('upload_files');
  const answers = await call<{ label: string; ok: boolean }[]>('fill_fields', {
    fields: [
      { id: 'name', attribute: 'Full Name' },
      { id: 'email', attribute: 'Email' },
      { id: 'phone', attribute: 'Phone' },
      { id: 'location', attribute: 'City' },
      { id: 'org', attribute: 'Company' },
      { id: 'urls[LinkedIn]', attribute: 'LinkedIn' },
      { id: NICKNAME, attribute: 'First Name' },
      { id: UNIVERSITY, attribute: 'Education School' },
      { id: PROJECT, value: 'A bridge.\nIt holds.' },
    ],
  });
  // The two languages go to the same group, and the second must not undo the first. `Custom` and
  // `Canada` each make the page show a question that was hidden until then.
  const choices = [
    [LANGUAGES, 'English (ENG)'],
    [LANGUAGES, 'Spanish (SPA)'],
    [AUTHORIZED, 'Yes'],
    [SPONSORSHIP, 'No'],
    [NOTETAKER, 'Yes, I consent'],
    ['pronouns', 'Custom'],
    ['candidate-location', 'Canada'],
  ];
  // One choice at a time, since each acts on the same page and some change what it shows.
  for (const [field_id, option] of choices) answers.push(await call('choose', { field_id, option }));
  // The first scan reported the age and the custom pronouns as conditional, without a target to
  // act on. Only a new scan, after they are shown, gives them one.
  await call('scan_form');
  answers.push(await call('choose', { field_id: AGE, option: '30-39' }));
  answers.push(await call('fill_field', { id: 'lv:custom-pronouns', value: 'ze/zir' }));
  // Comparing the failed answers with an empty list makes a failure show which fields went wrong.
  assert.deepEqual(
    answers.filter(({ ok }) => !ok),
    [],
  );
  await call('submit');

  assert.equal(await bridge.evaluate('document.title'), 'sent');
  // The entries follow the order of the form, and the page leaves out empty ones such as the
  // GitHub link. The box `Custom` has no name and sends nothing itself, so `pronouns` holds only
  // the typed text. For `Portland` alone the page suggests the places in Maine and Texas, because
  // it shows two at most; the one in Oregon appears only once more of it is typed.
  assert.deepEqual(JSON.parse((await bridge.evaluate('document.body.textContent')) as string), [
    ['resume', 'Maria Lopez.pdf'],
    ['name', 'Maria Lopez'],
    ['email', 'maria@example.com'],
    ['phone', '+1 503 555 0137'],
    ['location', 'Portland, OR, USA'],
    ['selectedLocation', '{"name":"Portland, OR, USA"}'],
    ['pronouns', 'ze/zir'],
    ['org', 'Globex'],
    ['urls[LinkedIn]', 'https://linkedin.example/maria'],
    [LANGUAGES, 'English (ENG)'],
    [LANGUAGES, 'Spanish (SPA)'],
    [NICKNAME, 'Maria'],
    [AUTHORIZED, 'Yes'],
    [SPONSORSHIP, 'No'],
    [UNIVERSITY, 'Aalto University'],
    [NOTETAKER, 'Yes, I consent'],
    [PROJECT, 'A bridge.\nIt holds.'],
    [AGE, '30-39'],
  ]);
  assert.doesNotMatch(told, HIDDEN);
});

// `Port` begins all three places of the page but is the name of none. The call has to fail, and
// must not leave behind text for which no place was chosen.
test('a place that the page does not offer leaves the field empty', async () => {
  await call('scan_form');
  const { ok } = await call('fill_field', { id: 'location', value: 'Port' });
  assert.deepEqual([ok, await bridge.evaluate('document.querySelector("#location-input").value')], [false, '']);
});

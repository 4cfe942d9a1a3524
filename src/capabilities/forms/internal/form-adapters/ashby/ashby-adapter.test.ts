/*
 * Runs the Ashby adapter end to end in a real browser, against a local page that imitates the
 * vendor's form. One server and one bridge serve all the tests, while each test gets a new run and
 * a newly loaded page. Tests talk to the run through its tools, as a model would, and then look
 * into the page to see what really happened. What the tools answer is gathered in one string, so
 * that the last test can check that no personal value was told.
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
import { parsePage } from '../page-document.ts';
import { scanAshby } from './scan.ts';

const POSTING = 'https://jobs.ashbyhq.com/acme/0b2a4b7e-0000-4000-8000-1234567890ab/application';
const PROFILE = {
  'Full Name': 'Maria Lopez',
  Email: 'maria@example.com',
  Phone: '+1 503 555 0137',
  City: 'Portland',
  State: 'OR',
  LinkedIn: 'https://linkedin.example/maria',
  'Education School': 'Aalto University',
};
/**
 * The school is left out on purpose: Aalto University is also an option of the form, so a scan
 * shows it anyway.
 */
const HIDDEN = /maria|lopez|503 555|portland|linkedin\.example/i;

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
  // Any request gets the same page. The script is put inline after the markup, so it finds the
  // root element and the posting data when it runs.
  engine = await startTestPages((_request, response) => {
    response.writeHead(200, { 'content-type': 'text/html; charset=utf-8' }).end(`${html}<script>${script}</script>`);
  });
  bridge = await openTestBridge(engine.openPage());
  bridge.url = async () => POSTING; // the vendor's pages are known by their address
  folder = await mkdtemp(join(tmpdir(), 'ashby-'));
});
after(async () => {
  delete process.env.ZIVRA_FILL_DWELL_MS;
  await bridge.close();
  await engine.close();
  await rm(folder, { recursive: true });
});
// Loading the page again empties its answers, and the new run knows no fields yet, so no test
// depends on the one before it.
beforeEach(async () => {
  told = '';
  // The file name holds the applicant's name, so a tool that told the path or the name of the file
  // would be caught by HIDDEN.
  const resumePath = join(folder, 'Maria Lopez.pdf');
  await writeFile(resumePath, 'resume');
  const source = { current: async () => ({ tabId: 'a', bridge }) };
  run = createTabFillRun({ source, profile: { ...PROFILE, resumePath }, signal: new AbortController().signal });
  await bridge.navigate(engine.site);
});

/**
 * Tests must call tools through here and not through answerOf, or the answer would escape the
 * privacy check on told.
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

/**
 * Kept by name because it is in the definition from the start but on the page only after
 * sponsorship is answered with Yes.
 */
const VISA = 'text Which visa do you hold?* (later)';
const AUTOFILL = 'file Autofill from resume';
/**
 * Written in the format of asRead and in the order of the form: a star for required, "(later)" for
 * conditional, then the options.
 */
const QUESTIONS = [
  'text Name*',
  'text Email*',
  'text Phone Number',
  'select Where are you based?*',
  'file Resume*',
  'text LinkedIn',
  'radio-group Which team appeals to you?*: Browsers, Compilers, Other',
  'checkbox-group Which of these do you speak?: English, Spanish, Other',
  'select Where did you study?: Aalborg University, Aalto University, University of Aalto Bay, Other',
  'select Which tools do you know?: Git, Make, Ninja',
  'select Are you authorized to work in the United States?*: Yes, No',
  'select Will you need sponsorship?*: Yes, No',
  VISA,
  'checkbox I have read the privacy notice*',
  'text Years of experience',
  'text When could you start?',
  'textarea What are you proud of?*',
  'text How sure are you?',
  'radio-group Gender: Male, Female, Decline to self-identify',
  'radio-group Race: Caucasian, Asian, Other',
];

test('a scan shows the questions as people read them, and misses no control', async () => {
  const { adapter, fields, coverage } = await call<Scan>('scan_form');
  assert.deepEqual({ adapter, unseen: coverage.unseen }, { adapter: 'ashby', unseen: 0 });
  // With the definition the autofill upload comes last, as it is no question of the posting;
  // without it, the next test finds it first, where it stands on the page.
  assert.deepEqual(fields.map(asRead), [...QUESTIONS, AUTOFILL]);
});

test('so does one without the definition, but it leaves them to the user', async () => {
  const dom = parsePage((await bridge.evaluate('document.documentElement.outerHTML')) as string);
  // No schema and no controls are passed, so the scan has nothing but the markup to go by.
  const { fields, coverage } = scanAshby({ controls: [], dom });
  assert.equal(coverage?.unseen, 0);
  const shown = QUESTIONS.filter((it) => it !== VISA);
  // The options of these two lists are in the markup only while the list is open, so "Where did
  // you study?: Aalborg University, ..." is cut to "Where did you study?".
  const withoutLongLists = shown.map((it) => it.replace(/(study|tools do you know)\?:.*/, '$1?'));
  assert.deepEqual(fields.map(asRead), [AUTOFILL, ...withoutLongLists]);
  // Lists the fields that are not marked as needing input: the autofill upload alone, so every
  // question is left to the user.
  assert.deepEqual(
    fields.filter((it) => !it.needsInput).map(({ label }) => label),
    ['Autofill from resume'],
  );
});

test('an answer that the page does not offer is reported, and changes nothing', async () => {
  const { fields } = await call<Scan>('scan_form');
  const idOf = (label: string) => fields.find((it) => it.label === label)!.id;
  const answer = async (label: string, value: string) => {
    return (await call('fill_field', { id: idOf(label), value })).ok;
  };
  const study = 'Where did you study?';
  const shown = (label: string) =>
    bridge.evaluate(`document.querySelector('[data-field-path="${idOf(label)}"] input').value`);
  // The page knows a Portland in Maine, Texas and Oregon but none in NY, so the pick must fail and
  // leave no typed text behind.
  assert.deepEqual(
    [await answer('Where are you based?', 'Portland, NY'), await shown('Where are you based?')],
    [false, ''],
  );
  assert.equal(await answer(study, 'Aalto University'), true);
  // A failed pick must not cost the earlier answer: the box shows Aalto University again, not
  // Oxford.
  assert.deepEqual([await answer(study, 'Oxford'), await shown(study)], [false, 'Aalto University']);
  assert.equal(await answer('Will you need sponsorship?', 'maybe'), false);
  // Both refused answers are required, so the page must name them as missing; this proves that
  // nothing was stored behind what the box shows.
  await call('submit');
  assert.match((await bridge.evaluate('document.title')) as string, /^missing: .*Where are you based\?.*sponsorship/);
});

test('the form is filled from the profile and sent, though each answer makes the page build it anew', async () => {
  const { fields } = await call<Scan>('scan_form');
  const idOf = (label: string) => fields.find((it) => it.label === label)!.id;
  const answers: { ok: boolean }[] = [];
  // Only the Resume question may get the file. The autofill input takes files too, but a file
  // there makes the page overwrite an answer.
  assert.deepEqual(await call('upload_files'), { uploaded: [{ field: 'Resume', kind: 'resume' }], skipped: [] });
  answers.push(
    ...(await call<{ ok: boolean }[]>('fill_fields', {
      fields: [
        { id: idOf('Name'), attribute: 'Full Name' },
        { id: idOf('Email'), attribute: 'Email' },
        { id: idOf('Phone Number'), attribute: 'Phone' },
        { id: idOf('Where are you based?'), attribute: 'City' },
        { id: idOf('LinkedIn'), attribute: 'LinkedIn' },
        { id: idOf('Where did you study?'), attribute: 'Education School' },
        { id: idOf('Years of experience'), value: '7' },
        { id: idOf('How sure are you?'), value: 'Very' },
        { id: idOf('What are you proud of?'), value: 'A bridge.\nIt holds.' },
        { id: idOf('Which tools do you know?'), value: 'Git, Ninja' },
      ],
    })),
  );
  // Some pairs repeat on purpose. The second Yes for work authorization would take the answer back
  // if the button were pressed again, and sponsorship goes from No to Yes to prove that an answer
  // can change. The two languages must add up, not replace each other.
  const choices = [
    ['Which team appeals to you?', 'Other'],
    ['Which of these do you speak?', 'English'],
    ['Which of these do you speak?', 'Other'],
    ['Are you authorized to work in the United States?', 'Yes'],
    ['Are you authorized to work in the United States?', 'Yes'],
    ['Will you need sponsorship?', 'No'],
    ['Will you need sponsorship?', 'Yes'],
    ['I have read the privacy notice', 'Yes'],
    ['Gender', 'Male'],
    ['Race', 'Asian'],
  ];
  for (const [label, option] of choices) answers.push(await call('choose', { field_id: idOf(label!), option }));
  // The visa question has been on the page only since sponsorship became Yes, so the run has to
  // scan again before filling it. The id still comes from the first scan and must hold across
  // both.
  await call('scan_form');
  answers.push(await call('fill_field', { id: idOf('Which visa do you hold?'), value: 'H-1B' }));
  assert.deepEqual(
    answers.filter(({ ok }) => !ok),
    [],
  );
  await call('submit');

  assert.equal(await bridge.evaluate('document.title'), 'sent');
  // The page leaves its answers as JSON in the body. City alone fits three places, and the one in
  // Oregon must win although Maine is listed first; the profile has OR as its state.
  assert.deepEqual(JSON.parse((await bridge.evaluate('document.body.textContent')) as string), [
    ['Name', 'Maria Lopez'],
    ['Email', 'maria@example.com'],
    ['Phone Number', '+1 503 555 0137'],
    ['Where are you based?', 'Portland, Oregon, United States'],
    ['Resume', 'Maria Lopez.pdf'],
    ['LinkedIn', 'https://linkedin.example/maria'],
    ['Which team appeals to you?', 'Other'],
    ['Which of these do you speak?', ['English', 'Other']],
    ['Where did you study?', 'Aalto University'],
    ['Which tools do you know?', ['Git', 'Ninja']],
    ['Are you authorized to work in the United States?', 'Yes'],
    ['Will you need sponsorship?', 'Yes'],
    ['Which visa do you hold?', 'H-1B'],
    ['I have read the privacy notice', 'agreed'],
    ['Years of experience', '7'],
    ['What are you proud of?', 'A bridge.\nIt holds.'],
    ['How sure are you?', 'Very'],
    ['Gender', 'Male'],
    ['Race', 'Asian'],
  ]);
  // Covers scans, uploads, fills and choices alike, since call recorded every answer of this test.
  assert.doesNotMatch(told, HIDDEN);
});

/**
 * A required select "Will you need sponsorship?" with two options reads "select Will you need
 * sponsorship?*: Yes, No". Options may be plain strings or objects with a text.
 */
function asRead({ label, role, required, conditional, options = [] }: FormField): string {
  const texts = options.map((it) => (typeof it === 'string' ? it : it.text));
  const marks = `${required ? '*' : ''}${conditional ? ' (later)' : ''}`;
  return `${role} ${label}${marks}${texts.length > 0 ? `: ${texts.join(', ')}` : ''}`;
}

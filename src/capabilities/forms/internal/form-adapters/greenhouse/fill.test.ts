/*
 * Fills a Greenhouse form in Chromium through the agent's tools and compares what the page sends
 * with what the profile and the answers say. A local server delivers the form and keeps the body
 * posted to /sent in a shared variable, which each case clears before it navigates. Engine, page
 * and bridge are shared as well, so the cases rely on running one after another.
 */
import assert from 'node:assert/strict';
import { mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { after, before, test } from 'node:test';
import { until } from '../../../../../shell/chromium/testing/engine.ts';
import { bundlePageScript } from '../../../../../shell/chromium/testing/page-script.ts';
import { evaluate, startTestPages, type TestPages } from '../../../../../shell/chromium/testing/pages.ts';
import type { Page } from '../../../../../shell/types.ts';
import { openTestBridge } from '../../../../browser/testing.ts';
import { FieldIndex } from '../../agent-tools/field-index.ts';
import { answerOf, startTestRun } from '../../agent-tools/testing-calls.ts';
import type { FormField } from '../form-adapter.ts';

const JOB = 'https://boards.greenhouse.io/acme/jobs/1000001';
/**
 * Made while the module loads, because the paths in PROFILE need it. The after hook removes it.
 */
const FOLDER = mkdtempSync(join(tmpdir(), 'zivra-greenhouse-'));
const PROFILE = {
  'First Name': 'Maria',
  'Last Name': 'Lopez',
  Email: 'maria@example.com',
  Phone: '+15035550143',
  Address: 'Portland, OR, 12 Rose Street, 97201, United States',
  City: 'Portland',
  State: 'OR',
  Country: 'United States',
  'Education School': 'University of Portland',
  resumePath: join(FOLDER, 'resume.pdf'),
  coverLetterPath: join(FOLDER, 'letter.pdf'),
};
/**
 * The brackets end up in the ids of the boxes, such as "question_63179978[]_0", so a selector has
 * to quote or escape them.
 */
const OFFICES = 'question_63179978[]';
const OFFICE_BOXES = ['Lisbon', 'Oslo', 'Rome'].map((office, at) => {
  const id = `${OFFICES}_${at}`;
  return `<input type="checkbox" id="${id}" name="${OFFICES}" value="${at}"><label for="${id}">${office}</label>`;
});
const OFFICE_QUESTION = `<fieldset id="${OFFICES}"><legend>Which offices suit you?*</legend>${OFFICE_BOXES.join('')}</fieldset>`;
/**
 * Personal values that no tool answer may contain. The phone number is caught with and without its
 * hyphen.
 */
const HIDDEN = /maria|lopez|555-?0143|portland|rose street/i;
/** By the label that a person reads. */
const ANSWERS: [label: string, answer: { attribute: string } | { value: string }][] = [
  ['First Name', { attribute: 'First Name' }],
  ['Last Name', { attribute: 'Last Name' }],
  ['Email', { attribute: 'Email' }],
  ['Country', { attribute: 'Country' }],
  ['Phone', { attribute: 'Phone' }],
  ['Location (City)', { attribute: 'City' }],
  ['School', { attribute: 'Education School' }],
  ['Degree', { value: "Master's Degree" }],
  ['Discipline', { value: 'Law' }],
  ['Why do you want to work at Acme?', { value: 'I like braces.\nAnd quotes.' }],
  ['Are you legally authorized to work in the United States for our Company?', { value: 'Yes' }],
  ['Are you currently located in the US?', { value: 'No' }],
  ['Gender', { value: 'Male' }],
  ['Race or Ethnicity', { value: 'Asian, Black, or African American' }],
];
/**
 * The comparison is strict and covers the whole form, so fields left alone are listed with their
 * empty values. The one answer "Asian, Black, or African American" has to select two options, the
 * second of which contains a comma itself, so splitting at each comma would not do.
 */
const SENT = {
  first_name: 'Maria',
  last_name: 'Lopez',
  preferred_name: '',
  email: 'maria@example.com',
  country: 'United States +1',
  phone: '+15035550143',
  'candidate-location': 'Portland, Oregon, United States',
  resume: 'resume.pdf',
  cover_letter: 'letter.pdf',
  'school--0': 'University of Portland',
  'degree--0': "Master's Degree",
  'discipline--0': 'Law',
  question_39003999002: 'I like braces.\nAnd quotes.',
  question_39004000002: '',
  question_39004001002: '',
  question_39004003002: 'Yes',
  question_39004004002: 'No',
  question_39004005002: 'Mexico',
  4033064002: 'Male',
  4033069002: ['Asian', 'Black, or African American'],
  gdpr_demographic_data_consent_given_1: true,
  [`${OFFICES}_0`]: false,
  [`${OFFICES}_1`]: true,
  [`${OFFICES}_2`]: true,
};

let engine: TestPages;
let page: Page;
let bridge: Awaited<ReturnType<typeof openTestBridge>>;
let sent: unknown;

before(async () => {
  process.env.ZIVRA_FILL_DWELL_MS = '0';
  // The uploads need files on disk. Their content does not matter, since only the names are
  // compared.
  for (const path of [PROFILE.resumePath, PROFILE.coverLetterPath]) writeFileSync(path, 'It');
  const script = await bundlePageScript(join(import.meta.dirname, 'live-form.page.js'));
  engine = await startTestPages(async (request, response) => {
    const { url = '' } = request;
    if (script.answer(url, response)) return;
    if (url === '/sent') {
      sent = JSON.parse((await request.toArray()).join(''));
      response.end();
      return;
    }
    // "$&" puts the matched tag back, so the question about offices lands right before the submit
    // block.
    const html = read('form.page.html').replace('<div class="application--submit">', `${OFFICE_QUESTION}$&`);
    response.setHeader('content-type', 'text/html').end(html.replace('</body>', script.tag));
  });
  page = engine.openPage();
  bridge = await openTestBridge(page);
});
after(async () => {
  delete process.env.ZIVRA_FILL_DWELL_MS;
  // The before hook may have failed before these were set.
  await bridge?.close();
  await engine?.close();
  rmSync(FOLDER, { recursive: true });
});

/**
 * Several old answers are near misses: "Law Enforcement" for "Law", Portland in Maine for the one
 * in Oregon, and Canada with the same +1. "Asian" is already right and has to remain selected when
 * the second option joins it.
 */
const OLD = {
  first_name: 'Mario',
  country: 'Canada +1',
  phone: '+14165550143',
  'candidate-location': 'Portland, Maine, United States',
  'discipline--0': 'Law Enforcement',
  question_39004003002: 'Yes',
  4033064002: 'Female',
  4033069002: ['Asian'],
};
const pages: { name: string; options?: object; definition?: true }[] = [
  { name: 'an empty form' },
  { name: 'a form that has old answers', options: { old: OLD }, definition: true },
  { name: 'a form that is built anew after each answer', options: { isRebuilding: true } },
];
for (const { name, options = {}, definition } of pages) {
  test(`${name} sends what the profile says`, async () => {
    sent = undefined;
    // The page gets the options of the case as JSON in its query.
    await bridge.navigate(`${engine.site}/?${encodeURIComponent(JSON.stringify(options))}`);
    await until(async () => (await evaluate(page, 'document.title')) === 'alive');
    const { signal } = new AbortController();
    // Stands in for the network with a stored embed page. With definition set, the bridge reports
    // the JOB address, from which greenhouseJob can read a board and a job.
    const fetcher = async () => ({ status: 200, body: read('embed.page.html') });
    const index = new FieldIndex({ bridge: definition ? at(JOB) : bridge, signal, fetcher });
    const run = startTestRun(bridge, PROFILE, index);
    /** The model reads placeholders in some labels. */
    const idOf = (label: string) => index.targets().find((it) => it.label.startsWith(label))!.id;
    // Each call checks two things besides its result: no personal value comes back, and no item,
    // whether alone or in a list, reports ok as false.
    const call = async (tool: string, params?: object) => {
      const answer = await answerOf(run, tool, params);
      assert.doesNotMatch(JSON.stringify(answer), HIDDEN);
      const failed = [answer].flat().filter((it) => (it as { ok?: boolean }).ok === false);
      assert.deepEqual(failed, []);
      return answer;
    };

    // The scan comes first, because idOf looks labels up among the targets of the index.
    await call('scan_form');
    // The cover letter is tied to its profile path before upload_files runs. The second scan then
    // has to list neither file.
    await call('fill_field', { id: idOf('Cover Letter'), attribute: 'coverLetterPath' });
    await call('upload_files');
    await call('fill_fields', { fields: ANSWERS.map(([label, answer]) => ({ id: idOf(label), ...answer })) });
    const { fields } = (await call('scan_form')) as { fields: FormField[] };
    assert.deepEqual(
      fields.filter(({ label }) => /^(?:Resume|Cover)/.test(label)),
      [],
      'a file that is given is asked for again',
    );
    // Depends on the "No" given above to being located in the US. Its id is looked up only now,
    // after the second scan.
    await call('fill_field', { id: idOf('If not, in which country?'), value: 'Mexico' });
    // One call for each box, and the second must not clear the first: SENT expects false, true,
    // true for Lisbon, Oslo, Rome.
    for (const option of ['Oslo', 'Rome']) await call('choose', { field_id: idOf('Which offices'), option });
    await call('choose', { field_id: idOf('By checking this box'), option: 'Yes' });
    await call('submit');
    // The post reaches the server on its own time, so the end of the submit call is not enough.
    await until(() => sent !== undefined);
    assert.deepEqual(sent, SENT);
  });
}

/** The page as if it lay at another address. */
function at(url: string): typeof bridge {
  // Only url is replaced. Methods are bound to the real bridge, because private fields would not
  // work with the proxy as this. Calls the bridge makes on itself therefore still see the real
  // address.
  return new Proxy(bridge, {
    get(target, name) {
      const value = Reflect.get(target, name);
      if (name === 'url') return async () => url;
      return typeof value === 'function' ? value.bind(target) : value;
    },
  });
}

function read(name: string): string {
  return readFileSync(join(import.meta.dirname, name), 'utf8');
}

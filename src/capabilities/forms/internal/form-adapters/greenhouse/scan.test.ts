/*
 * Checks the Greenhouse scan against a saved form page and a saved embed page, which holds the
 * vendor's definition of the questions. Fields are turned into short strings by asRead and
 * compared with lists of what a person would read. Small forms made by formWith cover checkbox
 * groups and files with a text alternative. Two tables then test which addresses count as jobs and
 * which pages fail to parse.
 */
import assert from 'node:assert/strict';
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import type { FormField } from '../form-adapter.ts';
import { parsePage } from '../page-document.ts';
import { greenhouseJob, parseEmbedSchema } from './embed-schema.ts';
import { scanGreenhouse } from './scan.ts';

const FORM = read('form.page.html');
const DEFINITION = read('embed.page.html');
const CONSENT =
  'By checking this box, I consent to Acme collecting, storing, and processing my responses to the demographic data surveys above.';
/**
 * One string for each field in page order: role, label, "*" if required, and "(several)" if more
 * than one choice is allowed.
 */
const SHOWN = [
  'text First Name*',
  'text Last Name*',
  'text Preferred First Name',
  'text Email*',
  'select Country*',
  'text Phone*',
  'select Location (City)*',
  'file Resume/CV*',
  'file Cover Letter',
  'select School',
  'select Degree',
  'select Discipline',
  'textarea Why do you want to work at Acme?*',
  'text LinkedIn Profile',
  'text Website',
  'select Are you legally authorized to work in the United States for our Company?*',
  'select Are you currently located in the US?*',
  'select Gender*',
  'select Race or Ethnicity (several)',
  `checkbox ${CONSENT}*`,
];
/**
 * These are in the definition but not on the saved page.
 */
const LATER = ['select If not, in which country?', "select I acknowledge Acme's privacy policy* (several)"];

test('the page tells what a person reads there', () => {
  // No definition is given, so labels, roles and required marks must come from the markup alone.
  const { fields, coverage } = scan(FORM);
  assert.deepEqual(fields.map(asRead), SHOWN);
  assert.equal(coverage?.unseen, 0);
});

test('the definition adds options and what comes later, and nothing twice', () => {
  const { fields, targets, coverage } = scan(FORM, DEFINITION);
  // Fields that the page shows have no conditional key at all, hence undefined and not false.
  const [later, shown] = [true, undefined].map((it) => fields.filter(({ conditional }) => conditional === it));
  // Sorted on both sides, because the fields of the definition come first and those that only the
  // page has follow, which is not the order of the page.
  assert.deepEqual(shown!.map(asRead).toSorted(), SHOWN.toSorted());
  assert.deepEqual(later!.map(asRead), LATER);
  assert.deepEqual(later![0]!.options, ['Canada', 'Mexico', 'Other']);
  assert.deepEqual(fields.find(({ label }) => /authorized/.test(label))?.options, ['Yes', 'No']);
  assert.equal(coverage?.unseen, 0);
  // Only shown fields have a target: a conditional one has no control to act on yet.
  assert.equal(targets.size, SHOWN.length);
});

test('checkboxes answer the question above them', () => {
  // The brackets belong to the name, so the ids and the selectors made from it must cope with
  // them.
  const name = 'question_63179978[]';
  const boxes = ['Acknowledge/Confirm', "Don't"].map(
    (text, at) => `<input type="checkbox" id="${name}_${at}" name="${name}"><label for="${name}_${at}">${text}</label>`,
  );
  const page = formWith(
    `<fieldset id="${name}"><legend>I acknowledge Acme's privacy policy*</legend>${boxes}</fieldset>`,
  );
  // With the definition the question would be a select, as in LATER. Checkboxes on the page must
  // win over that, so both runs expect the same role and options.
  for (const definition of [undefined, DEFINITION]) {
    const { fields, coverage } = scan(page, definition);
    const field = fields.find(({ role }) => role === 'checkbox-group');
    assert.equal(
      field && asRead(field).replace(' (several)', ''),
      "checkbox-group I acknowledge Acme's privacy policy*",
    );
    assert.deepEqual(field!.options, [
      { id: `${name}_0`, text: 'Acknowledge/Confirm' },
      { id: `${name}_1`, text: "Don't" },
    ]);
    assert.equal(coverage?.unseen, 0);
  }
});

test('a file and the text in its place answer one question', () => {
  const page = formWith(`<div role="group" aria-labelledby="it"><b id="it">Resume/CV*</b>
    <input type="file" id="resume"><textarea id="resume_text"></textarea></div>`);
  const { fields } = scan(page, DEFINITION);
  // Both ways to answer carry the same group, named after the question, so that filling one can
  // stand for the other.
  const both = fields.filter(({ requiredAlternativeGroup }) => requiredAlternativeGroup === 'gh:Resume/CV');
  assert.deepEqual(both.map(asRead), ['file Resume/CV*', 'textarea Resume/CV (text)*']);
});

/**
 * The host, scheme, port and path must match exactly. Refused are a slash after job_app, a token
 * with a letter, an encoded slash in the board, user info, another port, plain http, and a host
 * that merely starts with the right name.
 */
const addresses: [url: string, job: string | undefined][] = [
  ['https://boards.greenhouse.io/acme/jobs/123', 'acme 123'],
  ['https://job-boards.greenhouse.io/acme/jobs/123/?gh_src=1', 'acme 123'],
  ['https://boards.greenhouse.io/embed/job_app?for=acme&token=123', 'acme 123'],
  ['https://boards.greenhouse.io/embed/job_app/?for=acme&token=123', undefined],
  ['https://boards.greenhouse.io/embed/job_app?for=acme&token=12a', undefined],
  ['https://boards.greenhouse.io/ac%2Fme/jobs/123', undefined],
  ['https://boards.greenhouse.io:8443/acme/jobs/123', undefined],
  ['https://maria@boards.greenhouse.io/acme/jobs/123', undefined],
  ['http://boards.greenhouse.io/acme/jobs/123', undefined],
  ['https://boards.greenhouse.io.example.com/acme/jobs/123', undefined],
];
for (const [url, job] of addresses) {
  test(`${url} ${job ? 'is a job' : 'is none'}`, () => {
    const found = greenhouseJob(url);
    // Keeps undefined as it is, so an address that is no job compares with the undefined of the
    // table.
    assert.equal(found && `${found.board} ${found.job}`, job);
  });
}

/**
 * One page for each stage that can fail: finding the state, finding its closing brace, parsing it,
 * and finding the job in it. In the second, the only closing brace is inside a string and must not
 * count.
 */
const unreadable: [html: string, message: RegExp][] = [
  ['<p>', /^No __remixContext state in the Greenhouse embed page$/],
  ['window.__remixContext = {"a":"}"', /^Could not find a balanced __remixContext object literal$/],
  ['window.__remixContext = {a}', /^Could not parse Greenhouse page state: ./],
  ['window.__remixContext = {"state":[]}', /^No jobPost in the Greenhouse page state$/],
];
for (const [html, message] of unreadable) {
  test(`no definition: ${message.source}`, () => {
    assert.throws(() => parseEmbedSchema(html), { name: 'SchemaParseError', message });
  });
}

/**
 * Passes no live controls, so no field here can get options or a backend id from them.
 */
function scan(page: string, definition?: string) {
  const questions = definition && parseEmbedSchema(definition);
  return scanGreenhouse({ controls: [], dom: parsePage(page), ...(questions && { questions }) });
}

function formWith(markup: string): string {
  return `<form id="application-form"><label for="first_name">First Name</label><input id="first_name">${markup}</form>`;
}

function asRead({ role, label, required, selectionMode }: FormField): string {
  return `${role} ${label}${required ? '*' : ''}${selectionMode === 'multiple' ? ' (several)' : ''}`;
}

function read(name: string): string {
  return readFileSync(join(import.meta.dirname, name), 'utf8');
}

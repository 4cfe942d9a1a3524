/*
 * Recognizes Greenhouse job pages and reads their questions from the state inside the embed page.
 * greenhouseJob takes board and job from an address, fetchQuestions loads the embed page for them,
 * and parseEmbedSchema walks down to the posting and flattens its questions into one list. A
 * missing state or posting throws, while a question or option without a text label is skipped.
 */
import { FORM_VENDORS } from '../../../../../platform/config/index.ts';
import type { PageReader } from '../form-adapter.ts';
import { asRecord, type Json, parsePageState, recordsIn, SchemaParseError, textOf, vendorUrl } from '../page-state.ts';

const { boardHost, embedHost } = FORM_VENDORS.greenhouse;
const MARKER = 'window.__remixContext = ';
const POSTING_PATH = ['state', 'loaderData', 'routes/embed.job_app', 'jobPost'];
/** Hidden ones are the page's own. */
const FIELD_TYPES = ['input_text', 'textarea', 'input_file', 'multi_value_single_select', 'multi_value_multi_select'];

interface GreenhouseJobRef {
  board: string;
  job: string;
}

export interface GreenhouseSchemaField {
  /** The id of its control on the page. */
  name: string;
  type: string;
  options: string[];
}

export interface GreenhouseQuestion {
  label: string;
  required: boolean;
  fields: GreenhouseSchemaField[];
  section: 'application' | 'eeoc';
}

/** The job that the address of a job board names. */
export function greenhouseJob(address: string): GreenhouseJobRef | undefined {
  const url = vendorUrl(address, boardHost, embedHost);
  if (!url) return undefined;
  // "/acme/jobs/1000001" gives board "acme" and job "1000001". The embedded form has them in its
  // query instead, as in "/embed/job_app?for=acme&token=1000001".
  const [, ofPath, jobOfPath] = /^\/([^/]+)\/jobs\/(\d+)\/?$/.exec(url.pathname) ?? [];
  const isEmbedded = url.pathname === '/embed/job_app';
  const board = ofPath ?? (isEmbedded ? url.searchParams.get('for') : null);
  const job = jobOfPath ?? (isEmbedded ? url.searchParams.get('token') : null);
  // fetchQuestions puts both into an address without escaping, so the board may hold only word
  // characters and hyphens, and the job only digits.
  return board && job && /^[\w-]+$/.test(board) && /^\d+$/.test(job) ? { board, job } : undefined;
}

export async function detectGreenhouse(page: PageReader): Promise<boolean> {
  if (greenhouseJob(page.url)) return true;
  const dom = await page.dom(); // companies show the form on sites of their own
  return Boolean(dom?.querySelector('form#application-form input#first_name'));
}

/** All questions of the job, also those that the page shows only after another answer. */
export async function fetchQuestions(page: PageReader): Promise<GreenhouseQuestion[] | undefined> {
  const ref = greenhouseJob(page.url);
  // A form recognized only by its markup, on a company's own site, ends here without questions.
  if (!ref) return undefined;
  const url = `https://${embedHost}/embed/job_app?for=${ref.board}&token=${ref.job}`;
  // A redirect counts as a failure, so that another page is not parsed as the job.
  const { status, body } = await page.fetch(url, { redirect: 'error' });
  if (status < 200 || status > 299) throw new Error(`Greenhouse embed page fetch failed: ${status}`);
  return parseEmbedSchema(body);
}

export function parseEmbedSchema(html: string): GreenhouseQuestion[] {
  const marker = html.indexOf(MARKER);
  if (marker < 0) throw new SchemaParseError('No __remixContext state in the Greenhouse embed page');
  const state = parsePageState(html, marker + MARKER.length, 'Greenhouse', '__remixContext');
  // A missing step yields undefined for the rest of the path, which leads to the error below
  // instead of a TypeError.
  const posting = POSTING_PATH.reduce<unknown>((value, key) => asRecord(value)?.[key], state);
  const job = asRecord(posting);
  if (!job) throw new SchemaParseError('No jobPost in the Greenhouse page state');
  const eeoc = recordsIn(job.eeoc_sections).flatMap(({ questions }) => recordsIn(questions));
  return [
    ...recordsIn(job.questions).flatMap((question) => questionOf(question, 'application')),
    ...eeoc.flatMap((question) => questionOf(question, 'eeoc')),
  ];
}

function questionOf({ label, required, fields }: Json, section: GreenhouseQuestion['section']): GreenhouseQuestion[] {
  if (typeof label !== 'string') return [];
  const known = recordsIn(fields)
    .map(({ name, type, values }) => ({ name: textOf(name), type: textOf(type), options: optionsOf(values) }))
    .filter(({ name, type }) => name !== '' && FIELD_TYPES.includes(type));
  // Only a literal true makes a question required. A question whose fields were all filtered out
  // stays, with an empty list.
  return [{ label, required: required === true, fields: known, section }];
}

function optionsOf(values: unknown): string[] {
  return recordsIn(values).flatMap(({ label }) => (typeof label === 'string' ? [label] : []));
}

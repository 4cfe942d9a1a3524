/*
 * Gets the definition of an Ashby application form as a flat list of questions. The state embedded
 * in the page is tried first; if it is unreadable or has no form, the vendor's GraphQL endpoint is
 * asked, with the organization and posting id taken from the address. Both sources end in the same
 * parser, so callers cannot tell them apart. Malformed questions are dropped one by one, while a
 * missing posting or form is a SchemaParseError.
 */
import { FORM_VENDORS } from '../../../../../platform/config/index.ts';
import { createLogger } from '../../../../../platform/logging/index.ts';
import type { PageReader } from '../form-adapter.ts';
import { asRecord, parsePageState, recordsIn, SchemaParseError, textOf, vendorUrl } from '../page-state.ts';

const { host } = FORM_VENDORS.ashby;
const MARKER = 'window.__appData';
/**
 * Matches "/acme/<uuid>", with or without "/application" and a closing slash, in either case.
 * Anything after that makes it another page.
 */
const POSTING_PATH = /^\/([^/]+)\/([\da-f]{8}(?:-[\da-f]{4}){3}-[\da-f]{12})(?:\/application)?\/?$/i;

/**
 * Serves twice: as the list to check against at run time and as the source of the type below.
 */
const FIELD_TYPES = [
  'String',
  'LongText',
  'Email',
  'Phone',
  'Number',
  'Date',
  'SocialLinks',
  'ValueSelect',
  'MultiValueSelect',
  'Boolean',
  'Location',
  'File',
] as const;

type AshbyFieldType = (typeof FIELD_TYPES)[number] | 'Unknown';

export interface AshbySchemaField {
  /** Names the question's box on the page, and the field everywhere else. */
  path: string;
  title: string;
  type: AshbyFieldType;
  required: boolean;
  hidden: boolean;
  /**
   * The labels of the options still on offer; empty for a question without any.
   */
  options: string[];
}

interface AshbyPostingRef {
  org: string;
  postingId: string;
}

/** What the vendor's own page asks for. */
const ASHBY_FORM_QUERY =
  'query ApiJobPosting($organizationHostedJobsPageName: String!, $jobPostingId: String!) { jobPosting(organizationHostedJobsPageName: $organizationHostedJobsPageName, jobPostingId: $jobPostingId) { id title isListed applicationForm { ...FormParts } surveyForms { ...FormParts } } } fragment FormParts on FormRender { id sourceFormDefinitionId formControls { identifier title } sections { title isHidden fieldEntries { id field isRequired isHidden descriptionHtml } } }';

const log = createLogger('ashby');

export function ashbyPosting(address: string): AshbyPostingRef | undefined {
  // An address that is not the vendor's gives an empty path, which cannot match, so org stays
  // empty and fails the test below. One check thus covers a wrong host, a wrong path and an odd
  // organization name.
  const [, org = '', postingId = ''] = POSTING_PATH.exec(vendorUrl(address, host)?.pathname ?? '') ?? [];
  return /^[\w-]+$/.test(org) ? { org, postingId } : undefined;
}

/** The page that describes the job has the same address, but no questions. */
export async function detectAshby(page: PageReader): Promise<boolean> {
  // The address is tested first, so the document of any other site is not even read.
  return ashbyPosting(page.url) !== undefined && Boolean((await page.dom())?.querySelector('[data-field-path]'));
}

/** From the page where it has the form, else from the vendor. */
export async function fetchSchema(page: PageReader): Promise<AshbySchemaField[] | undefined> {
  const inPage = schemaInPage((await page.domHtml()) ?? '');
  const posting = ashbyPosting(page.url);
  // An empty list still counts as found and asks nothing; only undefined leads to the request.
  // Without a posting in the address there is nothing to ask for, and the result is undefined.
  if (inPage || !posting) return inPage;
  const { url, ...request } = graphqlRequestFor(posting);
  const { status, body } = await page.fetch(url, request);
  if (status < 200 || status > 299) throw new Error(`Ashby GraphQL fetch failed: ${status}`);
  const { errors, data } = asRecord(JSON.parse(body)) ?? {};
  // GraphQL can report errors under a status of 200, so a good status alone proves nothing.
  if (Array.isArray(errors) && errors.length > 0) {
    throw new SchemaParseError(`Ashby GraphQL response carried errors: ${errors.length}`);
  }
  const { jobPosting } = asRecord(data) ?? {};
  // Only a missing jobPosting stops here; null goes on and fails in the parser as no posting
  // object.
  if (jobPosting === undefined) throw new SchemaParseError('Ashby GraphQL response carried no jobPosting data');
  return parsePostingSchema(jobPosting);
}

/**
 * The operation name in the body has to match the one declared in the query text, so rename both
 * together.
 */
function graphqlRequestFor({ org, postingId }: AshbyPostingRef) {
  return {
    url: `https://${host}/api/non-user-graphql?op=ApiJobPosting`,
    method: 'POST' as const,
    headers: {
      'content-type': 'application/json',
      'apollographql-client-name': 'frontend_non_user',
      'apollographql-client-version': '0.1.0',
    },
    body: JSON.stringify({
      operationName: 'ApiJobPosting',
      query: ASHBY_FORM_QUERY,
      variables: { organizationHostedJobsPageName: org, jobPostingId: postingId },
    }),
  };
}

function schemaInPage(html: string): AshbySchemaField[] | undefined {
  try {
    return parseAppData(html);
  } catch (error) {
    // Only a parse error means that the page lacks a readable form and the vendor should be asked;
    // any other error is passed on, not hidden behind a request.
    if (error instanceof SchemaParseError) return undefined;
    throw error;
  }
}

/** Undefined for a page that fetches its form itself. */
export function parseAppData(html: string): AshbySchemaField[] | undefined {
  const marker = html.indexOf(MARKER);
  if (marker < 0) throw new SchemaParseError('No __appData state in the Ashby page');
  // Starts at the first brace after the marker; the end is found by balance, since more script may
  // follow the object.
  const start = html.indexOf('{', marker);
  if (start < 0) throw new SchemaParseError('No object literal after __appData');
  const state = parsePageState(html, start, 'Ashby', '__appData');
  const posting = asRecord(asRecord(state)?.posting);
  if (!posting) throw new SchemaParseError('No posting in the Ashby page state');
  // A posting without a form is no error here: undefined tells the caller to fetch it. The parser
  // itself would throw.
  return asRecord(posting.applicationForm) && parsePostingSchema(posting);
}

function parsePostingSchema(value: unknown): AshbySchemaField[] {
  const posting = asRecord(value);
  if (!posting) throw new SchemaParseError('No posting object to parse');
  const form = asRecord(posting.applicationForm);
  if (!form) throw new SchemaParseError('No applicationForm in the Ashby posting');
  // The application form comes first and the surveys after it, which sets the order of the fields.
  return [form, ...recordsIn(posting.surveyForms)]
    .flatMap(({ sections }) => recordsIn(sections))
    .flatMap(({ fieldEntries }) => recordsIn(fieldEntries))
    .flatMap(({ field, isRequired, isHidden }) => {
      const known = parseField(field);
      // Only a real true counts, so the text "true" or a missing flag gives false.
      return known ? [{ ...known, required: isRequired === true, hidden: isHidden === true }] : [];
    });
}

function parseField(value: unknown): Omit<AshbySchemaField, 'required' | 'hidden'> | undefined {
  // The field comes as an object or as JSON text. Whatever is neither ends as an empty record and
  // is dropped by the next check.
  const { path, title, type, selectableValues } = asRecord(typeof value === 'string' ? parseText(value) : value) ?? {};
  if (typeof path !== 'string' || typeof title !== 'string') return undefined;
  // A type outside the list, such as "Score", keeps its question as Unknown and leaves a warning,
  // so that a new kind of question is not lost.
  const known = FIELD_TYPES.find((it) => it === type);
  if (!known && typeof type === 'string') log.warn(`unknown field type: ${type}`);
  const options = recordsIn(selectableValues)
    .filter(({ label, isArchived }) => typeof label === 'string' && isArchived !== true)
    .map(({ label }) => textOf(label));
  return { path, title, type: known ?? 'Unknown', options };
}

function parseText(text: string): unknown {
  try {
    return JSON.parse(text);
  } catch {
    // Broken text costs this one question and not the whole form.
    return undefined;
  }
}

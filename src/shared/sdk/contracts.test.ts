/*
 * Holds sample values against the contract schemas and checks that three validators agree on which
 * to accept. Small valid fixtures come first, and the rows of `cases` vary them slightly into good
 * and bad values. Rows that test an entry look up its argument or result schema by name while the
 * module loads. Each row then runs once per judge: compiled, interpreted and Ajv. A last test
 * prints the contract tables to JSON and compiles them with Ajv, so the schemas must hold up as
 * plain JSON Schema too.
 */
import assert from 'node:assert/strict';
import { after, before, describe, test } from 'node:test';
import { Ajv } from 'ajv';
import type { TSchema } from 'typebox';
import { Settings } from 'typebox/system';
import { platformContracts } from '../platform-contracts/index.ts';
import {
  appDefinitionSchema,
  appSourceReviewSchema,
  chatFileReceiptSchema,
  chatFileRefSchema,
  type EntryContract,
  InteractionView,
  lookupContract,
  marketplacePageSchema,
  matchesSchema,
  RunSnapshot,
  scriptProgressSchema,
  websiteRecipeSchema,
} from './index.ts';
import { capContracts } from './table.ts';

/**
 * Lower case on purpose: `harness.start` also takes the upper-case form, while `chat.send` refuses
 * it. Braces or missing hyphens are refused by `harness.start`.
 */
const UUID = '0f8fad5b-d9cb-469f-a165-70867728950e';
/**
 * 'ab' 32 times gives 64 hex digits, the length of a SHA-256. The letters matter, as the catalog
 * case turns them to upper case and expects a refusal.
 */
const SHA = 'ab'.repeat(32);

function args(name: string): TSchema {
  return contractOf(name).args;
}

function result(name: string): TSchema {
  return contractOf(name).result;
}

/**
 * Tries the 'cap' table first and 'platform' second. It runs while `cases` is being built, so an
 * unknown name throws on loading the module, before the tests of any judge are registered, with
 * the name as the message.
 */
function contractOf(name: string): EntryContract {
  const contract = lookupContract('cap', name) ?? lookupContract('platform', name);
  assert.ok(contract, name);
  return contract;
}

/**
 * Valid as it stands. The bad rows include one built with JSON.parse, because only parsing makes
 * `__proto__` an own key; in an object literal it would set the prototype and the validator would
 * see no extra field.
 */
const start = { model: 'ai:x:1/m', message: 'Hi', requestKey: UUID, profile: 'main' };
/**
 * Empty `summary`, `connection` and `options` are fine, but leaving out `options` is not. The
 * nested `execution` object is closed as well, so one more field in it is refused.
 */
const interaction = {
  execution: { kind: 'call', runId: 'r' },
  id: 'i',
  appId: 'a',
  runId: 'i',
  kind: 'approval',
  title: 'Send mail',
  summary: '',
  connection: '',
  options: [],
  pii: false,
  createdAt: 1,
  expiresAt: 2,
};
/**
 * A revision may be -1 and goes up to 2 ** 53 - 1, the largest safe integer; 2 ** 53 and 0.5 are
 * refused. `error` is null here and must still be present.
 */
const run = {
  sessionId: 's',
  runId: 'r',
  appId: 'a',
  profile: 'p',
  definitionRevision: '',
  model: '',
  state: 'running',
  createdAt: 1,
  updatedAt: 1,
  revision: -1,
  pendingInteractions: [],
  output: '',
  partial: true,
  error: null,
};
/**
 * The smallest record schema an app can declare. `additionalProperties: false` is itself required,
 * so a copy without it is refused.
 */
const objectSchema = { type: 'object', properties: {}, required: [], additionalProperties: false };
/**
 * Format 1 has no views or scripts: even an empty `views` list makes it invalid.
 */
const manifest1 = { formatVersion: 1, id: 'notes', name: 'Notes', actions: [], profiles: [], collections: [] };
/**
 * `formatVersion` comes after the spread so that 2 replaces the 1 of `manifest1`. `views` and
 * `scripts` may be empty but not absent, while `schedules` may be left out.
 */
const manifest2 = { ...manifest1, formatVersion: 2, views: [], scripts: [] };
const withRecords = (schema: object) => ({ ...manifest1, collections: [{ name: 'c', schema }] });
/**
 * Puts one property rule, named `p`, into an otherwise valid manifest, so a refusal can only come
 * from that rule. For example `{ type: 'string' }` fails for want of `maxLength`.
 */
const withProperty = (property: object) => withRecords({ ...objectSchema, properties: { p: property } });
/**
 * The default action serves every kind of connection, because the schema does not tie actions to
 * the connection's prefix. Callers wrap this in an arrow function: given straight to `map`, it
 * would receive the index as `actions`.
 */
const withUse = (connection: string, actions = ['database.read']) => ({
  ...manifest1,
  uses: [{ connection, actions }],
});
/**
 * Sixteen profiles are the limit, so `Array(17).fill(profile)` is one too many. The level 'xhigh'
 * is valid here, though `chat.send` refuses it.
 */
const profile = { name: 'p', instructions: '', tools: [], thinkingLevel: 'xhigh', piiPolicy: 'redact' };
/**
 * Leaves out `category` and `publisherName`, which shows that they are optional. `reviewedAt` and
 * `reviewNote` are null rather than absent.
 */
const submission = {
  id: 's',
  appId: 'a',
  name: 'A',
  description: '',
  revision: SHA,
  zipSha256: SHA,
  byteLength: 1,
  actions: [],
  views: [],
  schedules: [],
  state: 'approved',
  createdAt: 1,
  reviewedAt: null,
  reviewNote: null,
};
/**
 * Belongs to the 'written' outcome alone: that one carries a record and no separate revision, and
 * 'conflict' carries a revision and no record.
 */
const record = { id: '1', revision: 1, body: { n: 1 }, createdAt: 1, updatedAt: 1 };
/**
 * The body mixes null and a boolean to show that both count as scalars. Revision 0 is the lowest
 * accepted. Variants of `id` show that length is counted in code points: 200 emoji pass although
 * they take 400 UTF-16 units, while an 'e' with 200 combining accents is 201 and fails.
 */
const put = { connection: 'database:a:b', id: '1', expectedRevision: 0, requestKey: UUID, body: { a: null, b: true } };
/**
 * `value` is a nested object because any JSON value is allowed there, and `sortOrder` is a
 * fraction because it need not be whole. `piiType` and `options` may be absent or null.
 */
const field = {
  id: 'f',
  profileId: 'p',
  label: 'E-mail',
  fieldType: 'text',
  value: { any: ['thing'] },
  sortOrder: 1.5,
};
/**
 * Wraps the changed field in a whole `profile.get` answer, since the schema under test is that of
 * the answer. `changes` is spread last and so wins over `field`.
 */
const withField = (changes: object) => ({
  profile: { id: 'p', fields: [{ ...field, ...changes }], createdAt: '', updatedAt: '', version: 0 },
});
/**
 * Here the request key is free text and only has to be non-empty, unlike the UUID of
 * `harness.start`. `expectedRevision` may be null or a non-empty string, but has to be given.
 */
const write = { path: '/a', content: '', expectedRevision: null, requestKey: 'any text' };
/**
 * `fields[0]` is repeated to reach the limits: 20 fields pass and 21 fail, as do 10 and 11 for
 * `maxPages`. Repeated fields are allowed, repeated `inputs` are not.
 */
const recipe = {
  version: 1,
  name: 'search',
  description: 'd',
  origin: 'https://a.example',
  urlTemplate: 'https://a.example/{q}',
  inputs: ['q'],
  ready: 'main',
  rows: 'li',
  fields: [{ name: 'title', read: 'text', required: true }],
  limit: 10,
  maxPages: 1,
};
/**
 * In the recipe `inputs` lists names, here it maps names to values. The schema does not compare
 * the two: an empty map passes although the recipe names `q`, and so do q0 to q15.
 */
const extract = { recipe, inputs: { q: 'x' } };
/**
 * 'click' is accepted as an action and 'type' is refused. A workflow needs at least one step, and
 * ten copies of this one are the most it takes.
 */
const step = { action: 'click', selector: 'a', ready: 'b' };
/**
 * The message must not be empty. A target is one kind or the other, so adding `script` and `input`
 * to this one makes it invalid.
 */
const harnessTarget = { kind: 'harness', profile: 'p', model: 'm', message: 'Hi' };
/**
 * Incomplete by itself: each row that uses it adds a `target`.
 */
const schedule = {
  name: 'n',
  cron: '* * * * *',
  timeZone: 'UTC',
  appId: 'a',
  definitionRevision: 'r',
  requestKey: UUID,
};
/**
 * Has no `appId`, which is right for `scheduleAdmin.update` and wrong for `schedules.update`;
 * adding one turns both verdicts round. Versions start at 1, so an expected 0 is refused, and
 * `changes` needs at least one known field.
 */
const update = { id: 's', expectedVersion: 1, definitionRevision: 'r', changes: { name: 'n' } };
/**
 * Lacks `result` and is therefore one of the bad values itself; the good ones add it, null or
 * filled. 'finishing' is a valid state here but not in a RunSnapshot. `error` takes a code such as
 * 'child_failed' and refuses a sentence.
 */
const scriptRun = {
  runId: 'r',
  appId: 'a',
  initiatorAppId: null,
  script: 's',
  definitionRevision: 'd',
  state: 'finishing',
  revision: 1,
  createdAt: 1,
  updatedAt: 1,
  deadlineAt: 1,
  childRunIds: [],
  pendingInteractions: [],
  cleanupError: false,
  error: null,
};
/**
 * The bounds are the first millisecond of year 1 and the last of year 9999, both in UTC. Starting
 * one millisecond earlier, at -62_135_596_800_001, is refused.
 */
const events = { calendarIds: ['c'], startEpochMs: -62_135_596_800_000, endEpochMs: 253_402_300_799_999 };
/**
 * Used as the request and, spread into `withValue`, as the part of the answer that repeats the
 * request.
 */
const days = { types: ['steps'], fromUnixMs: 0, toUnixMs: 4_102_444_800_000 };
/**
 * Fields that the answer has beyond the request. The zone has to be UTC: the bad row with
 * 'Europe/Berlin' is otherwise valid.
 */
const certainty = { timeZone: 'UTC', readVisibility: 'unknown', historyVisibility: 'unknown' };
/**
 * Builds a whole `health.daily` answer around one value, so that type and unit can be tested as a
 * pair: 'sleep' goes with 'milliseconds' and is refused with 'count'.
 */
const withValue = (value: object) => ({
  ...days,
  ...certainty,
  truncated: false,
  days: [{ fromUnixMs: 0, toUnixMs: 1, values: [value] }],
});
/**
 * A null `conversationId` is accepted, but the field cannot be left out. The text may have 1 to
 * 16_384 characters.
 */
const send = { conversationId: null, text: 'Hi', model: null, requestKey: UUID };
/**
 * `images` and `thinking` are missing because they are optional. `tools` and `interactionIds` are
 * required even when empty, as the rows that drop them show.
 */
const message = {
  id: UUID,
  role: 'user',
  text: '',
  tools: [],
  interactionIds: [],
  error: null,
  createdAt: 1,
};
/**
 * A found conversation with a single message. One that is gone is `{ conversation: null }`,
 * whereas an answer without the field is refused.
 */
const withMessage = (it: object) => ({
  conversation: { id: UUID, title: '', state: 'idle', model: null, messages: [it] },
});
/**
 * The size is the largest accepted; one byte more fails. There is no `messageId`: the receipt
 * schema refuses that field and the reference schema demands it, so the same object is good in one
 * row and bad in the other.
 */
const receipt = {
  id: UUID,
  name: 'a.txt',
  mediaType: 'text/plain',
  size: 1_048_576,
  sha256: SHA,
  state: 'queued',
  createdAt: 1,
  receivedAt: null,
};

/**
 * Limits are mostly tested in pairs, the last value that passes and the first that fails, such as
 * 100 and 101 for a page limit. A bad value should break one rule only, otherwise it would still
 * be refused after the rule under test was lost. The helpers `without` and `numbered` stand
 * further down and can be called here because function declarations are hoisted.
 */
const cases: { name: string; schema: TSchema; good: unknown[]; bad: unknown[] }[] = [
  {
    name: 'an object is closed and its fields are required',
    schema: args('harness.start'),
    good: [start, { ...start, requestKey: UUID.toUpperCase() }, { ...start, message: 'x'.repeat(262_144) }],
    bad: [
      { ...start, extra: 1 },
      JSON.parse(JSON.stringify(start).replace('{', '{"__proto__":1,')),
      without(start, 'profile'),
      { ...start, message: '' },
      { ...start, message: 'x'.repeat(262_145) },
      { ...start, requestKey: `{${UUID}}` },
      { ...start, requestKey: UUID.replaceAll('-', '') },
      [],
      null,
      'text',
    ],
  },
  {
    name: 'paging is optional and bounded',
    schema: args('harness.list'),
    good: [{}, { limit: 1, cursor: '' }, { limit: 100, cursor: 'x'.repeat(2_000) }],
    bad: [{ limit: 0 }, { limit: 101 }, { limit: 1.5 }, { limit: null }, { limit: '1' }, { cursor: 'x'.repeat(2_001) }],
  },
  {
    name: 'an answer to a question carries no decision',
    schema: args('harness.answer'),
    good: [{ interactionId: 'i', answer: 'Yes', requestKey: UUID }],
    bad: [{ interactionId: 'i', answer: 'Yes', requestKey: UUID, decision: 'approved' }],
  },
  {
    name: 'the owner resolves with a decision, an answer or neither',
    schema: args('interactions.resolve'),
    good: [
      { interactionId: 'i', requestKey: UUID },
      { interactionId: 'i', requestKey: UUID, decision: 'denied' },
      { interactionId: 'i', requestKey: UUID, answer: 'x' },
    ],
    bad: [{ interactionId: 'i', requestKey: UUID, decision: 'maybe' }],
  },
  {
    name: 'an interaction tells what waits',
    schema: InteractionView,
    good: [interaction],
    bad: [
      without(interaction, 'execution'),
      { ...interaction, execution: { kind: 'call', runId: 'r', more: 1 } },
      without(interaction, 'options'),
    ],
  },
  {
    name: 'a field that may be null must still be there',
    schema: RunSnapshot,
    good: [run, { ...run, error: 'x', revision: 2 ** 53 - 1 }],
    bad: [
      without(run, 'error'),
      { ...run, revision: 2 ** 53 },
      { ...run, revision: 0.5 },
      { ...run, state: 'finishing' },
    ],
  },
  {
    name: 'the manifest has two formats',
    schema: appDefinitionSchema,
    good: [manifest1, manifest2, { ...manifest2, schedules: [] }, { ...manifest1, profiles: [profile] }],
    bad: [
      { ...manifest1, views: [] },
      without(manifest2, 'views'),
      without(manifest2, 'scripts'),
      { ...manifest1, formatVersion: 3 },
      { ...manifest1, actions: ['a.b', 'a.b'] },
      { ...manifest1, profiles: [{ ...profile, piiPolicy: 'keep' }] },
      { ...manifest1, profiles: Array(17).fill(profile) },
    ],
  },
  {
    name: 'a manifest name is a short slug',
    schema: appDefinitionSchema,
    good: ['a', 'a'.repeat(64), 'a-1'].map((id) => ({ ...manifest1, id })),
    bad: ['', 'A', '1a', 'a'.repeat(65), 'a_b', 'a\n'].map((id) => ({ ...manifest1, id })),
  },
  {
    name: 'every size in an app record is declared',
    schema: appDefinitionSchema,
    good: [
      withProperty({ type: 'string', maxLength: 65_536 }),
      withProperty({ type: 'string', maxLength: 1, minLength: 1 }),
      withProperty({ type: 'number', minimum: -1.5, maximum: 1 }),
      withProperty({ type: 'null' }),
    ],
    bad: [
      withProperty({ type: 'string' }),
      withProperty({ type: 'string', maxLength: 65_537 }),
      withProperty({ type: 'number', minimum: 0 }),
      withProperty({ type: 'boolean', maxLength: 1 }),
      withProperty({ type: 'object' }),
      withRecords(without(objectSchema, 'additionalProperties')),
      withRecords({ ...objectSchema, required: ['a', 'a'] }),
      withRecords({ ...objectSchema, properties: { 'a\nb': { type: 'object' } } }),
    ],
  },
  {
    name: 'an app names the data of others that it uses',
    schema: appDefinitionSchema,
    good: ['database:a:b', 'scripts:a', 'schedules:a-1'].map((it) => withUse(it)),
    bad: [...['database:a', 'scripts:a:b', 'files:a', 'scripts:A'].map((it) => withUse(it)), withUse('scripts:a', [])],
  },
  {
    name: 'a catalog page holds at most 50 apps',
    schema: marketplacePageSchema,
    good: [{ submissions: Array(50).fill(submission), nextCursor: null }],
    bad: [
      { submissions: Array(51).fill(submission), nextCursor: null },
      { submissions: [{ ...submission, revision: SHA.toUpperCase() }], nextCursor: null },
    ],
  },
  {
    name: 'a record holds scalars only',
    schema: args('database.put'),
    good: [put, { ...put, body: {} }, { ...put, body: { '': 1, 'any key\n': 'x' } }],
    bad: [
      without(put, 'expectedRevision'),
      { ...put, body: { a: {} } },
      { ...put, body: { a: [] } },
      { ...put, body: { 'a\nb': {} } },
      { ...put, body: JSON.parse('{"__proto__":{}}') },
      { ...put, expectedRevision: -1 },
    ],
  },
  {
    name: "a record's id is short enough for a cursor, whatever it is made of",
    schema: args('database.put'),
    good: ['x'.repeat(200), '\u{1f600}'.repeat(200), '\0\n'].map((id) => ({ ...put, id })),
    bad: ['', 'x'.repeat(201), `e${'\u0301'.repeat(200)}`].map((id) => ({ ...put, id })),
  },
  {
    name: 'a written record comes back, the other outcomes carry a revision',
    schema: result('database.put'),
    good: [
      { state: 'written', record },
      { state: 'conflict', revision: 2 },
    ],
    bad: [
      { state: 'written', record, revision: 1 },
      { state: 'written', revision: 1 },
      { state: 'absent', record },
    ],
  },
  {
    name: 'a profile field has one of eight forms and any value',
    schema: result('profile.get'),
    good: [{ profile: null }, withField({}), withField({ piiType: null, options: null }), withField({ value: null })],
    bad: [{}, withField({ fieldType: 'email' }), withField({ piiType: 'text' })],
  },
  {
    name: 'a write names the revision it replaces, or null',
    schema: args('fs.write'),
    good: [write, { ...write, expectedRevision: 'r', content: 'x'.repeat(87_384), offset: 4_194_304 }],
    bad: [
      without(write, 'expectedRevision'),
      { ...write, expectedRevision: '' },
      { ...write, content: 'x'.repeat(87_385) },
      { ...write, requestKey: '' },
      { ...write, encoding: 'latin1' },
    ],
  },
  {
    name: 'a search is for one line',
    schema: args('fs.search'),
    good: ['a', 'tab\t and \u2028', 'x'.repeat(200)].map((query) => ({ path: '/', query })),
    bad: ['', 'a\nb', 'a\r', 'a\0', 'x'.repeat(201)].map((query) => ({ path: '/', query })),
  },
  {
    name: 'a folder listing has long cursors',
    schema: args('fs.list'),
    good: [{ path: '/', cursor: 'x'.repeat(16_384) }],
    bad: [
      { path: '/', cursor: '' },
      { path: '/', cursor: 'x'.repeat(16_385) },
    ],
  },
  {
    name: 'a recipe is bounded',
    schema: websiteRecipeSchema,
    good: [recipe, { ...recipe, fields: Array(20).fill(recipe.fields[0]), maxPages: 10 }],
    bad: [
      { ...recipe, version: 2 },
      { ...recipe, fields: [] },
      { ...recipe, fields: Array(21).fill(recipe.fields[0]) },
      { ...recipe, maxPages: 11 },
      { ...recipe, origin: 'http://' },
      { ...recipe, inputs: ['q', 'q'] },
    ],
  },
  {
    name: 'recipe inputs are few, named and short',
    schema: args('browser.extract'),
    good: [extract, { ...extract, inputs: {} }, { ...extract, inputs: numbered(16) }],
    bad: [
      { ...extract, inputs: numbered(17) },
      { ...extract, inputs: { '1q': 'x' } },
      { ...extract, inputs: { q: 'x'.repeat(1_025) } },
      { ...extract, inputs: { q: 1 } },
    ],
  },
  {
    name: 'a workflow clicks one to ten times',
    schema: args('browser.workflow'),
    good: [{ ...extract, steps: Array(10).fill(step) }],
    bad: [
      { ...extract, steps: [] },
      { ...extract, steps: Array(11).fill(step) },
      { ...extract, steps: [{ ...step, action: 'type' }] },
    ],
  },
  {
    name: 'a protocol method is a domain and a command',
    schema: args('browser.cdp'),
    good: [
      { sessionId: 's', method: 'Page.navigate', params: { url: 'https://a.example', deep: { list: [1, null] } } },
    ],
    bad: ['Page', 'a.', 'A.b.c', 'Page.navigate\n'].map((method) => ({ sessionId: 's', method })),
  },
  {
    name: 'events are polled from a sequence number',
    schema: args('browser.events'),
    good: [{ sessionId: 's', after: 0 }],
    bad: [{ sessionId: 's', after: -1 }],
  },
  {
    name: 'a schedule starts a script or an agent',
    schema: args('scheduleAdmin.create'),
    good: [
      { ...schedule, target: harnessTarget },
      { ...schedule, target: { kind: 'script', script: 's', input: {} } },
    ],
    bad: [
      { ...schedule, target: { ...harnessTarget, message: '' } },
      { ...schedule, target: { kind: 'script', script: 's' } },
      { ...schedule, target: { ...harnessTarget, script: 's', input: {} } },
    ],
  },
  {
    name: 'a schedule edit changes something',
    schema: args('scheduleAdmin.update'),
    good: [update],
    bad: [
      { ...update, changes: {} },
      { ...update, changes: { enabled: true } },
      { ...update, expectedVersion: 0 },
      { ...update, appId: 'a' },
    ],
  },
  {
    name: 'an app names whose schedule it edits',
    schema: args('schedules.update'),
    good: [{ ...update, appId: 'a' }],
    bad: [update],
  },
  {
    name: 'the owner lists the schedules of every app',
    schema: args('scheduleAdmin.list'),
    good: [{}, { appId: 'a', limit: 100 }],
    bad: [{ limit: 101 }],
  },
  {
    name: 'an app lists the schedules of one app',
    schema: args('schedules.list'),
    good: [{ appId: 'a', includeRemoved: true }],
    bad: [{}],
  },
  {
    name: 'schedule targets come in pages of 20 apps',
    schema: args('scripts.catalog'),
    good: [{}, { limit: 20 }],
    bad: [{ limit: 21 }],
  },
  {
    name: 'a script run fails with a code',
    schema: result('scripts.get'),
    good: [
      { ...scriptRun, result: null },
      { ...scriptRun, result: { n: 1 }, error: 'child_failed' },
    ],
    bad: [scriptRun, { ...scriptRun, result: null, error: 'It broke.' }],
  },
  {
    name: 'a scheduled agent run fails with a text',
    schema: result('scheduleAdmin.getRun'),
    good: [
      { kind: 'harness', runId: 'r', sessionId: 's', state: 'failed', output: '', partial: false, error: 'It broke.' },
    ],
    bad: [{ kind: 'harness', runId: 'r', sessionId: 's', state: 'finishing', output: '', partial: false, error: null }],
  },
  {
    name: 'progress counts from 1 to 10,000',
    schema: scriptProgressSchema,
    good: [{ current: 1, total: 10_000 }],
    bad: [
      { current: 0, total: 1 },
      { current: 10_001, total: 1 },
    ],
  },
  {
    name: 'events are read from 1 to 16 calendars in the years 1 to 9999',
    schema: args('calendar.listEvents'),
    good: [events, { ...events, calendarIds: Object.keys(numbered(16)) }],
    bad: [
      { ...events, calendarIds: [] },
      { ...events, calendarIds: Object.keys(numbered(17)) },
      { ...events, calendarIds: ['c', 'c'] },
      { ...events, calendarIds: ['c\0'] },
      { ...events, startEpochMs: -62_135_596_800_001 },
    ],
  },
  {
    name: 'health data is asked for by type',
    schema: args('health.daily'),
    good: [days, { ...days, types: ['steps', 'sleep', 'activeEnergy'] }],
    bad: [
      { ...days, types: [] },
      { ...days, types: ['steps', 'steps'] },
      { ...days, types: ['steps', 'sleep', 'activeEnergy', 'heart'] },
    ],
  },
  {
    name: 'a health type has one unit',
    schema: result('health.daily'),
    good: [withValue({ type: 'sleep', unit: 'milliseconds', value: null })],
    bad: [
      withValue({ type: 'sleep', unit: 'count', value: 1 }),
      { ...withValue({ type: 'steps', unit: 'count', value: 1 }), timeZone: 'Europe/Berlin' },
    ],
  },
  {
    name: 'a mail search is absent rather than empty',
    schema: args('gmail.listMessages'),
    good: [{}, { query: 'from:ann\nnew' }],
    bad: [{ query: '' }, { query: 'a\0' }, { connection: '' }],
  },
  {
    name: 'a notification has a title of one line',
    schema: args('notifications.show'),
    good: [
      { title: 'Done', body: '' },
      { title: 'Done', body: 'a\nb' },
    ],
    bad: [
      { title: 'a\nb', body: '' },
      { title: '', body: '' },
      { title: 'Done', body: 'a\0' },
    ],
  },
  {
    name: 'the clipboard takes 64 Ki characters',
    schema: args('clipboard.writeText'),
    good: [{ text: '' }, { text: 'x'.repeat(65_536) }],
    bad: [{ text: 'x'.repeat(65_537) }],
  },
  {
    name: 'a fetched page has an HTTP status',
    schema: result('web.fetch'),
    good: [100, 599].map((status) => ({ url: 'u', status, contentType: '', body: '', bytes: 0 })),
    bad: [99, 600].map((status) => ({ url: 'u', status, contentType: '', body: '', bytes: 0 })),
  },
  {
    name: 'a chat message starts or continues a conversation',
    schema: args('chat.send'),
    good: [send, { ...send, conversationId: UUID, model: 'm', thinkingLevel: 'max', text: 'x'.repeat(16_384) }],
    bad: [
      without(send, 'conversationId'),
      { ...send, requestKey: UUID.toUpperCase() },
      { ...send, text: '' },
      { ...send, text: 'x'.repeat(16_385) },
      { ...send, model: '' },
      { ...send, thinkingLevel: 'xhigh' },
    ],
  },
  {
    name: 'a conversation may be gone',
    schema: result('conversations.get'),
    good: [{ conversation: null }, withMessage(message), withMessage({ ...message, images: [], thinking: '' })],
    bad: [{}, withMessage(without(message, 'tools')), withMessage(without(message, 'interactionIds'))],
  },
  {
    name: 'a file for the phone has a plain name and a lower-case type',
    schema: chatFileReceiptSchema,
    good: [receipt, { ...receipt, name: '...' }, { ...receipt, name: 'Übersicht 1.pdf', receivedAt: 2 }],
    bad: [
      ...['.', '..', 'a/b', 'a\\b', 'a\tb', 'a\u0085', ''].map((name) => ({ ...receipt, name })),
      { ...receipt, mediaType: 'Text/plain' },
      { ...receipt, size: 1_048_577 },
      { ...receipt, messageId: UUID },
    ],
  },
  {
    name: 'a file in a conversation names its message',
    schema: chatFileRefSchema,
    good: [{ ...receipt, messageId: UUID }],
    bad: [receipt],
  },
];

/**
 * Strict mode makes Ajv throw on a keyword it does not know instead of ignoring it, so a schema
 * with a home-made keyword fails here.
 */
const foreign = new Ajv({ strict: true });
/**
 * All three take the same arguments and answer with a boolean, so the loop below can treat them
 * alike. The name is more than a label: the `before` hook compares it with 'interpreted'.
 */
const judges: { name: string; accepts: (schema: TSchema, value: unknown) => boolean }[] = [
  { name: 'compiled', accepts: matchesSchema },
  { name: 'interpreted', accepts: (schema, value) => matchesSchema({ ...schema }, value) }, // the copy is not compiled yet
  { name: 'a foreign validator', accepts: (schema, value) => foreign.validate(schema, value) },
];

for (const judge of judges) {
  describe(judge.name, () => {
    // Set in a hook because the body of `describe` runs while tests are being registered, whereas
    // the hook runs right before this suite's tests. If the judge is renamed without changing this
    // string, acceleration stays on and the suite no longer covers the interpreter.
    before(() => Settings.Set({ useAcceleration: judge.name !== 'interpreted' }));
    // The setting is global to TypeBox in this process, so it is put back for whatever runs next.
    after(() => Settings.Set({ useAcceleration: true }));
    for (const { name, schema, good, bad } of cases) {
      test(name, () => {
        // The first wrong verdict throws and ends the test, so later values of that row go
        // unchecked until it is mended. The message is built for passing values too, so `shorten`
        // has to cope with all of them.
        for (const value of good) assert.ok(judge.accepts(schema, value), `refused ${shorten(value)}`);
        for (const value of bad) assert.ok(!judge.accepts(schema, value), `accepted ${shorten(value)}`);
      });
    }
  });
}

test('a foreign validator takes the whole table as standard JSON Schema', () => {
  // The round trip leaves only what JSON can carry: symbol keys, functions and undefined fields
  // are gone. Ajv thus gets what a reader of the printed contracts would get.
  const printed = JSON.parse(JSON.stringify({ ...capContracts, ...platformContracts }));
  const records = { appDefinitionSchema, appSourceReviewSchema, marketplacePageSchema, chatFileRefSchema };
  // `printed` has the type any, so the type argument restores the shape. Inside the loop `args`
  // and `result` are schemas and hide the functions of the same names.
  for (const [name, { args, result }] of Object.entries<EntryContract>(printed)) {
    // Compiling is enough, no value is checked. The entry name as message tells which contract
    // failed.
    assert.doesNotThrow(() => [args, result].map((schema) => foreign.compile(schema)), name);
  }
  // Schemas of records, checked by themselves in addition to the table. An error thrown here fails
  // the test directly.
  for (const schema of Object.values(records)) foreign.compile(JSON.parse(JSON.stringify(schema)));
});

/**
 * Returns a copy and leaves the shared fixture alone. A misspelt name removes nothing, and the row
 * then fails because a valid value was accepted.
 */
function without(value: object, name: string): object {
  return Object.fromEntries(Object.entries(value).filter(([key]) => key !== name));
}

/**
 * `numbered(2)` gives `{ q0: 'x', q1: 'x' }`. The keys differ from each other, so `Object.keys` of
 * it also serves as a list of calendar ids, where duplicates are refused.
 */
function numbered(count: number): object {
  return Object.fromEntries(Array.from({ length: count }, (_, index) => [`q${index}`, 'x']));
}

/**
 * Some samples have over 262,000 characters, so the text is cut to 200. `undefined` would make
 * this throw, as JSON.stringify returns no string for it; the cases contain none.
 */
function shorten(value: unknown): string {
  return JSON.stringify(value).slice(0, 200);
}

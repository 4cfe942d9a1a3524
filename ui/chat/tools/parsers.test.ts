/*
 * Checks that the parsers accept a recorded tool call only when its name, state, input and output
 * fit together, and answer null otherwise. A table drives most of it: each case names a parser
 * with rows it must accept and rows it must refuse, and the loop below turns each case into one
 * test. The later tests cover what a yes or no cannot show, such as whether a read is whole, which
 * plan is the latest, and how search results are cut down. Rows are built by the helpers in
 * testing.ts, so the parsers get JSON text, as in a recorded call.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { ChatToolRow } from '../../../src/shared/sdk/index.ts';
import {
  latestPlan,
  parseFileReadTool,
  parsePlanTool,
  parseProfileGetTool,
  parseScriptsRunTool,
  parseSendFileTool,
  parseWebSearchTool,
} from './parsers.ts';
import { toolRowState } from './row-state.ts';
import { answer, toolRow } from './testing.ts';

const uuid = '0b9c1c3e-7f4a-4d1e-9a55-2f6f0f6f1a2b';
const plan = { plan: [{ step: 'Read', status: 'pending' }] };
const entry = { path: '/a', kind: 'file', revision: 'r', size: 2, createdAt: 0, updatedAt: 0, readOnly: false };
const content = { entry, encoding: 'utf8', content: 'ab', nextOffset: null };
const run = { appId: 'demo', script: 'digest', definitionRevision: '1', input: {}, requestKey: uuid };
/**
 * The digest is 'ab' 32 times, so 64 characters. State 'queued' goes with a null receivedAt; the
 * delivery cases change one of the two to break the pair.
 */
const receipt = { id: uuid, size: 1, sha256: 'ab'.repeat(32), state: 'queued', createdAt: 1, receivedAt: null };
const request = { path: '/a', expectedRevision: 'r', requestKey: uuid };
const file = {
  id: uuid,
  conversationId: uuid,
  messageId: uuid,
  callId: 'call',
  name: 'a.pdf',
  state: 'queued',
  problem: null,
  target: null,
  phones: [],
  receipt,
};
/**
 * The table calls each parser with a row alone, so the conversation is fixed here to the one in
 * the file above.
 */
const parseSent = (row: ChatToolRow) => parseSendFileTool(row, uuid);
/**
 * Only the recorded output changes between the delivery cases; the input stays a valid request, so
 * a refusal comes from the output.
 */
const sent = (fields: object) => toolRow('send_file_to_phone', request, { ...file, ...fields });

/**
 * Each bad row differs from a good one in as little as possible, so that it fails for the one
 * reason it stands for.
 */
const cases: { name: string; parse: (row: ChatToolRow) => unknown; good: ChatToolRow[]; bad: ChatToolRow[] }[] = [
  {
    name: 'a plan is a finished report without blank steps',
    parse: parsePlanTool,
    good: [toolRow('update_plan', {}, plan)],
    bad: [
      toolRow('update_plan', {}, { plan: [{ step: '  ', status: 'pending' }] }),
      toolRow('update_plan', {}, plan, { state: 'running' }),
      toolRow('other', {}, plan),
      toolRow('update_plan', {}, plan, { details: { name: 'update_plan', output: '{"plan": [\n[Truncated]' } }),
      toolRow('update_plan', {}, plan, { details: undefined }),
    ],
  },
  {
    name: 'a file is read as it was asked for',
    parse: parseFileReadTool,
    good: [
      toolRow('fs_read', { path: '/a' }, content),
      toolRow('fs_read', { path: '/a', encoding: 'base64' }, { ...content, encoding: 'base64' }),
    ],
    bad: [
      toolRow('fs_read', { path: '/a', encoding: 'base64' }, content),
      toolRow('fs_read', { path: '/b' }, content),
      toolRow('fs_read', { path: '/a' }, { ...content, entry: { ...entry, kind: 'directory' } }),
    ],
  },
  {
    name: 'a profile read takes no arguments',
    parse: parseProfileGetTool,
    good: [toolRow('profile_get', {}, { profile: null })],
    bad: [toolRow('profile_get', { id: '1' }, { profile: null }), toolRow('profile_get', {}, {})],
  },
  {
    name: 'a script run is named without private values',
    parse: parseScriptsRunTool,
    good: [toolRow('scripts_run', run, { runId: 'run' })],
    bad: [
      toolRow('scripts_run', { ...run, appId: '__PII_NAME__' }, { runId: 'run' }),
      toolRow('scripts_run', run, { runId: 'x'.repeat(201) }),
      toolRow('scripts_run', run, ['run']),
    ],
  },
  {
    name: 'a delivery has the receipt and the problem of its state',
    parse: parseSent,
    good: [
      sent({}),
      sent({ state: 'failed', problem: 'unpaired', receipt: null }),
      sent({ state: 'received', receipt: { ...receipt, state: 'received', receivedAt: 2 } }),
    ],
    bad: [
      sent({ receipt: null }),
      sent({ problem: 'limit' }),
      sent({ state: 'failed' }),
      sent({ state: 'received' }),
      sent({ state: 'received', receipt: { ...receipt, state: 'received' } }),
      sent({ conversationId: uuid.replace('0', '1') }),
    ],
  },
];

for (const { name, parse, good, bad } of cases) {
  test(name, () => {
    for (const row of good) assert.ok(parse(row), JSON.stringify(row));
    // Strict equality with null matters: a parser that gave undefined would fail here.
    for (const row of bad) assert.equal(parse(row), null, JSON.stringify(row));
  });
}

test('a read is whole when it begins at the first byte and reaches the end', () => {
  const read = (input: object, nextOffset: number | null) =>
    parseFileReadTool(toolRow('fs_read', { path: '/a', ...input }, { ...content, nextOffset }))?.whole;
  // An offset that was not sent counts as 0. The second read stops at byte 2 with more to come,
  // and the third reaches the end but skipped the first byte.
  assert.deepEqual([read({}, null), read({}, 2), read({ offset: 1 }, null)], [true, false, false]);
});

test('the latest plan may come from an earlier answer', () => {
  const planned = answer('1', [
    toolRow('update_plan', {}, plan, { id: '1' }),
    toolRow('update_plan', {}, plan, { id: '2' }),
  ]);
  // The newest answer has no tools, so the search goes on to answer '1' and takes its last plan,
  // row '2'. It counts as earlier because a newer answer exists.
  const latest = latestPlan([planned, answer('2', [])]);
  assert.deepEqual([latest?.messageId, latest?.tool.id, latest?.earlier], ['1', '2', true]);
  assert.equal(latestPlan([planned])?.earlier, false);
  // The same rows in a message of the user are passed over: only the role differs here.
  assert.equal(latestPlan([{ ...planned, role: 'user' }]), null);
});

test('a search keeps the results that may become links, and says so', () => {
  // Only the middle address is not a web link, so two of the three may stay.
  const hits = ['https://a.example/', 'javascript:alert(1)', 'http://b.example/'].map((url) => ({
    title: 'A',
    url,
    snippet: '',
  }));
  const search = (state: string, results = hits) =>
    toolRow('web_search', {}, { provider: 'Bing', query: 'a', state, searchUrl: '', checkedAt: '', results });
  const cut = parseWebSearchTool(search('ok'));
  // Dropping one of three results turns 'ok' into 'incomplete'. With nothing dropped, as in the
  // next two checks, the state stays as recorded.
  assert.deepEqual([cut?.state, cut?.results.length], ['incomplete', 2]);
  assert.equal(parseWebSearchTool(search('ok', hits.slice(0, 1)))?.state, 'ok');
  assert.equal(parseWebSearchTool(search('empty', []))?.state, 'empty');

  const unread = toolRowState(search('login_required', []));
  assert.deepEqual([unread.state, unread.summary], ['failed', 'Could not read search results']);
  const read = search('ok');
  // An untouched row must come back as the same object, not as an equal copy.
  assert.equal(toolRowState(read), read);
});

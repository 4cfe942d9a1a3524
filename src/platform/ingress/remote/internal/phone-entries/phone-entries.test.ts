/*
 * Checks the schemas of the bundle at their edges, without any handler or session. Each row of
 * `cases` names an entry and one part of it, with values that must match and values that must not;
 * the loop below turns every row into one test. The fixtures are small valid values that the rows
 * spread and then spoil in a single place, so that a refusal can have only that one cause. The
 * last test weighs the longest list of files against the size that the link allows.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { CHAT_FILE_LIMITS, matchesSchema } from '../../../../../shared/sdk/index.ts';
import { BUNDLE_SCHEMAS } from './bundle.ts';
import { MOBILE_LIMITS } from './fields.ts';

/**
 * Needs its letters: `app.read` is also tried with this id in upper case, which would be the same
 * string if it had digits only.
 */
const ID = '00112233-4455-6677-8899-aabbccddeeff';
const SHA = 'a'.repeat(64);
/**
 * Tells ways of counting apart. 25 of these are 125 code points and are refused as a tab's title
 * of at most 120, while 120 single emoji pass, though they take more bytes and more UTF-16 units.
 * So the limit counts code points, not what a reader sees as characters.
 */
const FAMILY = '👨‍👩‍👧'; // five code points that are one character

const card = {
  ...{ id: 'notes', name: 'Notes', source: 'bundled', state: 'ready', revision: SHA, icon: null },
  views: [{ name: 'main', loader: 'web', unavailable: null }],
};
const call = { context: ID, bridge: 'platform', entry: 'scheduleAdmin.list', args: {} };
/**
 * Already at the largest size that is allowed, so that `handle.size + 1` in a row below is the
 * first size to be refused.
 */
const handle = { id: ID, size: MOBILE_LIMITS.valueBytes, sha256: SHA };
/**
 * Not valid as it stands: each row adds an `answer` or a `decision`, and the form with neither is
 * among the bad ones.
 */
const resolve = { interactionId: 'a', requestKey: ID };
/**
 * The first and only chunk of an empty file: no content, size 0, and null since no chunk came
 * before it.
 */
const upload = {
  ...{ uploadId: ID, name: 'a.JPG', content: '', offset: 0, size: 0, sha256: SHA, expectedRevision: null },
};
const message = {
  ...{ id: ID, role: 'assistant', text: '', tools: [], interactionIds: [], error: null, createdAt: 0 },
};
/**
 * Width and size are at their limits, so one pixel more in `width` is refused.
 */
const image = { id: ID, tool: 'a', width: 1_280, height: 1, size: 262_144, sha256: SHA };
const chat = (messages: object[]) => ({ id: ID, title: 'a', state: 'idle', model: null, messages });
/**
 * Leaves out `tabs`, which is optional, and has no ICE servers, so it also shows the least that a
 * snapshot may hold.
 */
const ended = {
  ...{ phase: 'ended', endReason: 'disabled', tab: null, control: 'agent', agentRunning: false },
  ice: { servers: [], expiresAt: 0 },
};
/**
 * One server with the given addresses. Called with none it makes an empty `urls`, which is
 * refused, whereas an empty `servers` passes.
 */
const servers = (...urls: string[]) => ({ ...ended, ice: { servers: [{ urls }], expiresAt: 0 } });
const tab = { id: 'tab_1', title: 'a', watched: true, agent: false };
/**
 * `change` is spread last, so it can replace `epoch` or `seq`: `{ seq: 0 }` gives an event whose
 * number is below the first one allowed.
 */
const input = (event: object, change: object = {}) => ({ watchId: ID, epoch: 0, seq: 1, event, ...change });
const connection = { id: 'a', name: '', owner: 'user', isDefault: true, builtIn: false };
/**
 * `group` is merged into the connector and `problem` into its connection. That way a row can tell
 * a key that is absent, which passes, from the same key set to null, which does not.
 */
const access = (group: object, problem: object) => ({
  policyVersion: 0,
  connectors: [
    {
      ...{ id: 'a', name: '', description: '', icon: '', ...group },
      actions: [{ id: 'a', label: '', kind: 'read', levels: ['off', 'ask', 'allow'], defaultLevel: 'ask' }],
      connections: [{ ...connection, ...problem }],
    },
  ],
  apps: [],
});

/**
 * The first good value of a row has a second use: the loop adds an unknown key to it and expects a
 * refusal. Every row thus needs at least one good value, and it must be an object.
 */
const cases: { entry: keyof typeof BUNDLE_SCHEMAS; part: 'args' | 'result'; good: object[]; bad: object[] }[] = [
  { entry: 'app.list', part: 'args', good: [{}, { limit: 50 }], bad: [{ limit: 0 }, { limit: 51 }, { cursor: '' }] },
  {
    entry: 'app.watch',
    part: 'result',
    good: [{ apps: Array(50).fill(card), revision: 0 }],
    bad: [
      { apps: Array(51).fill(card), revision: 0 },
      { apps: [{ ...card, views: Array(17).fill(card.views[0]) }], revision: 0 },
    ],
  },
  {
    entry: 'app.read',
    part: 'args',
    good: [call],
    bad: [
      { ...call, context: ID.toUpperCase() },
      { ...call, bridge: 'ui' },
      { ...call, entry: 'list' },
      { ...call, args: [] },
    ],
  },
  {
    entry: 'app.read',
    part: 'result',
    good: [{ value: { a: 1 } }, { handle }],
    bad: [{}, { value: {}, handle }, { value: [] }, { handle: { ...handle, size: handle.size + 1 } }],
  },
  {
    entry: 'app.value',
    part: 'result',
    good: [{ bytes: Buffer.alloc(24_576).toString('base64'), nextOffset: null }],
    bad: [
      { bytes: 'A'.repeat(32_769), nextOffset: null },
      { bytes: 'A-_A', nextOffset: 1 },
    ],
  },
  {
    entry: 'interactions.resolve',
    part: 'args',
    good: [
      { ...resolve, answer: 'a'.repeat(16_384) },
      { ...resolve, decision: 'denied' },
    ],
    bad: [{ ...resolve, answer: 'a'.repeat(16_385) }, { ...resolve, answer: '' }, { interactionId: 'a' }],
  },
  {
    entry: 'access.state',
    part: 'result',
    good: [access({}, {}), access({ group: 'app-data' }, { problem: 'reconnect' })],
    bad: [access({ group: 'other' }, {}), access({}, { problem: null }), access({}, { account: 'me@example.test' })],
  },
  { entry: 'conversations.watch', part: 'args', good: [{}, { limit: 100 }], bad: [{ limit: 101 }] },
  {
    entry: 'conversations.get',
    part: 'result',
    good: [chat([message, { ...message, images: Array(4).fill(image) }]), chat(Array(100).fill(message))],
    bad: [
      chat([{ ...message, text: 'a'.repeat(8_001) }]),
      chat([{ ...message, images: Array(5).fill(image) }]),
      chat([{ ...message, images: [{ ...image, width: 1_281 }] }]),
      chat(Array(101).fill(message)),
    ],
  },
  {
    entry: 'chat.send',
    part: 'args',
    good: [
      { conversationId: null, text: 'a' },
      { conversationId: ID, text: 'a', model: null },
    ],
    bad: [{ text: 'a' }, { conversationId: null, text: '' }, { conversationId: null, text: 'a'.repeat(16_385) }],
  },
  {
    entry: 'chat.image',
    part: 'args',
    good: [{ conversationId: ID, imageId: ID, offset: 262_143 }],
    bad: [{ conversationId: ID, imageId: ID, offset: 262_144 }],
  },
  {
    entry: 'chat.file',
    part: 'args',
    good: [{ conversationId: ID, fileId: ID, offset: 1_048_575 }],
    bad: [{ conversationId: ID, fileId: ID, offset: 1_048_576 }],
  },
  {
    entry: 'chat.upload',
    part: 'args',
    good: [upload, { ...upload, content: Buffer.alloc(16_384).toString('base64'), size: 4_194_304 }],
    bad: [
      { ...upload, content: 'A'.repeat(21_849) },
      { ...upload, size: 4_194_305 },
      { ...upload, expectedRevision: undefined },
    ],
  },
  {
    entry: 'browser.watch',
    part: 'result',
    good: [
      ended,
      { ...ended, tabs: Array(8).fill({ ...tab, title: '😀'.repeat(120) }) },
      servers('stun:a', 'turn:a', 'turns:a?transport=tcp'),
    ],
    bad: [
      { ...ended, tabs: [{ ...tab, title: FAMILY.repeat(25) }] },
      { ...ended, tabs: [{ ...tab, id: 'https://example.test/' }] },
      ...[servers(), servers('https://a'), servers('stun:a', 'stuns:a')],
    ],
  },
  {
    entry: 'browser.input',
    part: 'args',
    good: [
      input({ type: 'tap', x: 0, y: 10_000 }, { epoch: 2_147_483_647, seq: 2_147_483_647 }),
      input({ type: 'scroll', x: 0, y: 0, dx: -2_000, dy: 2_000 }),
      input({ type: 'text', text: '😀'.repeat(256) }),
      ...'Enter Backspace Tab Escape ArrowUp ArrowDown ArrowLeft ArrowRight'
        .split(' ')
        .map((key) => input({ type: 'key', key })),
    ],
    bad: [
      input({ type: 'tap', x: 10_001, y: 0 }),
      input({ type: 'tap', x: 0, y: 0 }, { seq: 0 }),
      input({ type: 'scroll', x: 0, y: 0, dx: -2_001, dy: 0 }),
      ...['', 'a'.repeat(257), FAMILY.repeat(60)].map((text) => input({ type: 'text', text })),
      ...['Delete', 'Space', 'a'].map((key) => input({ type: 'key', key })),
    ],
  },
];

for (const { entry, part, good, bad } of cases) {
  test(`${part} of ${entry}`, () => {
    const schema = BUNDLE_SCHEMAS[entry][part];
    for (const value of good) assert.ok(matchesSchema(schema, value), `refused ${shorten(value)}`);
    // The added value shows that the schema is closed. For `app.list` it is `{ more: 1 }`, made
    // from `{}`. Good values are matched as they are, while these go through JSON first, which
    // turns an `expectedRevision` of undefined into a missing key.
    for (const value of [...bad, { ...good[0], more: 1 }]) {
      // As it travels, so without what is undefined.
      assert.ok(!matchesSchema(schema, JSON.parse(JSON.stringify(value))), `accepted ${shorten(value)}`);
    }
  });
}

test('the longest list of files fits one message', () => {
  // Each text is as long as it may be and takes the most bytes: 200 emoji of four bytes make a
  // name of 800 bytes, and the media type has 49 + 1 + 50 = 100 characters.
  const file = {
    ...{ id: ID, messageId: ID, name: '😀'.repeat(200), mediaType: `${'a'.repeat(49)}/${'a'.repeat(50)}`, sha256: SHA },
    ...{ size: CHAT_FILE_LIMITS.bytes, state: 'received', createdAt: Date.now(), receivedAt: Date.now() },
  };
  const schema = BUNDLE_SCHEMAS['chat.files'].result;
  const files = Array(CHAT_FILE_LIMITS.perConversation).fill(file);
  // Has to come before the size is measured: the weight of a list that the schema refuses would
  // prove nothing.
  assert.ok(matchesSchema(schema, { files }));
  // Counts the bytes of the JSON, not its characters, since an emoji has a length of 2 in a string
  // but takes four bytes on the link.
  assert.ok(Buffer.byteLength(JSON.stringify({ files })) < MOBILE_LIMITS.wireBytes);
  // A character can be of any length.
  assert.ok(!matchesSchema(schema, { files: [{ ...file, name: FAMILY.repeat(200) }] }));
});

/**
 * Keeps a failure readable, as some values hold thousands of characters. It runs for every value,
 * also when the assertion holds.
 */
function shorten(value: unknown): string {
  return JSON.stringify(value).slice(0, 200);
}

/*
 * Runs `decodeMessage` against a table of good and bad fields for each message type. The table is
 * a Record over MessageType, so a type added without cases does not compile. The loop makes one
 * test per type, puts `v` and `type` in front of the fields, and derives further bad messages from
 * each good one. The last test takes values that are no message of any type, and texts that the
 * parser itself refuses.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { type ApplicationMessage, decodeMessage, MESSAGE_SCHEMAS, type MessageType } from './messages.ts';

const ID = '00112233-4455-6677-8899-aabbccddeeff';
const KEY = 'A'.repeat(43);
const TIME = '2027-01-01T00:00:00.000Z';
/**
 * Exactly 64 characters, the longest entry name; a case below adds one more.
 */
const LETTERS_64 = `a.${'b'.repeat(62)}`;

/**
 * Major 3 is on purpose: a hello may name any major from 1 to 1000, while a ready must name 2. `~`
 * is the last character an app version may hold.
 */
const hello = { protocol: { major: 3, minor: 0 }, client: { platform: 'ios', appVersion: '1.0~' } };
const entry = { name: LETTERS_64, kind: 'read', since: 0 };
const ready = { protocol: { major: 2, minor: 10 }, desktopTime: TIME, contractVersion: 7, entries: [entry] };
const request = { sessionId: KEY, requestId: ID, action: 'app.list', args: { a: [1] } };
const failure = { requestId: ID, outcome: 'error', error: { code: 'denied', retryable: false } };
/**
 * Shared by the `source.*` messages; without its `sessionId` even a cancel is refused.
 */
const source = { sessionId: KEY, requestId: ID };
/**
 * Changes the text of the error alone. The family emoji repeated 300 times passes the limit of
 * 300, though each one is 8 UTF-16 units long: the length counts characters as they are seen.
 */
const withMessage = (message: string) => ({ ...failure, error: { ...failure.error, message } });

/** Of each type what passes, and what misses it by one thing. */
const cases: Record<MessageType, { good: object[]; bad: object[] }> = {
  'session.hello': {
    good: [hello, { ...hello, protocol: { major: 1, minor: 1000 } }],
    bad: [
      { ...hello, protocol: { major: 0, minor: 0 } },
      { ...hello, protocol: { major: 2, minor: 1001 } },
      { ...hello, client: { platform: 'android', appVersion: '1' } },
      ...['', 'a b', 'é', '1'.repeat(33)].map((appVersion) => ({ ...hello, client: { platform: 'ios', appVersion } })),
    ],
  },
  'session.ready': {
    good: [ready, { ...ready, entries: Array(64).fill(entry) }],
    bad: [
      { ...ready, protocol: { major: 3, minor: 0 } },
      { ...ready, desktopTime: '2027-01-01T00:00:00Z' },
      { ...ready, entries: Array(65).fill(entry) },
      ...['app', 'App.list', 'app.', 'app.2', `${LETTERS_64}b`].map((name) => ({
        ...ready,
        entries: [{ ...entry, name }],
      })),
    ],
  },
  'session.reject': {
    good: [{ reason: 'upgrade_required', supportedMajor: 2 }],
    bad: [{ reason: 'denied', supportedMajor: 2 }, { reason: 'unavailable' }],
  },
  request: {
    good: [request, { ...request, acceptBy: TIME, requestKey: ID }],
    bad: [
      { ...request, sessionId: undefined },
      { ...request, sessionId: `${KEY}A` },
      { ...request, args: [] },
      { ...request, args: null },
      { ...request, requestKey: ID.toUpperCase() },
      { ...request, acceptBy: 1 },
    ],
  },
  result: {
    good: [{ requestId: ID, outcome: 'ok', data: {} }, failure, withMessage('👨‍👩‍👧'.repeat(300))],
    bad: [
      { requestId: ID, outcome: 'ok', data: {}, error: failure.error },
      { ...failure, error: { code: 'other', retryable: false } },
      { ...failure, error: { code: 'denied' } },
      withMessage(''),
      withMessage('a'.repeat(301)),
    ],
  },
  subscribe: { good: [{ requestId: ID, action: 'app.watch', args: {} }], bad: [{ ...request, action: 'app.watch' }] },
  unsubscribe: { good: [{ subscriptionId: ID }], bad: [{ requestId: ID }] },
  event: {
    good: [{ subscriptionId: ID, seq: 1, data: {} }],
    bad: [
      { subscriptionId: ID, seq: 0, data: {} },
      { subscriptionId: ID, seq: 1 },
    ],
  },
  resync: { good: [{ subscriptionId: ID }], bad: [{}] },
  'flow.ack': { good: [{ frames: 0, bytes: Number.MAX_SAFE_INTEGER }], bad: [{ frames: -1, bytes: 0 }, { frames: 1 }] },
  'pair.secret': {
    good: [{ invitationId: ID, phoneInstallationId: ID, secret: KEY }],
    bad: [{ invitationId: ID, phoneInstallationId: ID, secret: `${KEY}=` }],
  },
  'pair.pending': { good: [{}], bad: [] },
  'pair.approved': { good: [{}], bad: [] },
  'pair.rejected': { good: [{ reason: 'superseded' }], bad: [{ reason: 'unauthorized' }] },
  'pair.confirm': { good: [{}], bad: [] },
  'source.request': {
    good: [{ ...source, action: 'health.status', args: {}, deadlineMs: 15_000 }],
    bad: [
      { ...source, action: 'health.status', args: {}, deadlineMs: 15_001 },
      { ...source, action: 'health.status', args: {}, deadlineMs: 0 },
    ],
  },
  'source.cancel': { good: [source], bad: [{ requestId: ID }] },
  'source.result': {
    good: [
      { ...source, outcome: 'ok', data: {} },
      { ...source, outcome: 'error', code: 'internal' },
    ],
    bad: [
      { ...source, outcome: 'error', error: { code: 'internal' } },
      { ...source, outcome: 'error', code: 'unauthorized' },
    ],
  },
};

for (const [type, { good, bad }] of Object.entries(cases)) {
  test(type, () => {
    for (const fields of good) {
      // The fields come last, but none of them sets `v` or `type`, so these stay as given here.
      const message = { v: 1, type, ...fields };
      // Equality both ways: decoding neither drops a field nor fills one in.
      assert.deepEqual(decode(message), message);
      // Every message is closed, and of this format.
      for (const other of [
        { ...message, more: 1 },
        { ...message, v: 2 },
        { type, ...fields },
      ])
        refuses(other);
      // Written into the text, since `__proto__` in an object literal sets the prototype and would
      // be missing from the JSON. `replace` changes only the first brace, that of the message
      // itself.
      refuses(JSON.stringify(message).replace('{', '{"__proto__":1,'));
    }
    // A field set to undefined is left out by `JSON.stringify`, so such a case tests a missing
    // field. Types without fields have no bad cases of their own and rely on the derived ones
    // above.
    for (const fields of bad) refuses({ v: 1, type, ...fields });
  });
}

test('what is no message is refused', () => {
  // The compiler finds a type without cases; this number makes adding or removing a type a
  // deliberate step.
  assert.equal(Object.keys(MESSAGE_SCHEMAS).length, 18);
  // `constructor` is found on the prototype of every plain object, and `['request']` would turn
  // into the key `request`. Neither may count as a known type.
  const values = [[], null, 7, {}, { v: 1 }, { v: 1, type: 'constructor' }, { v: 1, type: ['request'] }];
  for (const value of values) refuses(value);
  // The inner object is a valid message. It must not lend its fields to the outer one, which has
  // none of its own.
  refuses('{"__proto__":{"v":1,"type":"pair.confirm"}}');
  // This code and the two after it come from the parser, before any schema is looked up.
  refuses('{"v":1,"type":"pair.confirm","v":1}', 'duplicate_key');
  refuses('{"v":1,"type":"flow.ack","frames":0.5,"bytes":0}', 'invalid_number');
  refuses('{"v":1,"type":"pair.confirm"}'.padEnd(65_520), 'too_large');
});

function decode(message: unknown): ApplicationMessage {
  // A string is taken as finished JSON text, which allows what `JSON.stringify` cannot write, such
  // as a key given twice.
  return decodeMessage(Buffer.from(typeof message === 'string' ? message : JSON.stringify(message)));
}

function refuses(message: unknown, code = 'invalid_message'): void {
  // Cut to 200 characters, or the padded message would fill the report with spaces.
  assert.throws(() => decode(message), { name: 'ProtocolError', code }, JSON.stringify(message).slice(0, 200));
}

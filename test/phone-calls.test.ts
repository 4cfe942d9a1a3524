/*
 * Pairs a phone with the demo app through a local relay, slows the relay down and then calls all
 * the entries that the desktop offers to the phone at the same time. A table gives the arguments
 * for each entry and the error code that must come back, with success where it names none. The ids
 * in it belong to nothing, so most answers are refusals, but each call has to get one. Sign-in and
 * pairing run through the app's own page, whose copy of the remote status tells the test when to
 * go on.
 */
import assert from 'node:assert/strict';
import { randomUUID } from 'node:crypto';
import { test } from 'node:test';
import type { PhoneEntryTypes } from '../src/platform/ingress/remote/index.ts';
import { startApp } from './driver/index.ts';
import { type Entry, Phone, type StreamMessage } from './phone-link/phone.ts';
import { Relay } from './phone-link/relay.ts';

/**
 * The table is keyed by the entry types, so an entry without a row, or a row without an entry,
 * does not compile.
 */
type Name = keyof PhoneEntryTypes;

/**
 * One random id serves for conversations, files, runs and watches alike, as none of them exists
 * under it.
 */
const id = randomUUID();
/**
 * Has the form of a SHA-256 digest, 64 hexadecimal digits, but is that of no known content.
 */
const hash = 'a'.repeat(64);
const run = { kind: 'harness', id };
const appCall = { context: id, bridge: 'cap', entry: 'profile.get', args: {} };
const chunk = { conversationId: id, fileId: id, offset: 0 };

/** What a phone may call, with the ids of what does not exist. */
const CALLS: { [Entry in Name]: { args?: Record<string, unknown>; answer?: string } } = {
  'status.read': {},
  'status.watch': {},
  'app.list': {},
  'app.watch': {},
  'app.open': { args: { appId: 'none', view: 'main', expectedRevision: hash }, answer: 'not_found' },
  'app.close': { args: { context: id } },
  'app.package': { args: { context: id }, answer: 'unauthorized' },
  'app.asset': { args: { context: id, key: 'a', offset: 0 }, answer: 'unauthorized' },
  'app.read': { args: appCall, answer: 'unauthorized' },
  'app.mutate': { args: appCall, answer: 'unauthorized' },
  'app.subscribe': { args: appCall, answer: 'unauthorized' },
  'app.value': { args: { handle: id, offset: 0 }, answer: 'not_found' },
  'activity.list': {},
  'activity.watch': {},
  'activity.get': { args: run, answer: 'not_found' },
  'activity.cancel': { args: run, answer: 'not_found' },
  'interactions.pending': {},
  'interactions.resolve': { args: { interactionId: id, requestKey: id, decision: 'denied' }, answer: 'not_found' },
  'access.state': {},
  'access.setLevel': {
    args: { appId: 'none', connectionId: id, level: 'off', expectedVersion: 0, requestKey: id },
    answer: 'invalid_args',
  },
  'conversations.watch': {},
  'conversations.get': { args: { conversationId: id }, answer: 'not_found' },
  'chat.send': { args: { conversationId: id, text: 'hello' }, answer: 'not_found' },
  'chat.cancel': { args: { conversationId: id }, answer: 'not_found' },
  'chat.models': {},
  'scheduleAdmin.watch': {},
  'scheduleAdmin.setEnabled': { args: { scheduleId: id, enabled: true }, answer: 'not_found' },
  'chat.image': { args: { conversationId: id, imageId: id, offset: 0 }, answer: 'not_found' },
  'chat.upload': {
    args: { uploadId: id, name: 'a', content: '', offset: 1, size: 1, sha256: hash, expectedRevision: null },
    answer: 'invalid_args',
  },
  'chat.files': { args: { conversationId: id }, answer: 'not_found' },
  'chat.file': { args: chunk, answer: 'not_found' },
  'chat.fileReceived': { args: { conversationId: id, fileId: id, sha256: hash }, answer: 'not_found' },
  'browser.watch': { args: { conversationId: id, watchId: id }, answer: 'not_found' },
  'browser.watch.connect': { args: { watchId: id, offerSdp: 'v=0' }, answer: 'not_found' },
  'browser.control': { args: { watchId: id, action: 'take' }, answer: 'not_found' },
  'browser.input': {
    args: { watchId: id, epoch: 1, seq: 1, event: { type: 'key', key: 'Enter' } },
    answer: 'not_found',
  },
  'browser.watch.tab': { args: { watchId: id, tabId: 'a' }, answer: 'not_found' },
};

test('on a slow network, every entry answers a phone, also for what does not exist', async () => {
  await using relay = await Relay.start();
  const env = { ZIVRA_REMOTE_ENVIRONMENT: 'development', ZIVRA_REMOTE_ACCESS_URL: relay.url };
  await using app = await startApp({ mode: 'demo', env });
  const page = await app.view('http://localhost:');
  const call = (entry: string, args = {}) => page.evaluate(`platform.call('${entry}', ${JSON.stringify(args)})`);
  // The answers to the native boxes are set ahead of the calls that follow: enable before the
  // sign-in, approve before the pairing. `then(() => true)` gives `waitFor` a true value whatever
  // the call returns.
  for (const [box, answer] of Object.entries({ remoteAccessEnable: 'enable', remoteAccessPairing: 'approve' })) {
    await page.waitFor(`api.invoke('set_native_ui_response', '${box}', '${answer}').then(() => true)`);
  }
  // Keeps the latest status in a global of the page, where the scripts below read the state and
  // the pairing code.
  await page.evaluate(`platform.watch('remote.status', {}, (it) => { globalThis.remote = it; }, () => {})`);
  await call('remote.signIn', { email: 'ada@example.com' });
  await page.waitFor(`remote?.state === 'connected'`);
  await call('remote.startPairing');
  const phone = new Phone();
  assert.equal(await phone.pair(await page.evaluate('remote.pairing.code'), relay.url), 'approved');
  const ready = await phone.open();
  assert.ok(ready.type === 'session.ready');

  // Pairing and opening are over by now, so the delay and the limit apply to the calls alone. They
  // all share the link: at 32,000 bytes a second, 64,000 bytes take two seconds.
  relay.misbehave({ delayMs: 300, bytesPerSecond: 32_000 });
  // Turns both kinds of call into one answer. A subscription may send many messages, but a promise
  // settles once, so the first one counts. A failed request rejects the same promise and fails the
  // test.
  const answer = async ({ name, kind }: Entry): Promise<unknown> => {
    const first = Promise.withResolvers<StreamMessage>();
    const args = CALLS[name as Name].args ?? {};
    if (kind === 'subscribe') await phone.subscribe(name, args, first.resolve);
    else phone.request(name, args, kind === 'mutate' ? { requestKey: id } : {}).then(first.resolve, first.reject);
    const message = await first.promise;
    // A bare type never equals a pair of name and code, so an unexpected message shows up in the
    // comparison.
    if (message.type !== 'result') return message.type;
    return [name, message.outcome === 'error' ? message.error.code : 'ok'];
  };
  // Follows the list in `session.ready`, so a row whose entry is not offered goes untested.
  // 'app.open' gives ['app.open', 'not_found'], and 'status.read', without an answer in its row,
  // gives ['status.read', 'ok']. `Promise.all` keeps this order, whichever answer comes first.
  const expected = ready.entries.map(({ name }) => [name, CALLS[name as Name].answer ?? 'ok']);
  assert.deepEqual(await Promise.all(ready.entries.map(answer)), expected);
});

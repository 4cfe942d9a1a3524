/*
 * Runs a desktop app and a phone as separate parties that meet over a relay on this machine. The
 * first test goes through sign-in and pairing; the second uses a paired phone for chats,
 * approvals, files and apps, and then removes it. The helpers at the end speak for the phone:
 * `call` makes one request and insists on success, while the others wait for a value of a stream
 * and often follow it with such a call.
 */
import assert from 'node:assert/strict';
import { createHash, randomUUID } from 'node:crypto';
import { join } from 'node:path';
import { after, test } from 'node:test';
import type { PhoneEntryTypes } from '../src/platform/ingress/remote/index.ts';
import { TestKeyring } from '../src/shell/chromium/testing/keyring.ts';
import { startApp } from './driver/index.ts';
import { installApp } from './install-app.ts';
import { pair, pairWithDemo, turnOn } from './phone-link/pair.ts';
import { type RemotePhone, startPhone } from './phone-link/phone-process.ts';
import { Relay } from './phone-link/relay.ts';
import { watch } from './phone-link/watch.ts';
import { signInCode, signInLink } from './sign-in-code.ts';

/**
 * Started before the tests are declared, because `SERVICE` needs its address. Both tests share it.
 */
const relay = await Relay.start();
after(() => relay[Symbol.asyncDispose]());

const SERVICE = { ZIVRA_REMOTE_ENVIRONMENT: 'development', ZIVRA_REMOTE_ACCESS_URL: relay.url };

test('the owner signs in by a link, turns remote access on and pairs a phone', {
  skip: process.platform !== 'linux', // needs a keyring of its own
}, async () => {
  // What `await using` holds is released in reverse order: the phone first, then the app, and the
  // keyring last, so the app has it until its end.
  await using keyring = new TestKeyring();
  const DBUS_SESSION_BUS_ADDRESS = await keyring.start('unlocked');
  await using app = await startApp({
    mode: 'dev',
    env: { ...SERVICE, DBUS_SESSION_BUS_ADDRESS, ZIVRA_AUTO_CONFIRM: '1' },
  });
  const ui = await app.view('http://localhost:');
  await ui.waitFor(`document.querySelector('[type=email]')`);
  // Hides the function `call` below: here the desktop's own page calls, there the phone does.
  const call = (name: string, args = {}) => ui.evaluate(`platform.call('${name}', ${JSON.stringify(args)})`);
  await call('zivraAccount.startEmailSignIn', { email: 'ada@example.com' });
  await call('zivraAccount.verifyCode', { code: await signInCode(app) });
  await call('onboarding.complete');

  await turnOn(ui);
  await fetch(await signInLink(app));
  await using phone = await startPhone();
  await pair(ui, phone, relay);
  assert.deepEqual(await chatTitles(phone), ['Main']);
  const sent = await phone.request('chat.send', { conversationId: null, text: 'hello' }, { requestKey: randomUUID() });
  // No AI account is connected in this test, so this answer of the desktop shows that the request
  // made the whole way and back.
  assert.partialDeepStrictEqual(sent, { error: { message: 'Connect an AI account on your desktop.' } });
});

test('a paired phone chats, decides, sends a file and opens an app, and nothing of it gets through once it is removed', async () => {
  const NODE_OPTIONS = `--import=${join(import.meta.dirname, 'scripted-model.ts')}`;
  await using app = await startApp({ mode: 'demo', env: { ...SERVICE, NODE_OPTIONS } });
  const ui = await app.view('http://localhost:');
  await using phone = await startPhone();
  await pairWithDemo(ui, phone, relay);

  const { path, revision: expectedRevision } = await upload(phone, 'notes.txt', 'Bring an umbrella.');
  // Not awaited yet: the answer comes only after the approval, so waiting for it here would block
  // the `decide` that it depends on. The two chats below do the same.
  const reading = chat(phone, `fs_read ${JSON.stringify({ path })}`);
  await decide(phone, 'approved');
  assert.match(await reading, /Bring an umbrella/);
  const file = { path: '/references/list.md', content: 'x', expectedRevision: null, requestKey: randomUUID() };
  const writing = chat(phone, `fs_write ${JSON.stringify(file)}`);
  await decide(phone, 'denied');
  assert.equal(await writing, 'denied');

  const sending = chat(
    phone,
    `send_file_to_phone ${JSON.stringify({ path, expectedRevision, requestKey: randomUUID() })}`,
  );
  await decide(phone, 'approved');
  await sending;
  await ui.click('nav a', 'Chat');
  await ui.click('.chat-item .chat-row'); // the newest
  await ui.click('.tool summary');
  // The chat has ended, but the file still waits for the phone. The card changes to `Received`
  // only after `receiveFile` has fetched it and confirmed.
  await ui.waitFor(`document.querySelector('.tool-card [role=status]')?.innerText === 'Queued'`);
  const conversationId = (await ui.evaluate<string>('location.pathname')).replace('/chat/', '');
  assert.equal(await receiveFile(phone, conversationId), 'Bring an umbrella.');
  await ui.waitFor(`document.querySelector('.tool-card [role=status]').innerText === 'Received'`);
  await ui.click('nav a', 'Phone');

  await installApp(ui, 'greeter', `document.body.append('Good day')`);
  const { apps } = await call(phone, 'app.list', {});
  const { revision } = apps.find(({ id }) => id === 'greeter')!;
  // `context` ties the next two calls to this opened view, and the package names the key of the
  // file to read first.
  const { context } = await call(phone, 'app.open', { appId: 'greeter', view: 'main', expectedRevision: revision });
  const { entry } = await call(phone, 'app.package', { context });
  const { bytes } = await call(phone, 'app.asset', { context, key: entry, offset: 0 });
  assert.match(Buffer.from(bytes, 'base64').toString(), /Good day/);

  // Collects titles on the first phone for as long as it hears anything. After the removal, the
  // new chat of the next phone must not appear in it.
  const heard = new Set<string>();
  await watch(phone, 'conversations.watch', {}, (list) => {
    for (const { title } of list.conversations) heard.add(title);
  });
  await ui.click('button', 'Remove');
  await ui.click('button', 'Remove phone');
  await ui.waitFor(`document.body.innerText.includes('No phone is paired yet')`);
  // Not awaited, since a removed phone may get no answer. The `catch` keeps a rejection from
  // failing the test.
  phone.request('chat.send', { conversationId: null, text: 'say late' }, { requestKey: randomUUID() }).catch(() => {});
  await using next = await startPhone(); // its messages take the same way, after the late one
  await pair(ui, next, relay);
  assert.equal(await chat(next, 'say next'), 'next');
  const titles = await chatTitles(next);
  assert.ok(titles.includes('say next') && !titles.includes('say late'));
  assert.ok(!heard.has('say next'));
});

async function call<Name extends keyof PhoneEntryTypes>(
  phone: RemotePhone,
  name: Name,
  args: PhoneEntryTypes[Name]['args'] & Record<string, unknown>,
  requestKey?: string,
): Promise<PhoneEntryTypes[Name]['result']> {
  // Fails the test with the whole answer as its message when the outcome is not `ok`, so callers
  // get only the data.
  const result = await phone.request(name, args, { requestKey });
  assert.ok(result.outcome === 'ok', JSON.stringify(result));
  return result.data as PhoneEntryTypes[Name]['result'];
}

function chatTitles(phone: RemotePhone): Promise<string[]> {
  return new Promise((resolve) => {
    // The first list settles the promise, and later ones have no effect.
    void watch(phone, 'conversations.watch', {}, (list) => resolve(list.conversations.map(({ title }) => title)));
  });
}

/** What the assistant answers in a new chat. */
async function chat(phone: RemotePhone, text: string): Promise<string> {
  // A null id starts a new chat. The request gives its id, which is then needed to follow the
  // answer.
  const { conversationId } = await call(phone, 'chat.send', { conversationId: null, text }, randomUUID());
  return new Promise((resolve) => {
    void watch(phone, 'conversations.get', { conversationId }, ({ state, messages }) => {
      // One message alone is the user's own, so being idle is not enough: the answer must be there
      // as well.
      if (state === 'idle' && messages.length > 1) resolve(messages.at(-1)!.text);
    });
  });
}

/** Settles the next approval. */
async function decide(phone: RemotePhone, decision: 'approved' | 'denied'): Promise<void> {
  const interactionId = await new Promise<string>((resolve) => {
    // An empty list gives no `first`, and the promise waits for the next value. Only one approval
    // should be open at a time, as the first is taken whatever it is about.
    void watch(phone, 'interactions.pending', {}, ({ interactions: [first] }) => first && resolve(first.id));
  });
  await call(phone, 'interactions.resolve', { interactionId, decision, requestKey: randomUUID() });
}

/** Gives the place of the file on the desktop. */
async function upload(phone: RemotePhone, name: string, text: string) {
  // The file goes in one piece from offset 0. `size` counts characters and not bytes, so the text
  // must be plain ASCII, such as the 18 characters of `Bring an umbrella.`
  const { path, revision } = await call(phone, 'chat.upload', {
    ...{ uploadId: randomUUID(), name, content: Buffer.from(text).toString('base64'), offset: 0 },
    ...{ size: text.length, sha256: createHash('sha256').update(text).digest('hex'), expectedRevision: null },
  });
  return { path, revision };
}

/** Gives the text of the file that a chat has sent. */
async function receiveFile(phone: RemotePhone, conversationId: string): Promise<string> {
  const file = await new Promise<{ id: string; sha256: string }>((resolve) => {
    void watch(phone, 'chat.files', { conversationId }, ({ files: [first] }) => first && resolve(first));
  });
  const { bytes } = await call(phone, 'chat.file', { conversationId, fileId: file.id, offset: 0 });
  // Confirms with the hash from the list. The text itself is compared by the caller.
  await call(phone, 'chat.fileReceived', { conversationId, fileId: file.id, sha256: file.sha256 }, randomUUID());
  return Buffer.from(bytes, 'base64').toString();
}

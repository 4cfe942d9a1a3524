import assert from 'node:assert/strict';
import { randomUUID } from 'node:crypto';
import { after, test } from 'node:test';
import { setTimeout as sleep } from 'node:timers/promises';
import { TestKeyring } from '../src/shell/chromium/testing/keyring.ts';
import { type App, startApp } from './driver/index.ts';
import type { DrivenPage } from './driver/page.ts';
import { type RemotePhone, startPhone } from './phone-link/phone-process.ts';
import { Relay } from './phone-link/relay.ts';
import { watch } from './phone-link/watch.ts';
import { signInCode } from './sign-in-code.ts';

const relay = await Relay.start();
after(() => relay[Symbol.asyncDispose]());

const SERVICE = { ZIVRA_REMOTE_ENVIRONMENT: 'development', ZIVRA_REMOTE_ACCESS_URL: relay.url };

test('the owner signs in by a link, turns remote access on and pairs a phone', {
  skip: process.platform !== 'linux', // needs a keyring of its own
}, async () => {
  await using keyring = new TestKeyring();
  const DBUS_SESSION_BUS_ADDRESS = await keyring.start('unlocked');
  await using app = await startApp({
    mode: 'dev',
    env: { ...SERVICE, DBUS_SESSION_BUS_ADDRESS, ZIVRA_AUTO_CONFIRM: '1' },
  });
  const ui = await app.view('http://localhost:');
  await ui.waitFor(`document.querySelector('[type=email]')`);
  const call = (name: string, args = {}) => ui.evaluate(`platform.call('${name}', ${JSON.stringify(args)})`);
  await call('zivraAccount.startEmailSignIn', { email: 'ada@example.com' });
  await call('zivraAccount.verifyCode', { code: await signInCode(app) });
  await call('onboarding.complete');
  await ui.send('Page.reload');

  await turnOn(ui);
  await fetch(await signInLink(app));
  await using phone = await startPhone();
  await pair(ui, phone);
  const titles = await new Promise((resolve) => {
    void watch(phone, 'conversations.watch', {}, (list) => resolve(list.conversations.map(({ title }) => title)));
  });
  assert.deepEqual(titles, ['Main']);
  const sent = await phone.request('chat.send', { conversationId: null, text: 'hello' }, { requestKey: randomUUID() });
  assert.partialDeepStrictEqual(sent, { error: { message: 'Connect an AI account on your desktop.' } });
});

test('a paired phone sends a message and reads the answer', async () => {
  await using app = await startApp({ mode: 'demo', env: SERVICE });
  const ui = await app.view('http://localhost:');
  await answerBoxes(ui, { remoteAccessEnable: 'enable', remoteAccessPairing: 'approve' });
  await turnOn(ui);
  await using phone = await startPhone();
  await pair(ui, phone);
  assert.equal(await chat(phone, 'hello'), 'Echo: hello');
});

async function turnOn(ui: DrivenPage): Promise<void> {
  await ui.click('nav a', 'Phone');
  await ui.click('main [type=email]');
  await ui.type('ada@example.com');
  await ui.press('Enter');
}

async function signInLink(app: App): Promise<string> {
  for (;;) {
    const link = /To turn on remote access, open (\S+)/.exec(app.output)?.[1];
    if (link) return link;
    await sleep(10);
  }
}

/** Leaves the phone connected. */
async function pair(ui: DrivenPage, phone: RemotePhone): Promise<void> {
  await ui.waitFor(`document.body.innerText.includes('Connected securely')`);
  await ui.click('button', 'Pair a phone');
  const code = await ui.waitFor<string>(`document.querySelector('[aria-label="Pairing text"]')?.value`);
  assert.equal(await phone.pair(code, relay.url.replace('http', 'ws')), 'approved');
  assert.equal((await phone.open()).type, 'session.ready');
  await ui.waitFor(`document.querySelector('.remote-state').title === 'Remote access: 1 iPhone connected'`);
}

/** Nothing of a person is there to answer the program's own boxes. */
async function answerBoxes(ui: DrivenPage, answers: Record<string, string>): Promise<void> {
  for (const [name, answer] of Object.entries(answers)) {
    await ui.waitFor(`api.invoke('set_native_ui_response', '${name}', '${answer}').then(() => true)`);
  }
}

/** What the assistant answers in a new chat. */
async function chat(phone: RemotePhone, text: string): Promise<string> {
  const sent = await phone.request('chat.send', { conversationId: null, text }, { requestKey: randomUUID() });
  assert.ok(sent.outcome === 'ok', JSON.stringify(sent));
  const conversationId = String(sent.data.conversationId);
  return new Promise((resolve) => {
    void watch(phone, 'conversations.get', { conversationId }, ({ state, messages }) => {
      if (state === 'idle' && messages.length > 1) resolve(messages.at(-1)!.text);
    });
  });
}

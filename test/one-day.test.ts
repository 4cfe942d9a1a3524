/*
 * Takes one new user through the program in a single long test, from signing in to deleting
 * everything, with real keys on a test display. Each step builds on what the steps before it left:
 * the profile feeds the application, the chat outlives a restart, and the phone goes on in the
 * same conversation. The helpers below the test work on the shared `app`, `ui`, `user` and
 * `phone`, so they can be called only once these are set.
 */
import assert from 'node:assert/strict';
import { randomUUID } from 'node:crypto';
import { once } from 'node:events';
import { chmodSync, readFileSync, writeFileSync } from 'node:fs';
import { mkdtemp, readdir, rm } from 'node:fs/promises';
import { createServer, type ServerResponse } from 'node:http';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test } from 'node:test';
import type { PhoneEntryTypes } from '../src/platform/ingress/remote/index.ts';
import { findChromium } from '../src/shell/chromium/engine/find-chromium.mjs';
import { openTestDisplay } from '../src/shell/chromium/testing/display.ts';
import { TestKeyring } from '../src/shell/chromium/testing/keyring.ts';
import { type App, startApp } from './driver/index.ts';
import type { DrivenPage } from './driver/page.ts';
import { pair } from './phone-link/pair.ts';
import { type RemotePhone, startPhone } from './phone-link/phone-process.ts';
import { Relay } from './phone-link/relay.ts';
import { watch } from './phone-link/watch.ts';
import { signInCode, signInLink } from './sign-in-code.ts';
import { User } from './user.ts';

/**
 * Names that end in `.example` are reserved and belong to no real site. The browser finds this one
 * through the rule that `browserThatKnows` adds.
 */
const LIBRARY = 'riverside-library.example';

/**
 * Each start of the program sets the first three anew. What was taken from them before a restart
 * belongs to the stopped program.
 */
let app: App;
let ui: DrivenPage;
let user: User;
let phone: RemotePhone;

test('one day with it: a new user signs in, applies for a job, gets an app, goes on by phone and deletes everything', {
  skip: process.platform !== 'linux', // real keys need a display
  timeout: 300_000,
}, async () => {
  // The stack clears up in reverse order, also after a failure: first the phone, then the program,
  // then the servers, the keyring and the display, and last the folder they wrote to.
  await using world = new AsyncDisposableStack();
  const home = world.adopt(await mkdtemp(join(tmpdir(), 'zivra-')), (it) => rm(it, { recursive: true, maxRetries: 5 }));
  const display = world.adopt(await openTestDisplay(), (it) => it.end());
  const keyring = world.use(new TestKeyring());
  const relay = world.use(await Relay.start());
  const library = world.adopt(createServer(showJob).listen(0, '127.0.0.1'), (it) => void it.close());
  await once(library, 'listening');
  const env = {
    HOME: home,
    DISPLAY: display.name,
    DBUS_SESSION_BUS_ADDRESS: await keyring.start('unlocked'),
    NODE_OPTIONS: `--import=${join(import.meta.dirname, 'one-day-world.ts')}`,
    PHONE_SERVICE: relay.url,
    ZIVRA_UI_URL: `http://${LIBRARY}`,
    ZIVRA_CHROMIUM: browserThatKnows(LIBRARY, (library.address() as AddressInfo).port, home),
  };
  const start = async () => {
    app = await startApp({ mode: 'start', userData: home, headless: false, env });
    ui = await app.view('app://local/');
    user = await User.at(ui, display);
  };
  // `app` is read only when the stack is cleared, so this stops the program started last, or
  // nothing if no start succeeded.
  world.defer(async () => void (await app?.stop()));

  await start();
  await signIn();
  await user.click('button', 'Add key');
  await user.click('button', 'Add Anthropic key');
  await user.type('sk-of-ada');
  await user.press('Return');
  await user.sees('Claude is connected.');
  await user.click('button', 'Done');
  await user.click('button', 'Continue');
  await user.click('button', 'Start chatting');
  await fillInProfile();
  await user.click('nav a', 'Chat');

  await ask('What does the job at the library ask for?');
  await user.sees('You can work on Saturdays');
  await ask('Apply for the job.');
  await user.sees('Submit form');
  const form = await app.view(`http://${LIBRARY}`);
  // The page still offers to send while the request waits for the user. Only the permission below
  // may let the form go out.
  await user.sees('Send application', form); // not yet
  await user.click('.request button', 'Allow once');
  await user.sees('Thank you, Ada.', form);
  await user.sees('Your application is sent.');

  // The second start uses the same folder, so the answer seen after it must come from what was
  // stored.
  await app.stop();
  await start();
  await user.sees('Your application is sent.');

  await ask('Write an app that keeps my applications.');
  await allowUntil('is installed');
  await user.click('nav a', 'Applications');
  // The installed app shows in a page of its own, so it needs its own `User` for clicks and keys.
  const view = await app.view('zivra-app://');
  const inView = await User.at(view, display);
  await inView.write('input', 'Riverside Library');
  await inView.press('Return');
  await view.waitFor(`document.querySelector('li')?.innerText.startsWith('Riverside Library')`);
  await user.click('nav a', 'Schedules');
  await user.click('tbody [role=switch]');
  await user.click('button', 'Run now');
  await user.sees('Done');

  phone = world.use(await startPhone());
  await pairPhone(relay);
  await goOnByPhone();

  await user.click('nav a', 'Settings');
  await user.click('button', 'Delete everything');
  await user.click('.dialog button', 'Delete Everything');
  await user.sees('Sign in to Zivra');
  await user.sees('All data has been deleted');
  // A folder that is gone counts as empty: either way no credentials are left.
  assert.deepEqual(await readdir(join(home, 'ZIVRA/pi-credentials')).catch(() => []), []);
});

async function signIn(): Promise<void> {
  await user.write('[type=email]', 'ada@example.com');
  await user.press('Return');
  await user.sees('Check your notifications');
  await user.type(await signInCode(app));
  await user.press('Return');
}

async function fillInProfile(): Promise<void> {
  await user.click('nav a', 'Profile');
  await user.click('label', 'First Name');
  // Tab leads from field to field, so the order of the texts has to be that of the form. Five
  // texts make four filled fields, as the country code and the number count as one.
  for (const text of ['Ada', 'Lovelace', 'ada@example.com', '+44', '20 7946 0958']) {
    await user.type(text);
    await user.press('Tab');
  }
  await user.sees('4 of 6 personal fields');
  await user.sees('Saved');
}

async function ask(text: string): Promise<void> {
  await user.write('.composer textarea', text);
  await user.press('Return');
}

/** Agrees to each step until the assistant has answered so. */
async function allowUntil(answer: string): Promise<void> {
  // The text goes unescaped between single quotes, so it must not contain one.
  const isDone = `document.body.innerText.includes('${answer}')`;
  for (;;) {
    // The request is kept on the page's `window`, so that the wait after the click looks at this
    // very element and not at a request that follows it.
    await ui.waitFor(`${isDone} || (window.request = document.querySelector('.request:has(button:enabled)'))`);
    if (await ui.evaluate(isDone)) return;
    await user.click('.request button', 'Allow once');
    // A click so soon after the last one counts as a double click, which allows nothing: then it takes another.
    await ui.waitFor('!request.isConnected', 1_000).catch(() => {});
  }
}

async function pairPhone(relay: Relay): Promise<void> {
  await user.click('nav a', 'Phone');
  await user.write('main [type=email]', 'ada@example.com');
  await user.press('Return');
  await answer('Turn on');
  await fetch(await signInLink(app)); // as a click on the notification does
  // Both go on at once, because pairing waits for the approval on the desktop, and the question
  // for it comes only while the phone is pairing.
  await Promise.all([pair(ui, phone, relay), answer('Approve')]);
}

/** The program's own question takes no answer before it can be read. */
async function answer(name: string): Promise<void> {
  const desktop = await app.window();
  await desktop.waitFor(`document.querySelector('.box')`);
  // The time is taken from the window's own clock after the question has appeared: if that reads
  // 1000, the click comes after 1400.
  const readAt = await desktop.evaluate('performance.now() + 400');
  await desktop.waitFor(`performance.now() > ${readAt}`);
  await user.click('.box button', name, desktop);
}

/** It writes into the chat's page itself, gives that back, has the chat apply once more and agrees. */
async function goOnByPhone(): Promise<void> {
  const conversationId = (await next('conversations.watch', {}, () => true)).mainId!;
  const say = (text: string) => call('chat.send', { conversationId, text }, randomUUID());
  // Only the last message counts, since an earlier answer in the same chat may hold the same
  // words, and only at rest, since a run may still go on after the text has appeared.
  const answered = (text: string) =>
    next('conversations.get', { conversationId }, ({ state, messages }) => {
      return state === 'idle' && messages.at(-1)?.text.includes(text);
    });
  await say('What does the job ask for?');
  await answered('You can work on Saturdays');
  // The phone chooses this id, and it ties the taking of control and each input to this watch.
  const watchId = randomUUID();
  const { tab } = await next('browser.watch', { conversationId, watchId }, ({ phase }) => phase === 'live');
  await call('browser.control', { watchId, action: 'take' });
  const form = await app.view(`http://${LIBRARY}`);
  // Tab moves the focus into the first field, and the text then goes there. The sequence numbers
  // count from 1, so the two events carry 1 and 2.
  for (const [index, event] of [
    { type: 'key', key: 'Tab' },
    { type: 'text', text: 'Ada by phone' },
  ].entries()) {
    await call('browser.input', { watchId, epoch: tab!.epoch, seq: index + 1, event });
  }
  await form.waitFor(`document.querySelector('[name=first]').value === 'Ada by phone'`);
  await user.click('nav a', 'Chat');
  await user.click('button', 'Take back');

  await say('Apply for the job.');
  // The same kind of request that the user allowed on the desktop before is now found and approved
  // from the phone.
  const { interactions } = await next('interactions.pending', {}, (it) => it.interactions.length > 0);
  const yes = { decision: 'approved', requestKey: randomUUID() };
  await call('interactions.resolve', { interactionId: interactions[0]!.id, ...yes });
  await answered('Your application is sent.');
}

/** The first value of a stream on the phone that fits. */
function next<Name extends keyof PhoneEntryTypes>(
  name: Name,
  args: PhoneEntryTypes[Name]['args'] & Record<string, unknown>,
  fits: (value: PhoneEntryTypes[Name]['result']) => unknown,
): Promise<PhoneEntryTypes[Name]['result']> {
  // A promise settles once, so values after the first that fits change nothing. A watch that fails
  // before then rejects it.
  return new Promise((resolve, reject) => {
    watch(phone, name, args, (value) => fits(value) && resolve(value)).catch(reject);
  });
}

async function call(name: string, args: Record<string, unknown>, requestKey?: string): Promise<void> {
  const result = await phone.request(name, args, { requestKey });
  // Any other outcome fails the test here, with the full result in the message, rather than later
  // in a wait that runs out.
  assert.equal(result.outcome, 'ok', `${name}: ${JSON.stringify(result)}`);
}

/**
 * Each request gets the same page, whatever its address.
 */
function showJob(_: unknown, response: ServerResponse): void {
  response.setHeader('content-type', 'text/html');
  response.end(readFileSync(join(import.meta.dirname, '../ui/public/fixtures/job.html')));
}

/** A browser for which this site lies on this computer. Gives the program that starts it. */
function browserThatKnows(site: string, port: number, folder: string): string {
  const file = join(folder, 'browser');
  const rules = '--host-resolver-rules=';
  // The script passes its arguments on and puts one rule in front of those in the resolver flag:
  // `--host-resolver-rules=X` becomes `--host-resolver-rules=MAP site address,X`, so the program's
  // own rules stay. Without that flag among the arguments nothing is added. `exec` puts the
  // browser in the place of the shell, so signals to the started process reach the browser itself.
  writeFileSync(file, `#!/bin/bash\nexec ${findChromium()} "\${@/${rules}/${rules}MAP ${site} 127.0.0.1:${port},}"\n`);
  chmodSync(file, 0o755);
  return file;
}

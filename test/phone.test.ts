/*
 * Drives the phone page in a browser against a platform that the tests play themselves. A status
 * pushed into the page with `tell` goes in through the newest subscription, `shows` waits until
 * the page has drawn it, and `asked` checks the call that a click or key led to. `showPlayedPage`
 * has to run first in a test, because it creates the `played` object in the page on which `tell`
 * and `asked` rely. Both tests share one app and one page, and each starts by building the page's
 * content anew.
 */
import assert from 'node:assert/strict';
import { after, before, test } from 'node:test';
import type { PairingView, PhoneView, RemoteAccessStatus } from '../src/shared/platform-contracts/remote-access.ts';
import { buildBoard } from './build-board.ts';
import { accessibilityProblems } from './driver/accessibility.ts';
import { type App, startApp } from './driver/index.ts';
import type { DrivenPage } from './driver/page.ts';

let app: App;
let ui: DrivenPage;

before(async () => {
  app = await startApp({ mode: 'demo' });
  ui = await app.view('http://localhost:');
  await ui.send('Emulation.setEmulatedMedia', { features: [{ name: 'prefers-reduced-motion', value: 'reduce' }] });
});
after(() => app.stop());

/**
 * The fingerprint is sixteen groups of four letters, with `trim` taking off the blank after the
 * last one.
 */
const PHONE: PhoneView = {
  id: 'a'.repeat(64),
  fingerprint: 'aaaa '.repeat(16).trim(),
  approvedAt: '2027-01-01T12:00:00Z',
  status: 'active',
  connected: true,
  setup: 'complete',
  cloudRemoval: 'none',
};
const OFF: RemoteAccessStatus = { state: 'off', error: null, signIn: null, pairing: null, phones: [] };
/**
 * The two phones differ only in their id and share a fingerprint of a's, so the `bbbbbbbb` looked
 * for later can come only from the second id.
 */
const ON: RemoteAccessStatus = { ...OFF, state: 'connected', phones: [PHONE, { ...PHONE, id: 'b'.repeat(64) }] };
const WAITING: PairingView = {
  phase: 'waiting',
  expiresAt: '2027-01-01T12:00:00Z',
  qrSvgDataUrl: `data:image/svg+xml,<svg xmlns='http://www.w3.org/2000/svg' viewBox='0 0 9 9'><path d='M1 1h4v4z'/></svg>`,
  code: 'zivra:pair:4711',
  candidate: null,
};

test('the phone page leads from the sign-in to a paired phone, and back to a new start', async () => {
  await showPlayedPage();
  await tell({ ...OFF, error: 'no_service' });
  await shows('There is no service yet through which a phone could reach Zivra.');
  assert.ok(await ui.evaluate(`!document.querySelector('[type=email]')`));
  await tell(OFF);
  await ui.click('[type=email]');
  await ui.type('ada@example.com');
  await ui.press('Enter');
  await asked('remote.signIn', { email: 'ada@example.com' });
  await tell({ ...OFF, state: 'signing_in', signIn: 'check_email' });
  await shows('Check your email.');
  await ui.waitFor(`document.activeElement !== document.body`); // the form took its button along

  // `ON` lists two phones, so the list is emptied to reach the page that offers the first pairing.
  await tell({ ...ON, phones: [] });
  await shows('No phone is paired yet');
  await ui.click('button', 'Pair a phone');
  await asked('remote.startPairing');
  await tell({ ...ON, phones: [], pairing: WAITING });
  // The line break belongs to the check: a wrong plural, `1 minutes`, would not match.
  await shows('code expires in 1 minute\n');
  await ui.waitFor(`document.activeElement.innerText === 'Copy pairing text'`); // not the hidden field before it
  await ui.click('button', 'Copy pairing text');
  await shows('Copied');
  // The button changes its label and must keep the focus while it does, or a keyboard user would
  // lose the place.
  assert.equal(await ui.evaluate(`document.activeElement.innerText`), 'Copied');
  const candidate = { fingerprint: '0123456789abcdef'.repeat(4) };
  await tell({ ...ON, pairing: { ...WAITING, phase: 'awaiting_approval', code: null, candidate } });
  await shows('0123');
  // No button is left to have the focus.
  await ui.waitFor(`document.activeElement !== document.body && document.activeElement.innerText.includes('0123')`);
  await ui.press('Escape');
  await asked('remote.cancelPairing');

  await tell(ON);
  await ui.waitFor(`document.querySelector('.remote-state').title === 'Remote access: 2 iPhones connected'`);
  for (const code of ['aaaaaaaa', 'bbbbbbbb']) await shows(code); // which one to remove
  // The first match is the button of the first phone, as the id asked for below shows. The second
  // click confirms.
  await ui.click('button', 'Remove');
  await ui.click('button', 'Remove phone');
  await asked('remote.removePhone', { id: PHONE.id });
  await tell({ ...ON, state: 'error', error: 'credential_rejected' });
  await shows('Forget remote access, then turn it on again.');
  await ui.click('button', 'Forget remote access');
  // The dialog's button has the same label as the one that opened it, so the selector has to name
  // the dialog.
  await ui.click('.dialog button', 'Forget remote access');
  await asked('remote.forget');
});

/**
 * Each status is spread from `OFF` or `ON` and changes only what its name is about. An entry added
 * here is checked in both themes without further code.
 */
const states: { name: string; status: RemoteAccessStatus }[] = [
  { name: 'without a service', status: { ...OFF, error: 'no_service' } },
  { name: 'off', status: { ...OFF, error: 'invalid_email' } },
  { name: 'disabled', status: { ...ON, state: 'disabled' } },
  { name: 'connecting', status: { ...ON, state: 'connecting' } },
  { name: 'failed', status: { ...ON, state: 'error', error: 'replaced' } },
  { name: 'pairing', status: { ...ON, pairing: WAITING } },
  { name: 'expired', status: { ...ON, pairing: { ...WAITING, phase: 'expired' } } },
];
test('every state of the phone page is accessible', async () => {
  await showPlayedPage();
  for (const { name, status } of states) {
    await tell(status);
    // The class on the root element picks the theme, so the seven statuses give fourteen checks.
    for (const theme of ['light', 'dark']) {
      await ui.evaluate(`document.documentElement.className = '${theme}'`);
      assert.deepEqual(await accessibilityProblems(ui), [], `${name}, ${theme}`);
    }
  }
});

/** The page as it is, over a main process that the test plays: its first answer is that nothing can be read. */
async function showPlayedPage(): Promise<void> {
  // The script is pasted into the same block as the constant `platform`, and so finds the played
  // one under that name.
  const { script, styles } = await buildBoard('remote/testing-phone.tsx', 'phone');
  // `push` gives the new length, so only the first subscription is ended at once, with `internal`.
  // `played` is made anew on each run, which lets the count start again for the second test.
  await ui.evaluate(`{
    globalThis.played = { calls: [], watches: [] };
    const platform = {
      call: async (name, args) => (played.calls.push({ name, args }), { ok: true, result: {} }),
      watch: (name, args, onEvent, onEnd) => {
        if (played.watches.push(onEvent) === 1) onEnd('internal');
        return () => {};
      },
    };
    ${script};
    document.head.append(Object.assign(document.createElement('style'), { textContent: ${JSON.stringify(styles)} }));
    phone.showPhonePage();
  }`);
  await shows('The state of remote access could not be read.');
  // This makes the page subscribe a second time, and that subscription stays open for `tell`.
  await ui.click('button', 'Try again');
}

const tell = (status: RemoteAccessStatus) => ui.evaluate(`played.watches.at(-1)(${JSON.stringify(status)})`);
const shows = (text: string) => ui.waitFor(`document.body.innerText.includes(${JSON.stringify(text)})`);
/**
 * Only the last call counts, so this has to come before the page makes another. The inner
 * `JSON.stringify` gives the text to compare, with `name` before `args`, and the outer one turns
 * it into a literal for the page.
 */
const asked = (name: string, args = {}) =>
  ui.waitFor(`JSON.stringify(played.calls.at(-1)) === ${JSON.stringify(JSON.stringify({ name, args }))}`);

import assert from 'node:assert/strict';
import type { DrivenPage } from '../driver/page.ts';
import type { RemotePhone } from './phone-process.ts';
import type { Relay } from './relay.ts';

/** Turns remote access on in a demo that knows the relay, and leaves the phone paired and connected. */
export async function pairWithDemo(ui: DrivenPage, phone: RemotePhone, relay: Relay): Promise<void> {
  // Nothing of a person is there to answer the program's own boxes.
  const answers = { remoteAccessEnable: 'enable', remoteAccessPairing: 'approve' };
  for (const [name, answer] of Object.entries(answers)) {
    await ui.waitFor(`api.invoke('set_native_ui_response', '${name}', '${answer}').then(() => true)`);
  }
  await turnOn(ui);
  await pair(ui, phone, relay);
}

export async function turnOn(ui: DrivenPage): Promise<void> {
  await ui.click('nav a', 'Phone');
  await ui.click('main [type=email]');
  await ui.type('ada@example.com');
  await ui.press('Enter');
}

/** Leaves the phone connected. */
export async function pair(ui: DrivenPage, phone: RemotePhone, relay: Relay): Promise<void> {
  await ui.waitFor(`document.body.innerText.includes('Connected securely')`);
  await ui.click('button', 'Pair a phone');
  const code = await ui.waitFor<string>(`document.querySelector('[aria-label="Pairing text"]')?.value`);
  assert.equal(await phone.pair(code, relay.url.replace('http', 'ws')), 'approved');
  assert.equal((await phone.open()).type, 'session.ready');
  await ui.waitFor(`document.querySelector('.remote-state').title === 'Remote access: 1 iPhone connected'`);
}

import assert from 'node:assert/strict';
import { randomUUID } from 'node:crypto';
import { after, before, test } from 'node:test';
import { bringBuildUpToDate } from '../scripts/set-up.mjs';
import { readGuestCode } from '../src/platform/sandbox/internal/bootstrap.ts';
import { createChannel } from '../src/shell/chromium/bridge/message-ports.ts';
import type { ChromiumPage } from '../src/shell/chromium/pages/page.ts';
import { until } from '../src/shell/chromium/testing/engine.ts';
import { evaluate, startTestPages, type TestPages } from '../src/shell/chromium/testing/pages.ts';
import type { Port } from '../src/shell/types.ts';

const DOCUMENT = '<!doctype html><main id="root"></main><script type="module" src="/__host_bootstrap__.js"></script>';
const POLICY = "default-src 'none'; script-src 'self'";

// biome-ignore lint/suspicious/noExplicitAny: whatever the page says
type Said = any;
type Answer = (message: Said) => object | undefined;

let shell: TestPages;
before(async () => {
  await bringBuildUpToDate();
  shell = await startTestPages((_, response) => response.end());
});
after(() => shell.close());

/** A sandbox with one module, and the end of the port that main would have. */
async function openGuest(source: string, start: object, answer: Answer = () => undefined) {
  const { bridgeScript, bootstrap } = readGuestCode();
  const binding = randomUUID();
  const session = shell.session();
  const stopServing = session.handleScheme('zivra-app', ({ url }) => {
    const isPage = url.endsWith('__host_document__');
    const type = isPage ? 'text/html' : 'text/javascript';
    const body = isPage ? DOCUMENT : url.endsWith('__host_bootstrap__.js') ? bootstrap : source;
    return { status: 200, headers: { 'Content-Type': type, 'Content-Security-Policy': POLICY }, body };
  });
  const page = shell.openPage({ bridgeScript, hasOnlyPorts: true });
  await page.load(`zivra-app://${binding}/__host_document__`);
  const [ours, theirs] = createChannel();
  const said: Said[] = [];
  const tell = (message: object) => ours.post(JSON.stringify({ binding, ...message }));
  ours.on('message', (text) => {
    const message = JSON.parse(text as string);
    assert.equal(message.binding, binding);
    said.push(message);
    const reply = answer(message);
    if (reply) tell({ id: message.id, reply });
  });
  ours.start();
  page.postPort('zivra:sandbox:port', theirs, { binding, initialization: { entry: '/app.js', ...start } });
  const kinds = () => said.map(({ kind }) => kind);
  const hears = (kind: string) => until(() => kinds().includes(kind));
  return { page, said, kinds, hears, tell, port: ours as Port, close: () => (page.close(), stopServing()) };
}

const clock = {
  result: {
    iso: '2027-01-01T08:00:00Z',
    epochMs: 1,
    timeZone: 'UTC',
    localDate: '2027-01-01',
    localTime: '08:00:00',
    utcOffsetMinutes: 0,
  },
};

test('a view mounts with a client, and ends with its clean-up when main aborts it', async () => {
  const source = `export async function later() {}
    export function mount(root, client) {
      root.textContent = 'mounted';
      globalThis.client = client;
      return () => root.replaceChildren();
    }`;
  const guest = await openGuest(source, { kind: 'view' }, ({ kind }) =>
    kind === 'call' ? { ok: true, ...clock } : undefined,
  );
  await guest.hears('ready');
  assert.equal(await evaluate(guest.page, `root.textContent`), 'mounted');
  assert.equal(
    await evaluate(guest.page, `client.cap.call('clock.now').then(({ localDate }) => localDate)`),
    '2027-01-01',
  );
  const { id, binding, ...call } = guest.said.at(-1);
  assert.deepEqual(call, { kind: 'call', bridge: 'cap', name: 'clock.now', args: {} });
  guest.tell({ abort: true });
  await until(async () => (await evaluate(guest.page, 'root.textContent')) === '');
  assert.equal(await evaluate(guest.page, `client.cap.call('clock.now').catch(({ code }) => code)`), 'disposed');
  guest.close();
});

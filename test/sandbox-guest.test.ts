/*
 * Runs the code that hosts an app inside its sandbox in a real page, with the test at main's end
 * of the port. `openGuest` serves the page and the app's module, hands over the port and records
 * in `said` what the guest sends. The tests then compare those messages, in order, with what a
 * view, a script or a failing app should cause. Each guest has a session of its own, so several
 * can run at once.
 */
import assert from 'node:assert/strict';
import { randomUUID } from 'node:crypto';
import { after, before, test } from 'node:test';
import { bringBuildUpToDate } from '../scripts/set-up.mjs';
import { readGuestCode } from '../src/platform/sandbox/internal/bootstrap.ts';
import { until } from '../src/shell/chromium/testing/engine.ts';
import { evaluate, startTestPages, type TestPages } from '../src/shell/chromium/testing/pages.ts';
import { createChannel } from '../src/shell/message-ports.ts';

const DOCUMENT = '<!doctype html><main id="root"></main><script type="module" src="/__host_bootstrap__.js"></script>';
/**
 * Only scripts from the page's own origin may load. Anything else, such as an inline script or
 * style, counts as a violation, and the first test collects those.
 */
const POLICY = "default-src 'none'; script-src 'self'";
/**
 * All fields describe the same moment, so they have to be changed together.
 */
const NOW = {
  iso: '2027-01-01T08:00:00Z',
  epochMs: 1_798_790_400_000,
  timeZone: 'UTC',
  localDate: '2027-01-01',
  localTime: '08:00:00',
  utcOffsetMinutes: 0,
};

// biome-ignore lint/suspicious/noExplicitAny: whatever the page says
type Said = any;

let shell: TestPages;
before(async () => {
  await bringBuildUpToDate();
  shell = await startTestPages((_, response) => response.end());
});
after(() => shell.close());

/** A sandbox whose app is one module, and main's end of its port. Every call is answered with the time. */
async function openGuest(source: string, start: object) {
  const { bridgeScript, bootstrap } = readGuestCode();
  // The random id names both the session and the origin, and marks each message on the port.
  const binding = randomUUID();
  const session = shell.session(`guest-${binding}`);
  session.handleScheme('zivra-app', ({ url }) => {
    const isPage = url.endsWith('__host_document__');
    // Any address besides the page and the bootstrap script gets the app's module, `/app.js` among
    // them.
    const body = isPage ? DOCUMENT : url.endsWith('__host_bootstrap__.js') ? bootstrap : source;
    const type = isPage ? 'text/html' : 'text/javascript';
    return { status: 200, headers: { 'Content-Type': type, 'Content-Security-Policy': POLICY }, body };
  });
  const page = shell.openPage({ partition: session.partition, bridgeScript, hasOnlyPorts: true });
  await page.load(`zivra-app://${binding}/__host_document__`);

  const [ours, theirs] = createChannel();
  const said: Said[] = [];
  const tell = (message: object) => ours.post(JSON.stringify({ binding, ...message }));
  // The binding is checked and then taken off, so the tests compare messages without the random
  // id. The listener is in place before `start`, so that no early message is missed.
  ours.on('message', (text) => {
    const { binding: from, ...message } = JSON.parse(text as string);
    assert.equal(from, binding);
    said.push(message);
    if (message.kind === 'call') tell({ id: message.id, reply: { ok: true, result: NOW } });
  });
  ours.start();
  page.postPort('zivra:sandbox:port', theirs, { binding, initialization: { entry: '/app.js', ...start } });
  // `hears` looks through everything said so far, so a message that came before the call counts
  // too.
  return { page, said, tell, hears: (kind: string) => until(() => said.some((it) => it.kind === kind)) };
}

test('a view mounts with a client, and cleans up when main aborts it', async () => {
  // The module listens for violations of the policy itself and keeps them in a global, where the
  // test can read them from outside.
  const source = `globalThis.refused = [];
    document.addEventListener('securitypolicyviolation', (event) => refused.push(event.violatedDirective));
    export function mount(root, client) {
      root.textContent = 'mounted';
      globalThis.client = client;
      return () => root.replaceChildren();
    }`;
  const { page, said, tell, hears } = await openGuest(source, { kind: 'view' });
  await hears('ready');
  assert.equal(await evaluate(page, 'root.textContent'), 'mounted');
  // Gives the date on success and the code on failure, so the same expression serves before and
  // after the abort.
  const call = `client.cap.call('clock.now').then((now) => now.localDate, (error) => error.code)`;
  assert.equal(await evaluate(page, call), NOW.localDate);
  assert.deepEqual(await evaluate(page, 'refused'), [], 'the SDK keeps to the policy');
  assert.deepEqual(said, [{ kind: 'ready' }, { kind: 'call', id: '1', bridge: 'cap', name: 'clock.now', args: {} }]);
  // The abort makes the guest run the function that `mount` returned, which empties the root. From
  // then on the client refuses calls.
  tell({ abort: true });
  await until(async () => (await evaluate(page, 'root.textContent')) === '');
  assert.equal(await evaluate(page, call), 'disposed');
  page.close();
});

test('a script gets its input and its run, also when the app has changed the built-ins of the page', async () => {
  // The module first replaces methods on the built-ins and their prototypes with one that throws;
  // `JSON` and `Reflect` have no prototype, hence the empty object. Progress, calls and the result
  // must still get through afterwards, so the guest cannot depend on looking these methods up when
  // it needs them. A second `__zivraBootstrap()` must fail too.
  const source = `
    const steal = () => { throw new Error('stolen'); };
    for (const it of [Map, Set, Object, MessagePort, Function, JSON, Reflect, EventTarget, CustomEvent]) {
      for (const owner of [it, it.prototype ?? {}]) {
        for (const name of ['dispatchEvent', 'detail', 'apply', 'bind', 'stringify', 'parse', 'postMessage', 'keys'])
          if (Object.hasOwn(owner, name)) Object.defineProperty(owner, name, { value: steal });
      }
    }
    export default async function run(input, context) {
      context.reportProgress({ current: 1, total: 2 });
      const reply = await zivra.cap.call('clock.now');
      const { runId, signal } = context;
      let again = '';
      try { __zivraBootstrap(); } catch (error) { again = error.message; }
      return { url: input.url, runId, isAborted: signal.aborted, date: reply.result.localDate, again };
    }`;
  const { page, said, hears } = await openGuest(source, { kind: 'script', input: { url: 'a' }, runId: 'run-1' });
  await hears('finish');
  assert.deepEqual(
    said.map(({ kind }) => kind),
    ['ready', 'progress', 'call', 'finish'],
  );
  const result = { url: 'a', runId: 'run-1', isAborted: false, date: NOW.localDate, again: 'unavailable' };
  assert.deepEqual(said.at(-1).result, result);
  page.close();
});

/**
 * `said` lists the kinds of all messages in order. `ready` before `failed` means that the script
 * had started. Without a `reason`, the message must not have that key at all.
 */
const failures: { name: string; kind: string; source: string; said: string[]; reason?: string }[] = [
  {
    name: 'a module that cannot be loaded',
    kind: 'view',
    source: 'import "/none.js"; nonsense(',
    said: ['failed'],
    reason: 'SyntaxError: Unexpected end of input',
  },
  {
    name: 'a view without mount',
    kind: 'view',
    source: 'export default () => {}',
    said: ['failed'],
    reason: 'TypeError: A view exports the function `mount`.',
  },
  {
    name: 'a view that throws what has no text',
    kind: 'view',
    source: 'export function mount() { throw Symbol(); }',
    said: ['failed'],
  },
  {
    name: 'a view that cannot clean up',
    kind: 'view',
    source: 'export async function mount() {}',
    said: ['failed'],
    reason: 'TypeError: `mount` returns a function that cleans up.',
  },
  { name: 'a script without a function', kind: 'script', source: 'export default {}', said: ['failed'] },
  {
    name: 'a script that throws',
    kind: 'script',
    source: 'export default () => { throw new Error("private"); }',
    said: ['ready', 'failed'],
  },
  {
    name: 'a result that is too long',
    kind: 'script',
    source: 'export default () => ({ text: "x".repeat(1024 * 1024) })',
    said: ['ready', 'failed'],
  },
];

test('main hears that an app has failed, and why only of a view that does not start', async () => {
  const check = async ({ name, kind, source, said: expected, reason }: (typeof failures)[number]) => {
    const { page, said, hears } = await openGuest(source, { kind });
    await hears('failed');
    // The spread adds nothing when `reason` is undefined, and the comparison is strict, so an
    // error text such as `private` that reached main would fail it.
    assert.deepEqual(
      said,
      expected.map((it) => ({ kind: it, ...(reason && { reason }) })),
      name,
    );
    page.close();
  };
  await Promise.all(failures.map(check));
});

/** What a call of an entry and a value of a stream cost on their way between main and the page. */
import { readFileSync } from 'node:fs';
import Database from 'better-sqlite3-multiple-ciphers';
import Type from 'typebox';
import { migrator, ZIVRA_SCHEMA } from '../../src/app/schema/index.ts';
import { settingsEntries } from '../../src/app/settings/settings.ts';
import {
  BRIDGE_SCRIPT_ENTRY,
  DesktopDispatcher,
  setupBridgeIpc,
  uiOrigin,
} from '../../src/platform/ingress/ipc/index.ts';
import { EmptyArgs, type Entry, EntryRegistry } from '../../src/platform/registry/index.ts';
import { evaluate, startTestPages } from '../../src/shell/chromium/testing/pages.ts';

const VALUES = 1_000;
const CALLS = 1_000;

const shell = await startTestPages((_, response) => response.end());
const db = new Database(':memory:');
migrator(ZIVRA_SCHEMA)(db);
const platform = new EntryRegistry();
/**
 * Replaced when a stream is opened, so it feeds the stream that was watched last.
 */
let emit = (_value: { count: number }) => {};
const stream = (name: string, delivery?: 'latest'): Entry => ({
  name,
  owner: 'bench',
  kind: 'subscribe',
  args: EmptyArgs,
  result: Type.Object({ count: Type.Integer(), text: Type.Optional(Type.String()) }),
  ...(delivery && { delivery }),
  open(_args, _caller, send) {
    emit = send;
    // This first value reaches the page as well, so a watcher hears one more than was emitted.
    return { initial: { count: 0 }, close() {} };
  },
});
platform.register([
  ...settingsEntries({ zivra: db, setKeepAwake() {} }),
  stream('bench.every'),
  stream('bench.latest', 'latest'),
]);
const access = { onChange: () => () => {} } as never;
const deps = { platform, cap: new EntryRegistry(), access, confirm: async () => false, warn: console.error };
const body = '<!doctype html><h1>Zivra</h1>';
shell.session().handleScheme('app', () => ({ status: 200, headers: { 'content-type': 'text/html' }, body }));
// Echoes its argument, which leaves the bare cost of a trip to main and back.
shell.ipc.handle('bare', (_, value) => value);
const bridgeScript = `${readFileSync(BRIDGE_SCRIPT_ENTRY, 'utf8')}
  shell.expose('bare', {
    call: (value) => shell.invoke('bare', value),
    hear: (listener) => shell.listen('bare', listener),
  });`;
const page = shell.openPage({ bridgeScript });
// Set up before the page loads, so that main can answer as soon as the page calls.
setupBridgeIpc({
  ipc: shell.ipc,
  dispatcher: new DesktopDispatcher(deps),
  chrome: page,
  origin: uiOrigin(false, ''),
});
await page.load('app://local/');

const times = { entry: [] as number[], bare: [] as number[] };
// The two kinds take turns, so that a slow spell of the machine touches both.
for (let round = 0; round < 7; round++) {
  times.entry.push(await calls('platform.call("settings.get", {})'));
  times.bare.push(await calls('bare.call({ bridge: "platform", name: "settings.get", args: {} })'));
}
const [entry, bare] = [median(times.entry), median(times.bare)];
console.log(
  `settings.get from the page: ${entry.toFixed(2)} ms, ${(entry / bare).toFixed(2)} times a bare message's ${bare.toFixed(2)} ms (limit 1.5)`,
);

/**
 * Sets the page's counter back to 0, then adds one for each value heard.
 */
const watch = (name: string) =>
  evaluate(page, `globalThis.heard = 0; void platform.watch('${name}', {}, () => { heard++; }, () => {})`);
await watch('bench.every');
const start = performance.now();
for (let count = 1; count <= VALUES; count++) {
  emit({ count });
  // Holds the pace at one value a millisecond: after value 300 it waits until 300 ms have passed
  // since the start, and when late it sends at once. `setImmediate` lets main's event loop run
  // meanwhile.
  while (performance.now() - start < count) await new Promise(setImmediate);
}
const sent = performance.now() - start;
// 1000 emitted values and the initial one make 1001.
while ((await evaluate(page, 'heard')) !== VALUES + 1) await new Promise(setImmediate);
console.log(
  `${VALUES} values in ${sent.toFixed(0)} ms: the page had all after ${(performance.now() - start).toFixed(0)} ms`,
);

// As fast as main can, beside messages that carry the same and no more.
const bursts = { stream: [] as number[], bare: [] as number[] };
// Counts in the same `heard` as the stream, so that `burst` can check both alike.
await evaluate(page, 'bare.hear(() => { heard++; })');
for (let round = 0; round < 7; round++) {
  bursts.stream.push(await burst((count) => emit({ count })));
  bursts.bare.push(await burst((count) => page.send('bare', { id: 'x'.repeat(38), data: { count } })));
}
const [value, message] = [median(bursts.stream), median(bursts.bare)];
console.log(`a value of a stream: ${value.toFixed(3)} ms, a bare message: ${message.toFixed(3)} ms`);

// A page that is busy: whatever comes meanwhile must not pile up in main.
await watch('bench.latest');
/**
 * Not awaited, as the values must be sent while the page is stuck in this loop for three seconds.
 */
const busy = evaluate(page, 'for (const end = performance.now() + 3000; performance.now() < end; );');
// Exists just when Node runs with `--expose-gc`; without it, the figure may include garbage.
globalThis.gc?.();
const before = process.memoryUsage().heapUsed;
const text = 'x'.repeat(100_000);
// 20,000 values of 100 KB would come to about 2 GB if main kept them all.
for (let count = 1; count <= 20_000; count++) {
  emit({ count, text } as never);
  if (count % 1_000 === 0) await new Promise(setImmediate);
}
globalThis.gc?.();
/**
 * From bytes to units of 2^20. The heap may also have shrunk, which is printed as 0.
 */
const grown = (process.memoryUsage().heapUsed - before) / 2 ** 20;
console.log(`20000 values of 100 KB for a page that is busy: main holds ${Math.max(0, grown).toFixed(0)} MB more`);
await busy;
await shell.close();
process.exit();

/** Milliseconds for one of many messages to the page. */
async function burst(send: (count: number) => void): Promise<number> {
  // Waits for the reset to be done, or it could wipe out values already counted.
  await evaluate(page, 'heard = 0');
  const start = performance.now();
  for (let count = 1; count <= VALUES; count++) send(count);
  // The page answers this after the messages sent before it, so the time covers their arrival and
  // not just their sending.
  await evaluate(page, '0'); // comes after them
  const time = (performance.now() - start) / VALUES;
  if ((await evaluate(page, 'heard')) !== VALUES) throw new Error('the page has not heard them all');
  return time;
}

function median(times: number[]): number {
  // Sorts the given array in place; of seven times it takes the one at index 3.
  return times.sort((a, b) => a - b)[Math.floor(times.length / 2)]!;
}

/** Milliseconds for one of many calls in a row. */
async function calls(call: string): Promise<number> {
  // The loop runs inside the page, so the trip of `evaluate` itself stays outside the time.
  const script = `(async () => {
    const start = performance.now();
    for (let count = 0; count < ${CALLS}; count++) await ${call};
    return (performance.now() - start) / ${CALLS};
  })()`;
  return (await evaluate(page, script)) as number;
}

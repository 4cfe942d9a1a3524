/*
 * Starts the real connector process and checks what can be seen of it from outside: its messages,
 * its title and environment, and its exit code. The first test goes through `forkConnector`, as
 * main does, while the others start the entry script directly and speak over the process's own
 * channel.
 */
import assert from 'node:assert/strict';
import { execFileSync } from 'node:child_process';
import { randomUUID } from 'node:crypto';
import { test } from 'node:test';
import { CONNECTOR_ENTRY, forkConnector } from '../../src/platform/ingress/remote/internal/fork-connector.ts';
import { startUtility } from '../../src/shell/chromium/program/utility.ts';
import { createChannel } from '../../src/shell/message-ports.ts';
import type { UtilityProcess } from '../../src/shell/types.ts';

/** What the system shows of a process: its title, then its environment. */
function look(process: UtilityProcess): string {
  // `e` adds the environment and `ww` lifts the limit on the width, so that nothing is cut off.
  // The process must still be running.
  return execFileSync('ps', ['eww', '-o', 'args=', '-p', String(process.pid)], { encoding: 'utf8' });
}

/**
 * Has to be called before the process can have ended, as an exit that is already over isn't
 * reported again.
 */
function exitOf(process: UtilityProcess): Promise<number | null> {
  return new Promise((resolve) => process.on('exit', resolve));
}

test('main speaks with the connector over a port of their own, also before the process is up', async (t) => {
  // A mark in main's own environment, to show below that it isn't handed on.
  process.env.ZIVRA_ONLY_FOR_MAIN = 'yes';
  t.after(() => delete process.env.ZIVRA_ONLY_FOR_MAIN);
  const channel = createChannel();
  let started: UtilityProcess | undefined;
  // Wraps both makers to keep hold of the port and the process, which `forkConnector` doesn't give
  // out.
  const child = forkConnector({
    createChannel: () => channel,
    startUtility(...options) {
      started = startUtility(...options);
      return started;
    },
  });
  const ids = { accountId: randomUUID(), desktopId: randomUUID() };
  const config = { generation: 1, environment: 'development', relayUrl: 'ws://127.0.0.1:1', ...ids } as const;
  // Posted before the config on purpose. The fault has to come first and `ready` second, which
  // shows that early messages are kept in their order.
  child.post({ t: 'connect', ticket: 'early' });
  child.post({ t: 'config', ...config, identityKey: Buffer.alloc(32, 1).toString('base64url') });
  const heard: unknown[] = [];
  // `push` gives the new length, so this settles with the second message.
  await new Promise<void>((resolve) => child.onMessage((message) => heard.push(message) === 2 && resolve()));
  assert.deepEqual(heard, [{ t: 'fault', code: 'invalid_config' }, { t: 'ready' }]);

  const seen = look(started!);
  assert.match(seen, /^Zivra Remote Access\s/);
  assert.match(seen, /\sPATH=/);
  // `PATH` is there, but neither `HOME` nor the mark: the process gets a chosen environment, not a
  // copy of main's.
  assert.doesNotMatch(seen, /ZIVRA_ONLY_FOR_MAIN|HOME=/);

  let exits = 0;
  const exited = new Promise<void>((resolve) => child.onExit(() => resolve(void exits++)));
  child.kill();
  channel[1].post({ t: 'ready' }); // too late to be heard
  // A second kill must not lead to a second report of the exit.
  child.kill();
  await exited;
  assert.deepEqual([heard.length, exits], [2, 1]);
});

test('the connector tests itself once, and then waits for its end', async () => {
  const connector = startUtility(CONNECTOR_ENTRY);
  const exited = exitOf(connector);
  const heard: unknown[] = [];
  const answered = new Promise<void>((resolve) => connector.on('message', (it) => resolve(void heard.push(it))));
  connector.post({ type: 'selftest' });
  // The second request must stay without an answer. The list is compared only after the exit, when
  // a late one would have come.
  connector.post({ type: 'selftest' });
  await answered;
  assert.match(look(connector), /^Zivra Remote Access selftest\s/);
  connector.kill();
  await exited;
  assert.deepEqual(heard, [{ type: 'selftest', ok: true }]);
});

/** Runs in the connector, once that is ready to catch its own faults. */
const inject = (fault: string) => {
  // `newListener` fires just before the listener is added. `setImmediate` puts the fault off until
  // it is in place, or Node's own handling would end the process with another code.
  const code = `process.on('newListener', (name) => name === 'unhandledRejection' && setImmediate(() => { ${fault} }))`;
  // The code travels as a data URL. Encoding it matters because `NODE_OPTIONS` is split at spaces.
  return { NODE_OPTIONS: `--import=data:text/javascript,${encodeURIComponent(code)}` };
};

const ends: { name: string; env?: Record<string, string>; start(connector: UtilityProcess): void; code: number }[] = [
  {
    name: 'main closes the port',
    // The connector gets its port first and then loses the other side, which counts as a normal
    // end.
    start(connector) {
      const [own, theirs] = createChannel();
      connector.post({ type: 'init' }, [theirs]);
      own.close();
    },
    code: 0,
  },
  { name: 'it is started without a port', start: (connector) => connector.post({ type: 'init' }), code: 64 },
  { name: 'it is started for something else', start: (connector) => connector.post('init', createChannel()), code: 64 },
  { name: 'nobody catches an error', env: inject('throw new Error()'), start() {}, code: 70 },
  { name: 'nobody catches a rejection', env: inject('Promise.reject(new Error())'), start() {}, code: 70 },
];

for (const { name, env = {}, start, code } of ends) {
  test(`the connector ends with ${code} when ${name}`, async () => {
    const connector = startUtility(CONNECTOR_ENTRY, { env });
    // `start` returns at once, so the listener for the exit below is still added in time.
    start(connector);
    assert.equal(await exitOf(connector), code);
  });
}

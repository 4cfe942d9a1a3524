/*
 * Forks real utility processes and checks their environment, ports, backlog and exit. Most tests
 * use one small script, written to a temporary folder, whose reaction depends on the message it
 * gets. For a lent port it sends back each array of bytes with one added to every byte.
 */
import assert from 'node:assert/strict';
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { after, test } from 'node:test';
import { createChannel } from '../../message-ports.ts';
import type { Message, UtilityProcess } from '../../types.ts';
import { startUtility } from './utility.ts';

const folder = mkdtempSync(join(tmpdir(), 'utility-'));
after(() => rmSync(folder, { recursive: true }));
const script = join(folder, 'echo.mjs');
writeFileSync(
  script,
  `export default function (parent) {
    parent.on('message', ({ message, ports }) => {
      if (message === 'exit') return parent.post('bye'), process.exit(7);
      if (message === 'environment') return parent.post([process.env.GIVEN, process.env.HOME, process.argv.slice(1)]);
      if (message === 'flood') {
        for (let count = 0; count < 1_000; count++) parent.post('x'.repeat(10_000));
        return parent.backlog().then(() => parent.post(['taken', parent.backlog()]));
      }
      const [port] = ports;
      port.on('message', (bytes) => port.post(bytes.map((byte) => byte + 1)));
      port.on('close', () => parent.post('port closed'));
      port.start();
    });
  }`,
);

test('a utility process sees its environment only, serves a port and exits once', async () => {
  const utility = startUtility(script, { env: { GIVEN: 'yes' }, args: ['one'] });
  const exits: (number | null)[] = [];
  utility.on('exit', (code) => exits.push(code));

  utility.post('environment');
  // HOME is undefined because the given environment replaces that of main. The script comes first
  // in its arguments, as if it had been started directly.
  assert.deepEqual(await next(utility), ['yes', undefined, [script, 'one']]);

  const [ours, theirs] = createChannel();
  ours.post(new Uint8Array([1])); // before anyone listens
  utility.post('port', [theirs]);
  ours.post(new Uint8Array([2]));
  const heard: Message[] = [];
  // push returns the new length, so the second message resolves this.
  const both = new Promise<void>((resolve) => ours.on('message', (value) => heard.push(value) === 2 && resolve()));
  ours.start();
  await both;
  // The bytes 1 and 2 come back as 2 and 3, in order, though the first was posted before the port
  // was lent.
  assert.deepEqual(heard, [new Uint8Array([2]), new Uint8Array([3])]);
  ours.close();
  assert.equal(await next(utility), 'port closed');

  const [mine, lent] = createChannel();
  utility.post('port', [lent]);
  const closed = new Promise((resolve) => mine.on('close', resolve));
  // Listening starts before 'exit' is posted, so the farewell cannot be missed.
  const last = next(utility);
  utility.post('exit');
  assert.equal(await last, 'bye');
  await closed;
  utility.kill();
  utility.post('too late');
  // One more turn of the event loop gives a second exit event the chance to show up before the
  // count is checked.
  await new Promise(setImmediate);
  assert.deepEqual(exits, [7]);
});

test('a script learns when main has taken what it posted', async () => {
  const utility = startUtility(script);
  utility.post('flood');
  // The thousand strings of the flood are skipped; only the closing answer is an array. Its null
  // says that no backlog was left.
  const answer = await new Promise((resolve) => utility.on('message', (it) => Array.isArray(it) && resolve(it)));
  assert.deepEqual(answer, ['taken', null]);
  utility.kill();
});

test('a script that cannot be loaded ends the process', async () => {
  const utility = startUtility(join(folder, 'missing.mjs'));
  assert.equal(await new Promise((resolve) => utility.on('exit', resolve)), 1);
});

/**
 * Takes one message and stops listening, so call it before the answer can arrive, at the latest in
 * the same turn as the post.
 */
function next(utility: UtilityProcess): Promise<Message> {
  return new Promise((resolve) => {
    const stop = utility.on('message', (message) => {
      stop();
      resolve(message);
    });
  });
}

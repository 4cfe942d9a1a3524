/*
 * Plays the hidden page for a `StreamHost`: it says that it is ready, answers calls, and later
 * stops answering scripts. The host must then report one crash, destroy the page and open another
 * for the next offer.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { setImmediate } from 'node:timers/promises';
import type { FromHost, ToHost } from '../../../../shared/live-view-host.ts';
import { createMemoryShell } from '../../../../shell/memory/index.ts';
import { StreamHost } from './stream-host.ts';

const SECOND = 1_000;

test('a page that hangs is given up within some seconds, and another one takes its place', async (t) => {
  // `setImmediate` stays real, so promises can settle between two ticks.
  t.mock.timers.enable({ apis: ['setTimeout'] });
  const shell = createMemoryShell();
  const host = new StreamHost({ shell, url: 'app://local/host', surface: () => Promise.reject(new Error('no tab')) });
  let crashes = 0;
  host.crashed.listen(() => crashes++);
  // The answer is awaited last, because it needs the replies that are set up here.
  const connect = async () => {
    const answer = host.answer('phone', null, 'offer', []);
    await setImmediate();
    const page = shell.pages.at(-1)!;
    const { port } = page.ports[0]!;
    const say = (message: FromHost) => port.post({ ...message });
    port.on('message', (message) => {
      const { id } = message as Extract<ToHost, { id: number }>;
      say({ kind: 'reply', id, ok: true, answerSdp: 'answer' });
    });
    port.start();
    say({ kind: 'ready' });
    assert.equal(await answer, 'answer');
    return page;
  };
  // Goes by single seconds, since the next timer is set only after promises have settled.
  const pass = async (seconds: number) => {
    for (let second = 0; second < seconds; second++) {
      t.mock.timers.tick(SECOND);
      await setImmediate();
    }
  };

  const page = await connect();
  await pass(60);
  assert.equal(crashes, 0);
  shell.answers.script = () => new Promise(() => {});
  // At most 2 seconds to the next look and 10 for its answer make 12, so 13 are enough.
  await pass(13);
  assert.deepEqual([crashes, page.isDestroyed], [1, true]);
  assert.notEqual(await connect(), page);
});

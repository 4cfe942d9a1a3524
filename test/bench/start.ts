/*
 * Measures two waits over three rounds, each beside a floor taken in the same round. A round
 * starts and closes the bare engine, then starts the program and sends it two messages, the second
 * of which is the floor for the first. All rounds share one data folder, so later starts find what
 * earlier ones left. Nothing is yielded until the last round is over and the folder is gone.
 */
import { randomUUID } from 'node:crypto';
import { mkdtemp, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { startTestEngine } from '../../src/shell/chromium/testing/engine.ts';
import { startApp } from '../driver/index.ts';
import { timeOf, type Wait } from '../measure.ts';

const ROUNDS = 3;

export default async function* (): AsyncGenerator<Wait> {
  const userData = await mkdtemp(join(tmpdir(), 'zivra-bench-'));
  const start: Wait = {
    name: 'the program has started and takes a message',
    times: [],
    floorName: 'the engine starts alone',
    floorTimes: [],
  };
  const first: Wait = {
    name: 'the first message after the start is answered',
    times: [],
    floorName: 'a later message',
    floorTimes: [],
  };
  for (let round = 0; round < ROUNDS; round++) {
    start.floorTimes.push(
      await timeOf(async (time) => {
        const engine = await startTestEngine();
        time();
        await engine.close();
      }),
    );
    const began = performance.now();
    // Disposed at the end of each round, so the next bare engine does not start beside a running
    // program.
    await using app = await startApp({ mode: 'demo', userData });
    const ui = await app.view('http://localhost:');
    await ui.waitFor(`document.activeElement.ariaLabel === 'Message'`);
    start.times.push(performance.now() - began);
    for (const times of [first.times, first.floorTimes]) {
      const text = randomUUID(); // the offline model repeats it
      await ui.click('textarea');
      times.push(
        await timeOf(async () => {
          await ui.send('Input.insertText', { text });
          await ui.press('Enter');
          await ui.waitFor(`[...document.querySelectorAll('.answer')].at(-1)?.innerText.includes('${text}')`);
        }),
      );
    }
  }
  await rm(userData, { recursive: true, force: true, maxRetries: 5 });
  yield start;
  yield first;
}

/*
 * Runs the script of one installed app through the `scriptRuns` entries and on its page, and
 * checks results, progress, cancelling and what is left after the program is killed. A test starts
 * a run, polls it in the page until a condition holds, and compares what it finds. The app may run
 * one script at a time, so a run has to be over before the next test can start its own. The last
 * test starts the program again on the same user data, which replaces `app` and `ui`.
 */
import assert from 'node:assert/strict';
import { randomUUID } from 'node:crypto';
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { after, before, test } from 'node:test';
import type { ScriptRunView } from '../src/shared/sdk/index.ts';
import { accessibilityProblems } from './driver/accessibility.ts';
import { type App, startApp } from './driver/index.ts';
import type { DrivenPage } from './driver/page.ts';
import { installApp } from './install-app.ts';

const APP = 'counter';

const VIEW = 'export const mount = () => () => {};';
/**
 * The input picks the behaviour: “loop” never yields, so it cannot hear the signal, while “wait”
 * goes on once it is aborted. Progress is reported before either, so that a test can tell that the
 * script is really running. Any other text gets the UTC offset added, so “a” becomes “a0”.
 */
const SCRIPT = `export default async ({ text }, { cap, reportProgress, signal }) => {
  reportProgress({ current: 1, total: 2, label: text });
  if (text === 'loop') while (true);
  if (text === 'wait') await new Promise((resolve) => signal.addEventListener('abort', resolve));
  const { utcOffsetMinutes } = await cap.call('clock.now', { timeZone: 'UTC' });
  return { text: text + utcOffsetMinutes };
}`;

const userData = mkdtempSync(join(tmpdir(), 'zivra-'));
let app: App;
let ui: DrivenPage;
let revision: string;

before(async () => {
  await start();
  ({ revision } = await installApp(ui, APP, VIEW, SCRIPT));
});
after(async () => {
  // Unset if the first start failed. The program is stopped before its folder is removed.
  await app?.stop();
  rmSync(userData, { recursive: true, maxRetries: 5 });
});

/**
 * Also used after the kill. It sets both variables anew, since the old page belongs to a program
 * that is gone.
 */
async function start(): Promise<void> {
  app = await startApp({ mode: 'demo', userData });
  ui = await app.view('http://localhost:');
  await ui.waitFor(`document.querySelector('.conversation')`);
}

function call<Result>(name: string, args: object): Promise<Result> {
  // A refusal comes back as its code instead of an error, so a test can compare it with
  // 'rate_limited'. The result type does not show this.
  const answer = `platform.call('scriptRuns.${name}', ${JSON.stringify({ appId: APP, ...args })})`;
  return ui.evaluate<Result>(`${answer}.then((reply) => reply.ok ? reply.result : reply.code)`);
}

/**
 * A new key for each call makes a new run. Passing the same key again stands for a repeated
 * request.
 */
function run(text: string, requestKey: string = randomUUID()): Promise<{ runId: string }> {
  return call('run', { script: 'main', definitionRevision: revision, input: { text }, requestKey });
}

/** The run once this holds for it. */
function until(runId: string, condition: string): Promise<ScriptRunView> {
  const args = JSON.stringify({ appId: APP, runId });
  // The condition is source text about `run`, evaluated in the page. While it is false the wait
  // goes on; then the run itself is returned.
  return ui.waitFor(`platform.call('scriptRuns.get', ${args}).then(({ result: run }) => (${condition}) && run)`);
}

test('a script reports how far it is, calls an entry and gives its result', async () => {
  const { runId } = await run('a');
  // Stops at an error too, so that a failed script shows in the comparison below instead of as a
  // timeout.
  const { state, error, result, progress } = await until(runId, `run.error || run.state === 'completed'`);
  assert.deepEqual([state, error, result], ['completed', null, { text: 'a0' }]);
  assert.deepEqual(progress, { current: 1, total: 2, label: 'a' });
});

test('a script that loops without end can be cancelled, and the next one runs', async () => {
  const { runId } = await run('loop');
  // Makes sure that the loop has begun, so that a running script is cancelled and not one still
  // waiting to start.
  await until(runId, 'run.progress');
  assert.equal(await run('b'), 'rate_limited');
  // Answers only that the request was taken; the final state follows later and is polled for.
  assert.deepEqual(await call('cancel', { runId }), { state: 'cancel_requested' });
  await until(runId, `run.state === 'cancelled'`);
  await until((await run('b')).runId, `run.state === 'completed'`);
});

test('the user runs, cancels and schedules a function on its page', async () => {
  await ui.click('nav a', 'Apps');
  await ui.click('.sub-nav a[href="/apps/scripts"]');
  await ui.click('.function');
  await ui.click('input[aria-label="text"]');
  // This input keeps the script running until it is cancelled, which leaves time to see “Running”
  // and the refused second start.
  await ui.type('wait');
  await ui.press('Enter');
  await ui.waitFor(`document.querySelector('.run-result')`);
  await ui.press('Enter'); // refused: the app runs one at a time
  await ui.waitFor(`document.querySelector('.function-page > [role="alert"]')`);
  await ui.waitFor(`document.querySelector('.run-row').innerText.includes('Running')`);
  await ui.click('button', 'Cancel script');
  await ui.waitFor(`document.querySelector('.run-result').innerText.includes('Result · Cancelled')`);
  await ui.waitFor(`document.querySelector('.function').innerText.includes('Cancelled')`);
  await ui.waitFor(`document.querySelector('.run-row').innerText.includes('Cancelled')`);
  // The focus must land on the page of the function and not get lost with the button that had it.
  await ui.waitFor(`document.activeElement.matches('.function-page')`); // the button is gone

  await ui.click('button', 'Save as schedule');
  await ui.waitFor(`document.activeElement.matches('.function-schedule input')`);
  await ui.click('button', 'Save as schedule', 2); // the second half of a double click closes nothing
  await ui.click('.function-schedule input');
  await ui.press('Enter');
  await ui.waitFor(`document.body.innerText.includes('Saved paused schedule: main schedule.')`);
  await ui.click('button', 'Turn on');
  // Leaves the schedule paused, so that it starts nothing during the next test.
  await ui.click('button', 'Pause');
  assert.deepEqual(await accessibilityProblems(ui), []);
});

test('a run that the program did not survive is interrupted, and its request starts no other', async () => {
  const requestKey = randomUUID();
  const { runId } = await run('wait', requestKey);
  // Killed only after progress has been recorded, because its label is looked for after the
  // restart.
  await until(runId, 'run.progress');
  await app.stop('SIGKILL');
  await start();
  // Holds for any run, so the first answer after the restart must already say “interrupted”.
  const { state, progress } = await until(runId, 'run');
  assert.deepEqual([state, progress?.label], ['interrupted', 'wait']);
  // The same key gets the id of the interrupted run back, so a request repeated after a crash does
  // not do its work twice.
  assert.deepEqual(await run('wait', requestKey), { runId });
  // An interrupted run must not keep the app's only place taken.
  await until((await run('c')).runId, `run.state === 'completed'`);
});

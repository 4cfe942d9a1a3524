/*
 * Kills a process at chosen writes to its database and checks that a new start keeps all that was
 * seen of its run. A child process does the run and prints what it witnesses, until SIGKILL ends
 * it; this process then opens the same folder, repeats the request and tries to go on with the
 * session. The cases follow a run from its receipt to its recorded end, each in a folder of its
 * own.
 */
import assert from 'node:assert/strict';
import { spawn } from 'node:child_process';
import { randomUUID } from 'node:crypto';
import { once } from 'node:events';
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { text } from 'node:stream/consumers';
import { after, test } from 'node:test';
import { hasEnded, openExecution, until } from '../src/app/agents/testing-execution.ts';
import { TEST_APP } from '../src/app/agents/testing-harness.ts';
import { answer, scriptedModel } from '../src/capabilities/harness/testing.ts';
import { countEntries, REQUEST, type Witness, WORK_TOOL } from './killed-run.ts';

const root = mkdtempSync(join(tmpdir(), 'killed-run-'));
after(() => rmSync(root, { recursive: true }));

/**
 * `write` is the SQL to stop at and which occurrence of it, the first by default: `['INSERT INTO
 * entries', 3]` means the third entry.
 */
const kills: { name: string; write: [sql: string, nth?: number]; hasAgent?: boolean }[] = [
  { name: 'before it is recorded', write: ['INSERT INTO app_harness_receipts'] },
  { name: 'before its agent session exists', write: ['INSERT INTO agent_sessions'], hasAgent: false },
  { name: 'before the toolkit has its session', write: ['INSERT INTO sessions'] },
  { name: 'at the end of its first answer', write: ['INSERT INTO entries', 2] },
  { name: 'at the end of its tool', write: ['INSERT INTO entries', 3] },
  { name: 'at the end of its last answer', write: ['INSERT INTO entries', 4] },
  { name: 'before its end is recorded', write: ['UPDATE agent_session_runs SET state = ?, finished_at'] },
];

test('a killed process loses nothing that was seen of its run', { concurrency: 4 }, async (t) => {
  // All are started together, and `concurrency` lets four of them run at a time.
  await Promise.all(kills.map((kill) => t.test(`killed ${kill.name}`, () => survives(kill))));
});

async function survives({ write, hasAgent = true }: (typeof kills)[number]): Promise<void> {
  const folder = mkdtempSync(join(root, 'f-'));
  const witness = await killBefore(write, folder);
  const model = scriptedModel();
  // Counts the messages of each model call without the system's, so the first number tells what
  // the continued session still knew.
  const remembered: number[] = [];
  model.answers(({ messages }) => {
    remembered.push(messages.filter(({ role }) => role !== 'system').length);
    return answer('After');
  });
  await using opened = await openExecution(folder, model, { tools: [WORK_TOOL] });
  const { service, databases } = opened;
  const openRuns = "SELECT count(*) FROM agent_session_runs WHERE state IN ('queued', 'running')";
  // Opening alone must settle what the killed process left queued or running.
  assert.equal(databases.chat.get().prepare(openRuns).pluck().get(), 0);

  // The very same request again: with a receipt it leads to the old run, without one it starts a
  // new run.
  const { runId, sessionId } = await service.start(TEST_APP.id, REQUEST);
  if (!witness) {
    assert.equal((await until(opened, runId, hasEnded)).output, 'After', 'nobody had a receipt');
    return;
  }
  assert.equal(runId, witness.run.runId, 'the receipt is kept');
  const run = service.history(TEST_APP.id, runId);
  assert.equal(run.state, 'interrupted');
  assert(run.revision > witness.run.revision);
  // The process may have stored more between its last report and its death, so the output may be
  // longer than what was seen, but not different. The same goes for the entries.
  assert(run.output.startsWith(witness.run.output));
  assert(countEntries(databases.chat) >= witness.entries);

  const { model: ref } = REQUEST;
  // Not awaited here, because without an agent session this promise has to be rejected.
  const next = service.continue(TEST_APP.id, { sessionId, model: ref, message: 'Go on', requestKey: randomUUID() });
  if (!hasAgent) {
    await assert.rejects(next, { code: 'unavailable', userMessage: 'This session has no retained runtime.' });
    return;
  }
  assert.equal((await until(opened, (await next).runId, hasEnded)).output, 'After');
  // Strictly more: the entries that were seen, and the new message on top.
  assert(remembered[0]! > witness.entries);
}

/** What was seen of the run before the process was killed. */
async function killBefore([sql, nth = 1]: [string, number?], folder: string): Promise<Witness | undefined> {
  const script = join(import.meta.dirname, 'killed-run.ts');
  const env = { ...process.env, LOG_LEVEL: 'error' };
  const args = [script, folder, sql, String(nth)];
  const child = spawn(process.execPath, args, { env, stdio: ['ignore', 'pipe', 'inherit'] });
  // Output and exit are awaited together, so the exit is not missed while the output is being
  // read.
  const [seen, exit] = await Promise.all([text(child.stdout), once(child, 'exit')]);
  // A child that reached its end without meeting the write would exit with a code and fail here.
  assert.deepEqual(exit, [null, 'SIGKILL']);
  // Each line is a full report and the last is the newest. Empty output gives an empty string, and
  // so no witness.
  const last = seen.trimEnd().split('\n').at(-1);
  return last ? JSON.parse(last) : undefined;
}

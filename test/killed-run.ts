import { writeSync } from 'node:fs';
import Database from 'better-sqlite3-multiple-ciphers';
import { openExecution } from '../src/app/agents/testing-execution.ts';
import { TEST_APP } from '../src/app/agents/testing-harness.ts';
import { answer, scriptedModel, toolCall } from '../src/capabilities/harness/testing.ts';
import type { DbConnection } from '../src/platform/db/index.ts';
import { EmptyArgs } from '../src/platform/registry/index.ts';
import type { RunSnapshot } from '../src/shared/sdk/index.ts';

/** What others knew of the run when its process was killed. */
export interface Witness {
  run: RunSnapshot;
  /** How many entries the toolkit had stored. */
  entries: number;
}

export const REQUEST = {
  profile: 'main',
  model: 'ai:scripted:1/faux-1',
  message: 'Go',
  requestKey: '0f8fad5b-d9cb-469f-a165-70867728950e',
};

export const WORK_TOOL = {
  name: 'work',
  label: 'Work',
  description: 'Works.',
  parameters: EmptyArgs,
  execute: async () => ({ content: [{ type: 'text' as const, text: 'worked' }] }),
};

/** What the toolkit has stored. Its tables come with its first session. */
export function countEntries(chat: DbConnection): number {
  const tables = chat.get().prepare("SELECT count(*) FROM sqlite_master WHERE name = 'entries'").pluck();
  return tables.get() ? (chat.get().prepare<[], number>('SELECT count(*) FROM entries').pluck().get() ?? 0) : 0;
}

// As a process of its own it makes a run with one tool call, prints what it shows of it, and kills itself before the
// given write to a database: the nth of those statements that begin with the given words.
if (import.meta.main) {
  const [folder = '', sql = '', nth] = process.argv.slice(2);
  const model = scriptedModel();
  model.answers(answer('I work', toolCall('work', {})), answer('All is done'));
  const { service, databases } = await openExecution(folder, model, { tools: [WORK_TOOL] });
  service.onChange(() => {
    const [run] = service.recent({ limit: 1 });
    const witness: Witness = { run: service.history(run!.appId, run!.runId), entries: countEntries(databases.chat) };
    writeSync(1, `${JSON.stringify(witness)}\n`);
    if (witness.run.state === 'completed') process.exit(); // there was no such write
  });

  const statement = Object.getPrototypeOf(new Database(':memory:').prepare('SELECT 1'));
  const { run } = statement;
  let writes = 0;
  statement.run = function (...values: unknown[]) {
    if (this.source.trimStart().startsWith(sql)) writes += 1;
    if (writes === Number(nth)) process.kill(process.pid, 'SIGKILL');
    return run.apply(this, values);
  };
  await service.start(TEST_APP.id, REQUEST);
}

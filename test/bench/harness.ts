/** What the harness adds to a run of the bare agent toolkit that stores the answer as it grows. */
import { randomUUID } from 'node:crypto';
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';

process.env.LOG_LEVEL ??= 'error'; // read when the files below are loaded
/**
 * These imports are dynamic because static ones would be evaluated before the assignment above and
 * would miss the log level.
 */
const { AgentHarness, BACKGROUND_CONTEXT } = await import('@earendil-works/pi-agent-core');
const { hasEnded, openExecution, until } = await import('../../src/app/agents/testing-execution.ts');
const { TEST_APP } = await import('../../src/app/agents/testing-harness.ts');
const { openPiChatDatabase, ZivraSqliteFactory } = await import(
  '../../src/capabilities/harness/internal/toolkit/toolkit-database.ts'
);
const { PiSqliteSessionStore } = await import('../../src/capabilities/harness/internal/toolkit/toolkit-sessions.ts');
const { answer, scriptedModel, toolCall } = await import('../../src/capabilities/harness/testing.ts');
const { testRedactor } = await import('../../src/capabilities/profile/testing.ts');
const { createDbConnection } = await import('../../src/platform/db/index.ts');
const { EmptyArgs } = await import('../../src/platform/registry/index.ts');
const { formatModelRef } = await import('../../src/shared/models/model-ref.ts');

const EVENTS = 2_000;
const CALLS = 10;

const tool = {
  name: 'work',
  label: 'Work',
  description: 'Works.',
  parameters: EmptyArgs,
  execute: async () => ({ content: [{ type: 'text' as const, text: 'It is done.' }], details: {} }),
};
/**
 * Equal bounds keep the size of the streamed pieces the same, so that rounds do not differ by
 * chance.
 */
const model = scriptedModel({ tokenSize: { min: 2, max: 2 } });
const userData = mkdtempSync(join(tmpdir(), 'zivra-bench-'));
const opened = await openExecution(userData, model, { tools: [tool], redactor: testRedactor() });

const databasePath = join(userData, 'bare.db');
/**
 * The connection below and the session store both open the file at databasePath, so both have to
 * get the same key.
 */
const resolveKeyHex = () => 'ab'.repeat(32);
const bareDb = createDbConnection({
  path: () => databasePath,
  resolveKeyHex,
  // The table has exactly one row from the start, so the UPDATE below needs no WHERE and no
  // insert.
  migrate: (db) => db.exec('CREATE TABLE runs (output TEXT); INSERT INTO runs VALUES (NULL)'),
});
const store = bareDb.get().prepare('UPDATE runs SET output = ?');
const sessions = new PiSqliteSessionStore({
  databasePath,
  sqlite: new ZivraSqliteFactory((path, options) => openPiChatDatabase(path, options, resolveKeyHex)),
});

const times = { harness: [] as number[], bare: [] as number[] };
// The two sides take turns, so a slow spell of the computer touches both. Seven is odd, so the
// median is a time that was really measured.
for (let round = 0; round < 7; round++) {
  times.bare.push(await time(runBare));
  times.harness.push(await time(runHarness));
}
const [harness, bare] = [median(times.harness), median(times.bare)];
console.log(
  `an answer of ${EVENTS} events after ${CALLS} tool calls: ${harness.toFixed(0)} ms, ${(harness / bare).toFixed(2)} times the bare toolkit's ${bare.toFixed(0)} ms (limit 1.5)`,
);
// What was opened on userData is closed first; the directory goes last.
await sessions.close();
bareDb.close();
await opened[Symbol.asyncDispose]();
rmSync(userData, { recursive: true });

/**
 * Starts a run through the service and waits until `hasEnded` accepts it. Any end but 'completed'
 * throws, so a failed run never enters the times.
 */
async function runHarness(): Promise<void> {
  const request = { profile: 'main', model: formatModelRef(model), message: 'Go', requestKey: randomUUID() };
  const { runId } = await opened.service.start(TEST_APP.id, request);
  const { state } = await until(opened, runId, hasEnded);
  if (state !== 'completed') throw new Error(state);
}

/**
 * Creates a new session and harness for each run, sends one prompt and closes the harness again.
 * All of this lies inside the timed span.
 */
async function runBare(): Promise<void> {
  const { harness } = await AgentHarness.create(
    {
      session: await sessions.create(randomUUID()),
      models: model.models,
      model: model.model,
      systemPrompt: 'Help Ada.',
      tools: [tool],
      activeToolNames: [tool.name],
    },
    BACKGROUND_CONTEXT,
  );
  harness.events.on('message_update', ({ message }) => {
    if (message.role !== 'assistant') return;
    // The text is joined anew from the whole message at every update and replaces what the row
    // held. Parts that are not text, such as tool calls, add nothing.
    store.run(message.content.map((part) => (part.type === 'text' ? part.text : '')).join(''));
  });
  const lane = await harness.lane('main', BACKGROUND_CONTEXT);
  const result = await lane.prompt('Go', undefined, BACKGROUND_CONTEXT);
  if (!result.ok || result.value.status !== 'completed') throw new Error('the bare run did not complete');
  await harness.close(BACKGROUND_CONTEXT);
}

/** Milliseconds of one run. */
async function time(run: () => Promise<void>): Promise<number> {
  // Queues the script before the clock starts: ten replies that call the tool, then the long text,
  // eleven in all. Both sides draw on the same model, so a run has to use up its own replies.
  for (let call = 0; call < CALLS; call++) model.answers(answer(toolCall(tool.name, {})));
  model.answers(answer('A word. '.repeat(EVENTS)));
  const start = performance.now();
  await run();
  return performance.now() - start;
}

function median(times: number[]): number {
  // Sorts the given array in place. Of seven times it takes index 3, the middle one.
  return times.sort((a, b) => a - b)[Math.floor(times.length / 2)]!;
}

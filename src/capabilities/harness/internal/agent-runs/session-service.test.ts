/*
 * Runs whole agent sessions against a scripted model and a fresh temporary folder, and compares
 * what a run returns with the row stored for it. Most tests go through a harness opened anew for
 * each of them; the last one builds a SessionService by hand, with runtimes that never come up.
 * Since the outcome depends on how far a run has got, the tests steer runs with promises: some
 * tell the test that a point is reached, others let the run go on.
 */
import assert from 'node:assert/strict';
import { once } from 'node:events';
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, test } from 'node:test';
import { openHarness, TEST_APP, type TestHarness } from '../../../../app/agents/testing-harness.ts';
import { EmptyArgs } from '../../../../platform/registry/index.ts';
import type { ModelTool, RunResource } from '../../../../platform/tool-base/index.ts';
import { formatModelRef } from '../../../../shared/models/model-ref.ts';
import { answer, providerFailure, type ScriptedModel, scriptedModel, thinking, toolCall } from '../../testing.ts';
import { eventText } from '../app-runs/event-text.ts';
import { IDENTITY_REDACTOR } from '../privacy/content-redactor.ts';
import { PolicyTextPrivacy } from '../privacy/policy-text-privacy.ts';
import { SqliteProductSessionRepo } from './product-sessions.ts';
import { RunScheduler, RunSchedulerShutdownError } from './run-scheduler.ts';
import { type RunResult, SessionService } from './session-service.ts';
import type { WorkloadRunRequest } from './workload-session-feature.ts';

let folder: string;
let model: ScriptedModel;
let opened: TestHarness;

beforeEach(async () => {
  folder = mkdtempSync(join(tmpdir(), 'session-service-'));
  // The cancel test stops a long answer midway, which needs a model that takes time to write.
  model = scriptedModel({ tokensPerSecond: 100 });
  // Changes one name and throws on one word, so that both redaction and its failure show in the
  // results.
  const redact = (text: string) => {
    if (text.includes('unreadable')) throw new Error('unreadable');
    return text.replaceAll('Ada', '__PII_NAME__');
  };
  opened = await openHarness(folder, model, { redactor: { redact, restore: (text) => text } });
});
afterEach(async () => {
  // The harness is closed before the folder on which it was opened is removed.
  await opened[Symbol.asyncDispose]();
  rmSync(folder, { recursive: true });
});

const tool = (execute: ModelTool['execute']): ModelTool => ({
  name: 'work',
  label: 'Work',
  description: 'Works.',
  parameters: EmptyArgs,
  execute,
});

/**
 * rest is spread last, so a test can replace any field, the profile included.
 */
function request(rest: Partial<WorkloadRunRequest> = {}, tools: ModelTool[] = []): WorkloadRunRequest {
  const profile = {
    id: `${TEST_APP.id}:main`,
    appId: TEST_APP.id,
    systemPrompt: 'You work.',
    tools,
    activeToolNames: tools.map(({ name }) => name),
    piiPolicy: 'redact' as const,
  };
  return { profile, message: 'Go', model: formatModelRef(model), ...rest };
}

/**
 * Runs come in the order of their insertion, each beside the state of its session.
 */
const rows = () =>
  opened.databases.chat
    .get()
    .prepare(
      'SELECT run.state, run.error, session.state AS session FROM agent_session_runs run ' +
        'JOIN agent_sessions session ON session.id = session_id ORDER BY run.rowid',
    )
    .all();

/**
 * Exclusive, as nothing says otherwise, so two runs that ask for it cannot be active together.
 */
const page: RunResource = { key: 'page' };

// The three runs are cancelled at different points: the first while the model writes, the second
// in the queue behind the page, and the third when it has left the queue but has no runtime yet.
test('a run is cancelled wherever it stands', async () => {
  const { harness } = opened;
  const text = 'word '.repeat(1_000);
  model.answers(answer(text));
  const streams = Promise.withResolvers<void>();
  const first = await harness.start(
    request({ resources: [page], onEvent: (event) => void (eventText(event) && streams.resolve()) }),
  );
  const disposed: string[] = [];
  const dispose = async () => void disposed.push('page');
  const second = await harness.start(request({ resources: [{ ...page, dispose }] }));
  assert.equal(await harness.cancel(second.agentSessionId), 'queued-cancelled');
  assert.deepEqual(await second.done, { state: 'cancelled' });
  // Resources are disposed from the request and not from the lease, which this run never got.
  assert.deepEqual(disposed, ['page']);

  const third = await harness.start(request());
  assert.equal(await harness.cancel(third.agentSessionId), 'cancel-requested');
  assert.deepEqual(await third.done, { state: 'cancelled' });

  // A cancel before any text has come would leave no partial reply to check.
  await streams.promise;
  assert.ok(await harness.cancel(first.agentSessionId));
  const { state, outputText } = await first.done;
  assert.equal(state, 'cancelled');
  assert.ok(outputText && text.startsWith(outputText), 'what was already written stays');
  // When done resolves, the run has already left the map of active runs, so there is nothing to
  // cancel.
  assert.equal(await harness.cancel(first.agentSessionId), false);
  // The row of the queued run keeps the scheduler's message, although its result above carries no
  // error.
  assert.deepEqual(rows(), [
    { state: 'cancelled', error: null, session: 'cancelled' },
    { state: 'cancelled', error: `Run '${second.agentRunId}' was cancelled while queued`, session: 'cancelled' },
    { state: 'cancelled', error: null, session: 'cancelled' },
  ]);

  model.answers(answer('Done'));
  const resumed = await harness.resume({ ...request(), agentSessionId: third.agentSessionId });
  assert.equal((await resumed.done).outputText, 'Done', 'also in a session whose first run never reached the toolkit');
});

test('a tool may take a resource in the middle of a turn, until the run is cancelled', async () => {
  const claims: string[] = [];
  const working = Promise.withResolvers<void>();
  const work = tool(async (_id, _args, _onUpdate, { claimResource }, _invocation, { abortSignal }) => {
    claimResource!(page);
    // Read inside the tool, since the claim counts only as long as the run has its lease.
    claims.push(String(opened.harness.holdsExclusiveResource()));
    working.resolve();
    await once(abortSignal!, 'abort');
    try {
      // The cancel flag is set before the abort goes out, so this claim is refused by the session
      // service before it reaches the scheduler.
      claimResource!({ key: 'other' });
    } catch (error) {
      claims.push((error as Error).message);
    }
    return { content: [] };
  });
  model.answers(answer(toolCall('work', {})));
  const run = await opened.harness.start(request({}, [work]));
  // Without this wait the cancel could come before the tool has claimed the page.
  await working.promise;
  await opened.harness.cancel(run.agentSessionId);
  assert.equal((await run.done).state, 'cancelled');
  assert.deepEqual(claims, ['true', 'Chat turn was cancelled']);
  // The page was not part of the request; it came free together with the run's lease.
  assert.equal(opened.harness.holdsExclusiveResource(), false);
});

/**
 * Apart from runResult the result has to match exactly, so a case that names no outputText or
 * error also asserts that there is none. In the second case this shows that 'Let me see', written
 * before the tool call, is not taken for the reply.
 */
const endings: {
  name: string;
  answers: Parameters<ScriptedModel['answers']>;
  resources?: RunResource[];
  ends: Partial<RunResult>;
}[] = [
  {
    name: 'a reply is redacted',
    answers: [answer('Hello Ada')],
    ends: { state: 'completed', outputText: 'Hello __PII_NAME__' },
  },
  {
    name: 'only the newest message of the model is the reply',
    answers: [answer('Let me see', toolCall('work', {})), answer(thinking('Hm'))],
    ends: { state: 'completed' },
  },
  {
    name: 'the error of a provider is redacted',
    answers: [providerFailure('Ada has no credit')],
    ends: { state: 'failed', error: '__PII_NAME__ has no credit' },
  },
  {
    name: 'an error that cannot be redacted is not told',
    answers: [providerFailure('unreadable')],
    ends: { state: 'failed', error: 'Workload failed (error details unavailable)' },
  },
  {
    name: 'two resources cannot bring the same capability',
    answers: [],
    resources: [
      { key: 'a', context: { fill: 1 } },
      { key: 'b', context: { fill: 2 } },
    ],
    ends: { state: 'failed', error: "A run may carry the 'fill' capability only once" },
  },
];

for (const { name, answers, resources, ends } of endings) {
  test(name, async () => {
    model.answers(...answers);
    const work = tool(async () => ({ content: [] }));
    const run = await opened.harness.start(request({ resources }, [work]));
    const { runResult: _, ...result } = await run.done;
    assert.deepEqual(result, ends);
    // A missing error is stored as null, and the session ends in the same state as its run.
    assert.deepEqual(rows(), [{ state: ends.state, error: ends.error ?? null, session: ends.state }]);
  });
}

test('a session takes one run at a time, of its own profile, and none after the end of the program', async () => {
  const { harness } = opened;
  const gate = Promise.withResolvers<void>();
  // The model holds back its answer until the gate opens, so the run is surely open when the first
  // resume is tried.
  model.answers(async () => {
    await gate.promise;
    return answer('Done');
  });
  const whileEnding: unknown[] = [];
  // Looks at the run while it is being cleaned up: its row already has the final state, but the
  // session must still refuse a resume. The function resume is declared below, which works because
  // dispose is not called before the gate opens.
  const dispose = async () => void whileEnding.push(rows()[0], await resume().catch((error) => error.message));
  const { agentSessionId, done } = await harness.start(request({ resources: [{ ...page, dispose }] }));
  const resume = (rest?: Partial<WorkloadRunRequest>) => harness.resume({ ...request(rest), agentSessionId });
  const refusal = `Session '${agentSessionId}' already has open work`;
  await assert.rejects(resume(), { message: refusal });
  gate.resolve();
  await done;
  assert.deepEqual(whileEnding, [{ state: 'completed', error: null, session: 'completed' }, refusal]);
  const { profile } = request();
  // The first run is over by now, so only the profile stands in the way.
  await assert.rejects(resume({ profile: { ...profile, id: 'notes:other' } }), {
    message: `Session '${agentSessionId}' belongs to profile 'notes:main', not 'notes:other'`,
  });
  await harness.close();
  await assert.rejects(resume(), { message: 'Session service is shutting down' });
  // The refused resumes left no rows, as the checks come before a row is created.
  assert.equal(rows().length, 1);
});

test('four runs go on at once, and a fifth begins when one of them ends', async () => {
  const { harness } = opened;
  // asked resolves when the model is called for a run, and given lets that call answer.
  const answers = Array.from({ length: 5 }, () => ({
    asked: Promise.withResolvers<void>(),
    given: Promise.withResolvers<void>(),
  }));
  for (const { asked, given } of answers) {
    model.answers(async () => {
      asked.resolve();
      await given.promise;
      return answer('Done');
    });
  }
  const runs = await Promise.all(answers.map(() => harness.start(request())));
  // Waiting for all five would hang, since the fifth gets no slot before another run ends. A row
  // is marked as running before the model is asked, so the four states are settled after this.
  await Promise.all(answers.slice(0, 4).map(({ asked }) => asked.promise));
  const states = () => opened.databases.chat.get().prepare('SELECT state FROM agent_session_runs ORDER BY rowid');
  assert.deepEqual(states().pluck().all(), ['running', 'running', 'running', 'running', 'queued']);
  answers[0]!.given.resolve();
  // Opening the other gates before this would no longer show that one ended run is enough for the
  // fifth to begin.
  await answers[4]!.asked.promise;
  for (const { given } of answers) given.resolve();
  for (const { done } of runs) assert.equal((await done).outputText, 'Done');
});

test('runs take turns on a page, and a tool gets none for which a run waits', async () => {
  const { harness } = opened;
  const working = Promise.withResolvers<void>();
  const queued = Promise.withResolvers<void>();
  const work = tool(async (_id, _args, _onUpdate, { claimResource }) => {
    working.resolve();
    await queued.promise;
    // Nobody holds the tab, but the second run waits for it, so the claim throws and the model
    // gets the error as the tool's result.
    claimResource!({ key: 'tab' });
    return { content: [] };
  });
  const steps: string[] = [];
  // Notes the last message sent to the model: the tool's result in the first run, the user's
  // message in the other two.
  const asked: Parameters<ScriptedModel['answers']>[0] = ({ messages }) => {
    steps.push(JSON.stringify(messages.at(-1)?.content));
    return answer('Done');
  };
  model.answers(answer(toolCall('work', {})), asked, asked, asked);
  const start = (message: string, ...more: RunResource[]) => {
    // A run is disposed before its lease is released, so its end has to be noted before the next
    // run reaches the model.
    const dispose = async () => void steps.push(`${message} ends`);
    return harness.start(request({ message, resources: [{ ...page, dispose }, ...more] }, [work]));
  };
  const first = await start('first');
  await working.promise;
  // Started one after the other, so that the second is ahead of the third in the queue.
  const waiting = [await start('second', { key: 'tab' }), await start('third')];
  queued.resolve();
  await Promise.all([first, ...waiting].map(({ done }) => done));
  assert.match(steps.shift()!, /This page is busy with another run/);
  assert.deepEqual(steps, ['first ends', '"second"', 'second ends', '"third"', 'third ends']);
});

test('the end of the program does not wait for a run that never ends', async () => {
  const scheduler = new RunScheduler();
  const begun = Promise.withResolvers<void>();
  // Serves as create and as open. The run hangs here with its lease but no runtime, so a cancel
  // can do no more than set the flag.
  const never = () => {
    begun.resolve();
    return new Promise<never>(() => {});
  };
  const service = new SessionService({
    sessions: new SqliteProductSessionRepo(opened.databases.chat.get()),
    scheduler,
    runtimes: { create: never, open: never },
    privacy: new PolicyTextPrivacy(IDENTITY_REDACTOR),
  });
  const { profile } = request();
  // The done promise is left alone, since it would never resolve.
  service.start({ profile, model, message: 'Go' });
  await begun.promise;
  await service.shutdown(1);
  // The scheduler is shut down without regard to whether the active run has ended.
  await assert.rejects(scheduler.acquire('late'), RunSchedulerShutdownError);
  // The run never got as far as being marked as running, yet its queued row is counted here too.
  assert.equal(service.markRunningInterrupted(), 1, 'the next start ends it');
});

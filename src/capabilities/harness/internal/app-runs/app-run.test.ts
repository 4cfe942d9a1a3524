/*
 * Plays scripted model answers through the real execution service and checks what each run leaves
 * behind: its snapshot, the order of its events, its stored messages and the agent's own row. The
 * table of cases drives it, and each case becomes one test with a model and a folder of its own.
 * Within a test the access level and the event recorder are set up before the run starts. The
 * user's step then waits for the first text or question, and the checks wait until the run has
 * ended.
 */
import assert from 'node:assert/strict';
import { randomUUID } from 'node:crypto';
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { after, test } from 'node:test';
import {
  ASK_TOOL,
  hasEnded,
  openExecution,
  type TestExecution,
  until,
} from '../../../../app/agents/testing-execution.ts';
import { TEST_APP } from '../../../../app/agents/testing-harness.ts';
import type { AccessLevel } from '../../../../platform/access/index.ts';
import { EmptyArgs } from '../../../../platform/registry/index.ts';
import type { ModelTool } from '../../../../platform/tool-base/index.ts';
import { formatModelRef } from '../../../../shared/models/model-ref.ts';
import type { InteractionReply, RunSnapshot } from '../../../../shared/sdk/index.ts';
import { answer, providerFailure, type ScriptedModel, scriptedModel, toolCall } from '../../testing.ts';
import type { RunEventEnvelope } from '../agent-runs/run-events.ts';
import type { ToolkitMessage } from '../toolkit/toolkit.ts';
import type { AppCaller } from './admission.ts';

/**
 * Parent of the folders that the cases make for themselves, so one removal at the end clears them
 * all.
 */
const root = mkdtempSync(join(tmpdir(), 'app-run-'));
after(() => rmSync(root, { recursive: true }));

const APP = TEST_APP.id;
const script: AppCaller = {
  kind: 'app-script',
  appId: APP,
  runId: 'script',
  definitionRevision: 'revision-1',
  isLive: () => true,
};

/**
 * One row of the table. What a case leaves out means no tool, parallel calls, no change of access,
 * no step by the user and a minute of patience.
 */
interface Case {
  name: string;
  /**
   * Taken in order, one for each request to the model. A case with one tool call therefore needs
   * two: the call and the closing text.
   */
  answers: Parameters<ScriptedModel['answers']>;
  tool?: ModelTool;
  isSequential?: boolean;
  /** Of the tool `submit`, which access control knows. */
  level?: AccessLevel;
  /** What the user does at the first text or question of the run. */
  user?: (opened: TestExecution, run: RunSnapshot) => unknown;
  /** How long questions to the user stay open. */
  patienceMs?: number;
  /**
   * The error is null when left out. Whether the output is partial is not given here, as the test
   * derives it from the state and the output.
   */
  run: [state: RunSnapshot['state'], output: string, error?: string];
  /** What the agent's own run keeps of an error. */
  cause?: string;
  /** A pattern, with the role of each message at its end. */
  events: string;
  /** What is stored after the user's message. */
  messages: string[];
}

/**
 * By default a tool answers with its own name, so "toolResult: submit" among the messages proves
 * that the tool ran, while a refusal shows other text.
 */
const tool = (name: string, execute: ModelTool['execute'] = async () => said(name)): ModelTool => ({
  name,
  label: name,
  description: name,
  parameters: EmptyArgs,
  execute,
});
const said = (text: string) => ({ content: [{ type: 'text' as const, text }] });
const submit = () => answer(toolCall('submit', {}));

/** Neither of its two calls ends before both have begun. */
function meeting(): ModelTool {
  // Shared by both calls. If the harness ran them one after another, the first would wait here for
  // a second that never begins, and the run would not complete.
  const both = Promise.withResolvers<void>();
  let calls = 0;
  return tool('meet', async () => {
    calls += 1;
    if (calls === 2) both.resolve();
    await both.promise;
    return said('met');
  });
}

/**
 * Builds a user step from an answer or a decision. It replies to the first open question, so it
 * must run only once the snapshot lists one; the test waits for text or a question before it calls
 * the step.
 */
const reply =
  (given: Pick<InteractionReply, 'answer' | 'decision'>) =>
  ({ interactions }: TestExecution, { pendingInteractions }: RunSnapshot) =>
    interactions.resolve({ interactionId: pendingInteractions[0]!, requestKey: randomUUID(), ...given });
/**
 * Names no parent run, which is also what the cancel entry passes on for an app view.
 */
const cancel = ({ service }: TestExecution, { runId }: RunSnapshot) => service.cancel(APP, runId);

/**
 * One tool call followed by a text answer. Refused, denied and timed out calls share it, because
 * they too produce a start, an end and a result; only the stored messages tell them apart.
 */
const ONE_CALL = 'run_start user assistant tool_start tool_end toolResult assistant run_end';

/**
 * The events of a case are used as a regular expression. Two parallel calls need this: the second
 * tool_end may come before or after the first toolResult, and the alternation accepts both orders.
 */
const cases: Case[] = [
  {
    name: 'a plain answer',
    answers: [answer('Hello')],
    run: ['completed', 'Hello'],
    events: 'run_start user assistant run_end',
    messages: ['assistant: Hello'],
  },
  {
    name: 'two calls at the same time',
    tool: meeting(),
    answers: [answer(toolCall('meet', {}), toolCall('meet', {})), answer('Both')],
    run: ['completed', 'Both'],
    events:
      'run_start user assistant tool_start tool_start tool_end (tool_end toolResult|toolResult tool_end) toolResult assistant run_end',
    messages: ['assistant: meet() meet()', 'toolResult: met', 'toolResult: met', 'assistant: Both'],
  },
  {
    name: 'two calls one after another',
    tool: tool('work'),
    isSequential: true,
    answers: [answer(toolCall('work', {}), toolCall('work', {})), answer('Both')],
    run: ['completed', 'Both'],
    events: 'run_start user assistant tool_start tool_end toolResult tool_start tool_end toolResult assistant run_end',
    messages: ['assistant: work() work()', 'toolResult: work', 'toolResult: work', 'assistant: Both'],
  },
  {
    name: 'a tool that is off',
    tool: tool('submit'),
    level: 'off',
    answers: [submit(), answer('No')],
    run: ['completed', 'No'],
    events: ONE_CALL,
    messages: ['assistant: submit()', 'toolResult: Tool "submit" is unavailable', 'assistant: No'],
  },
  {
    name: 'a tool that is always allowed',
    tool: tool('submit'),
    level: 'allow',
    answers: [submit(), answer('Sent')],
    run: ['completed', 'Sent'],
    events: ONE_CALL,
    messages: ['assistant: submit()', 'toolResult: submit', 'assistant: Sent'],
  },
  {
    name: 'a call that the user allows',
    tool: tool('submit'),
    level: 'ask',
    answers: [submit(), answer('Sent')],
    user: reply({ decision: 'approved' }),
    run: ['completed', 'Sent'],
    events: ONE_CALL,
    messages: ['assistant: submit()', 'toolResult: submit', 'assistant: Sent'],
  },
  {
    name: 'a call that the user denies',
    tool: tool('submit'),
    level: 'ask',
    answers: [submit(), answer('No')],
    user: reply({ decision: 'denied' }),
    run: ['completed', 'No'],
    events: ONE_CALL,
    messages: ['assistant: submit()', 'toolResult: Denied by user', 'assistant: No'],
  },
  {
    name: 'a call on which the user does not decide in time',
    tool: tool('submit'),
    level: 'ask',
    patienceMs: 1,
    answers: [submit(), answer('No')],
    run: ['completed', 'No'],
    events: ONE_CALL,
    messages: ['assistant: submit()', 'toolResult: Approval timed out', 'assistant: No'],
  },
  {
    name: 'a tool that is turned off while it works',
    tool: { ...ASK_TOOL, name: 'submit' },
    level: 'allow',
    answers: [submit(), submit(), answer('Once')],
    // Access is withdrawn while the first call waits for its answer. That call still finishes with
    // "This", and only the second one is refused.
    user(opened, run) {
      // Has to come before the reply. Otherwise the model could make its second call while the
      // tool is still allowed.
      opened.access.setLevel(APP, 'browser:workspace', 'browser.submit', 'off');
      reply({ answer: 'This' })(opened, run);
    },
    run: ['completed', 'Once'],
    events:
      'run_start user assistant tool_start tool_end toolResult assistant tool_start tool_end toolResult assistant run_end',
    messages: [
      'assistant: submit()',
      'toolResult: This',
      'assistant: submit()',
      'toolResult: Notes has no access to Submit form · Workspace browser',
      'assistant: Once',
    ],
  },
  {
    name: 'a cancel during the answer',
    answers: [answer('Well,', 'x'.repeat(1_000))],
    user: cancel,
    run: ['cancelled', 'Well,'],
    events: 'run_start user operation_abort assistant run_end',
    messages: ['assistant: Well, '],
  },
  {
    name: 'a cancel during a tool',
    tool: ASK_TOOL,
    answers: [answer(toolCall('ask', {}))],
    user: cancel,
    run: ['cancelled', ''],
    events: 'run_start user assistant tool_start operation_abort tool_end toolResult run_end',
    messages: ['assistant: ask()', 'toolResult: cancelled'],
  },
  {
    name: 'a provider that refuses',
    answers: [providerFailure('404: no such model')],
    run: ['failed', '', 'The workload failed.'],
    cause: '404: no such model',
    events: 'run_start user assistant run_end',
    messages: ['assistant: '],
  },
  {
    name: 'a provider that is overloaded for a moment',
    answers: [providerFailure('503: overloaded'), answer('Hello')],
    run: ['completed', 'Hello'],
    events: 'run_start user assistant assistant run_end',
    messages: ['assistant: ', 'assistant: Hello'],
  },
];

// The rest, expected, keeps what is only compared afterwards: run, cause, events and messages.
for (const { name, answers, tool, isSequential, level, user, patienceMs = 60_000, ...expected } of cases) {
  test(`a run with ${name}`, async () => {
    // Each text is one event, and the longer it is, the later it comes.
    const model = scriptedModel({ tokenSize: { min: 1_000, max: 1_000 }, tokensPerSecond: 1_000 });
    model.answers(...answers);
    // A fresh folder for each case keeps the database to a single run, which the queries below
    // rely on as they select without a condition. The execution is also closed when an assertion
    // throws.
    await using opened = await openExecution(mkdtempSync(join(root, 'f-')), model, {
      tools: tool ? [tool] : [],
      sequentialTools: () => isSequential === true,
      parentLive: () => true,
      // Counted from the moment it is asked for. With a patience of 1 the question is due a
      // millisecond later, which gives "Approval timed out"; the default leaves ample time to
      // reply.
      parentDeadline: () => Date.now() + patienceMs,
    });
    const { service, access, databases } = opened;
    if (level) access.setLevel(APP, 'browser:workspace', 'browser.submit', level);
    // Must precede the start, since it replaces the harness method through which the run's events
    // are passed.
    const events = recordEvents(opened);
    const request = { profile: 'main', model: formatModelRef(model), message: 'Go', requestKey: randomUUID() };
    const { runId } = await service.start(APP, request, script);
    if (user) {
      // Text counts as well as a question, because the cancel during an answer has no question to
      // wait for.
      const isNoticed = (run: RunSnapshot) => run.output !== '' || run.pendingInteractions.length > 0;
      // The step gets the snapshot that met the condition, from which it takes the run id or the
      // open question.
      await user(opened, await until(opened, runId, isNoticed));
    }
    const run = await until(opened, runId, hasEnded);

    const [state, output, error = null] = expected.run;
    // Only a cancelled run with some text counts as partial: "Well," is, while the run cancelled
    // during a tool has no output and is not.
    const partial = state === 'cancelled' && output !== '';
    assert.deepEqual([run.state, run.output, run.error, run.partial], [state, output, error, partial]);
    // Sequence numbers start at 1 and have neither gaps nor repeats: three events must give 1, 2,
    // 3.
    assert.deepEqual(
      events.map(({ seq }) => seq),
      events.map((_, index) => index + 1),
    );
    // Anchored at both ends, so an additional event fails the test as surely as a lost one.
    assert.match(eventNames(events), new RegExp(`^${expected.events}$`));
    // Parts are joined by a space here but by nothing in the run's output. The cancelled answer,
    // with its second part still empty, is thus stored as "Well, " while the output is "Well,".
    assert.deepEqual(storedMessages(opened), ['user: Go', ...expected.messages]);
    const agentRuns = databases.chat
      .get()
      .prepare(
        'SELECT run.state, session.state, error FROM agent_session_runs run JOIN agent_sessions session ON session.id = session_id',
      );
    // Exactly one agent run, whose state and session state match the app's run. Its error is the
    // provider's own, such as "404: no such model", where the app sees only the public wording.
    assert.deepEqual(agentRuns.raw().all(), [[state, state, expected.cause ?? null]]);
  });
}

function recordEvents({ harness }: TestExecution): RunEventEnvelope[] {
  const events: RunEventEnvelope[] = [];
  // Bound before the method is replaced. Looking it up inside the replacement would make that call
  // itself.
  const start = harness.start.bind(harness);
  harness.start = ({ onEvent, ...request }) =>
    start({
      ...request,
      onEvent(envelope) {
        // Recorded before the original listener runs, so an event is kept even if that listener
        // throws. Its result is still returned to the harness.
        events.push(envelope);
        return onEvent?.(envelope);
      },
    });
  return events;
}

function eventNames(events: RunEventEnvelope[]): string {
  return events
    .flatMap(({ event }) => {
      // A finished message appears under its role, and other message and entry events are dropped.
      // This is why a sequence reads "user assistant" however many pieces the answer came in.
      if (event.type === 'message_end') return event.message.role;
      return /^(message|entry)_/.test(event.type) ? [] : event.type;
    })
    .join(' ');
}

function storedMessages({ databases }: TestExecution): string[] {
  const entries = databases.chat.get().prepare<[], string>('SELECT payload FROM entries ORDER BY seq').pluck().all();
  return entries.map((entry) => {
    const { message }: { message: Extract<ToolkitMessage, { role: 'user' | 'assistant' | 'toolResult' }> } =
      JSON.parse(entry);
    const { role, content } = message;
    if (typeof content === 'string') return `${role}: ${content}`;
    const parts = content.map((part) => {
      // Arguments are left out, so two parallel calls read "meet() meet()".
      if (part.type === 'toolCall') return `${part.name}()`;
      return part.type === 'text' ? part.text : part.type;
    });
    return `${role}: ${parts.join(' ')}`;
  });
}

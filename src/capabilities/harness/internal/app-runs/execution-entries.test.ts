/*
 * Sends an app's requests through the desktop dispatcher to the execution entries, with a scripted
 * model behind them. The first test follows one run from start to end: the agent stops at a
 * question, both watches are opened on the run, and the answer lets it finish, so that the watches
 * can be compared with what is read directly. The second test calls an entry itself, with callers
 * that are not apps.
 */
import assert from 'node:assert/strict';
import { randomUUID } from 'node:crypto';
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { after, test } from 'node:test';
import { ASK_TOOL, hasEnded, openExecution, until } from '../../../../app/agents/testing-execution.ts';
import { DesktopDispatcher } from '../../../../platform/ingress/ipc/index.ts';
import type { EntryCaller } from '../../../../platform/registry/index.ts';
import type { StreamEvent } from '../../../../shared/bridge/messages.ts';
import { answer, scriptedModel, toolCall } from '../../testing.ts';

const folder = mkdtempSync(join(tmpdir(), 'execution-entries-'));
after(() => rmSync(folder, { recursive: true }));

const app = { appId: 'notes', definitionRevision: 'revision-1', isLive: () => true };
const view: EntryCaller = { kind: 'app-view', ...app };
/**
 * Belongs to the same app as the view but to a run of its own, so a refusal below is due to the
 * run and not to the app.
 */
const script: EntryCaller = { kind: 'app-script', ...app, runId: 'script-run' };

test('an app lists its models, starts a run, watches it, answers it and reads it again', async () => {
  const model = scriptedModel();
  model.answers(answer(toolCall('ask', {})), answer('Thanks'));
  await using opened = await openExecution(folder, model, { tools: [ASK_TOOL] });
  const dispatcher = new DesktopDispatcher({
    ...opened.entries,
    access: opened.access,
    // Would turn down a confirmation, and a warning fails the test, so the calls have to pass
    // without either.
    confirm: async () => false,
    warn: assert.fail,
  });
  // Gives the result or, on failure, only the error code, which lets an assertion compare a
  // refused call with a plain string.
  const call = async (name: string, args: object, caller: EntryCaller = view) => {
    const request = { bridge: 'cap', name: `harness.${name}`, args: { ...args } } as const;
    const reply = await dispatcher.call(request, undefined, undefined, caller);
    // biome-ignore lint/suspicious/noExplicitAny: the dispatcher has checked the result
    return reply.ok ? (reply.result as any) : reply.code;
  };
  const watch = async (name: string, runId: string) => {
    const values: unknown[] = [];
    const request = { bridge: 'cap', name: `harness.${name}`, args: { runId }, id: name } as const;
    const keep = (event: StreamEvent) => {
      assert('data' in event);
      values.push(event.data);
      // Each value is acknowledged with the sequence and generation it came with.
      dispatcher.acknowledge(1, name, event.sequence!, event.generation!);
    };
    const first = await dispatcher.watch(1, request, keep, { caller: view });
    assert(first.ok);
    // The first value comes with the reply instead of through the callback, but is kept and
    // acknowledged like the others.
    values.push(first.result);
    dispatcher.acknowledge(1, name, first.sequence!, first.generation!);
    // The array goes on filling after it is returned. Its last element, read once the run has
    // ended, is therefore the final state.
    return values;
  };

  const { connections } = await call('models', {});
  const requestKey = randomUUID();
  const request = { profile: 'main', model: connections[0].models[0].ref, message: 'Hi', requestKey };
  const { sessionId, runId } = await call('start', request);
  const runs = await watch('watch', runId);
  const lists = await watch('interactions', runId);
  const { pendingInteractions } = await until(opened, runId, (run) => run.pendingInteractions.length === 1);
  const [interactionId] = pendingInteractions;
  assert.deepEqual((await call('getRun', { runId })).pendingInteractions, [interactionId]);
  assert.deepEqual((await call('get', { sessionId })).latestRun.pendingInteractions, [interactionId]);
  // The list leaves out the ids of open questions, although the same run shows one when read by
  // itself or through its session.
  assert.deepEqual((await call('list', {})).sessions[0].latestRun.pendingInteractions, []);

  const reply = { interactionId, answer: 'This', requestKey };
  // The view started this run, not the script, so the script may neither cancel nor answer it. The
  // question stays open, which the accepted answer below depends on.
  assert.equal(await call('cancel', { runId }, script), 'unauthorized');
  assert.equal(await call('answer', reply, script), 'unauthorized');
  assert.deepEqual(await call('answer', reply), { state: 'answered' });
  const run = await until(opened, runId, hasEnded);
  assert.equal(run.output, 'Thanks');
  assert.deepEqual(runs.at(-1), run);
  assert.deepEqual(lists.at(-1), { interactions: [] });
  assert(lists.some((list) => JSON.stringify(list).includes('Which one?')));
  // Cancelling an ended run is a normal result, while an unknown run is an error.
  assert.deepEqual(await call('cancel', { runId }), { state: 'already_terminal' });
  assert.equal(await call('getRun', { runId: 'other' }), 'not_found');
});

test('nobody but an app has runs', async () => {
  await using opened = await openExecution(folder, scriptedModel());
  for (const caller of [
    { kind: 'ui', appId: null },
    { kind: 'phone', peer: null },
  ] satisfies EntryCaller[]) {
    // Taken from the registry and called without the dispatcher, so the refusal must come from the
    // entry. The check of the kind also lets the compiler accept the call to read.
    const entry = opened.entries.cap.get('harness.models');
    assert(entry?.kind === 'read');
    assert.throws(() => entry.read({}, caller), { code: 'unauthorized' });
  }
});

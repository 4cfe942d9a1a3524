/*
 * Builds the resource of a run once with a parent script and once without, and checks the two
 * identities it carries, how long each is live, and what the interaction service was asked for.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { InteractionService } from '../../../../platform/interactions/index.ts';
import type { ToolContext } from '../../../../platform/tool-base/index.ts';
import { interactionsResource } from './interactions-resource.ts';

test('a run acts as its app while it runs, and a child run as its script while that lives', () => {
  const asked: unknown[][] = [];
  // Records its arguments for the last assertion. Both returned functions fail the test if called,
  // since building the resource must ask the user nothing.
  const forRun = (...args: Parameters<InteractionService['forRun']>) => {
    asked.push(args);
    return { approve: () => assert.fail(), ask: () => assert.fail() };
  };
  const controller = new AbortController();
  let isParentLive = true;
  const run = {
    appId: 'notes',
    appRunId: 'run-1',
    interactions: { forRun },
    signal: controller.signal,
    definitionRevision: 'r1',
  };
  const resource = interactionsResource({
    ...run,
    parent: { id: 'script-1', deadlineAt: 5, isLive: () => isParentLive },
  });
  assert.equal(resource.key, 'interactions:run-1');
  assert.equal(resource.exclusive, false);
  const { browserCaller, caller } = resource.context as ToolContext;
  // A round trip through JSON drops the `isLive` functions, which leaves plain data to compare.
  const identity = (it: object | undefined) => JSON.parse(JSON.stringify(it));
  assert.deepEqual(identity(browserCaller), {
    kind: 'app-view',
    appId: 'notes',
    definitionRevision: 'r1',
    runId: 'run-1',
  });
  assert.deepEqual(identity(caller), {
    kind: 'app-script',
    appId: 'notes',
    definitionRevision: 'r1',
    runId: 'script-1',
  });

  assert.ok(caller!.isLive() && browserCaller!.isLive());
  // Changed after the resource was built, so this passes only if `isLive` asks the parent anew at
  // each call.
  isParentLive = false;
  assert.ok(!caller!.isLive() && browserCaller!.isLive());
  controller.abort();
  assert.ok(!browserCaller!.isLive());

  const context = interactionsResource(run).context!;
  assert.ok('caller' in context && context.caller === undefined);
  // The third argument is fixed; the fourth is the deadline of the parent, 5 here, and undefined
  // for a run without one.
  assert.deepEqual(asked, [
    ['notes', 'run-1', 'harness', 5],
    ['notes', 'run-1', 'harness', undefined],
  ]);
});

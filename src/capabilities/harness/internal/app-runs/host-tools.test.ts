/*
 * Covers the way from an app's profile to the workload of a run: the check of its tool names, the
 * choice of effort, the choice between the stored and the current profile, and the final build.
 * Profiles come from one small factory, and one map of three tools serves both the selection cases
 * and the build test.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import Type from 'typebox';
import type { ModelTool } from '../../../../platform/tool-base/index.ts';
import type { AppProfile } from '../workload-profile.ts';
import { checkHostTools, type HostTool, runProfile, withThinking, workloadProfile } from './host-tools.ts';

/**
 * Gives a key and value pair, so that a list of calls can go straight into the Map constructor.
 * Without an `appId` the property is absent, and the tool is then open to other apps too.
 */
function hostTool(name: string, actions: string[] = [], appId?: string): [string, HostTool] {
  const tool: ModelTool = {
    name,
    label: name,
    description: '',
    parameters: Type.Object({}),
    execute: async () => ({ content: [] }),
  };
  return [name, { actions, tool, ...(appId && { appId }) }];
}

const tools = new Map([
  hostTool('ask_user'),
  hostTool('clock_now', ['clock.read']),
  hostTool('update_plan', [], 'chat'),
]);

function profile(changes: Partial<AppProfile> = {}): AppProfile {
  return { name: 'main', instructions: 'Help Ann.', tools: [], thinkingLevel: 'high', piiPolicy: 'redact', ...changes };
}

/**
 * Where a row names no id or actions, the app is `notes` and declares nothing. A plain object
 * would find `toString` through its prototype, but a Map knows just its own entries.
 */
const selections: { name: string; id?: string; actions?: string[]; selected: string[]; refused?: true }[] = [
  { name: 'a free tool', selected: ['ask_user'] },
  { name: 'a tool whose action is declared', actions: ['clock.read'], selected: ['ask_user', 'clock_now'] },
  { name: 'a tool whose action is not declared', selected: ['ask_user', 'clock_now'], refused: true },
  { name: 'a tool of another app', selected: ['update_plan'], refused: true },
  { name: "an app's own tool", id: 'chat', selected: ['update_plan'] },
  { name: 'an unknown tool', selected: ['toString'], refused: true },
];

for (const { name, id = 'notes', actions = [], selected, refused } of selections) {
  test(`${name} is ${refused ? 'refused' : 'accepted'}`, () => {
    // The selection sits in the second profile, behind one without tools, so a check that stops
    // after the first profile would miss the refusals.
    const check = () =>
      checkHostTools({ id, actions, profiles: [profile(), profile({ name: 'other', tools: selected })] }, tools);
    if (!refused) return check();
    assert.throws(check, { code: 'invalid_args', userMessage: 'Unknown tool or undeclared tool action.' });
  });
}

test('only a host chooses how much a run thinks', () => {
  const own = profile();
  // Strict equality on objects means identity: without a level the profile comes back uncopied,
  // and even an app caller passes.
  assert.equal(withThinking(own, undefined, true), own);
  assert.equal(withThinking(undefined, undefined, false), undefined);
  assert.equal(withThinking(undefined, 'low', false), undefined);
  assert.deepEqual(withThinking(own, 'low', false), profile({ thinkingLevel: 'low' }));
  assert.throws(() => withThinking(own, 'low', true), { code: 'unauthorized' });
  assert.throws(() => withThinking(own, 'minimal', false), {
    code: 'invalid_args',
    userMessage: 'Choose a valid effort level.',
  });
});

test('a session keeps its profile until it is to follow the app', () => {
  // The wanted profile is second in the list, so taking simply the first one would fail.
  const current = { profiles: [profile({ name: 'other' }), profile({ instructions: 'New.' })] };
  const session = { profile: 'main', profile_snapshot: JSON.stringify(profile({ instructions: 'Old.' })) };
  assert.equal(runProfile(current, 'other', undefined, false)?.name, 'other');
  assert.equal(runProfile(current, undefined, undefined, false), undefined);
  assert.equal(runProfile(current, undefined, session, false)?.instructions, 'Old.');
  assert.equal(runProfile(current, undefined, session, true)?.instructions, 'New.');
  // If the app has dropped the profile, a refresh gives undefined and does not fall back to the
  // snapshot.
  assert.equal(runProfile({ profiles: [] }, undefined, session, true), undefined);
});

test('a workload profile has the tools in the order in which the app lists them', () => {
  // The reverse of the order in the map, so a build that walks the map instead of the profile
  // would fail.
  const listed = profile({ tools: ['clock_now', 'ask_user'] });
  const built = workloadProfile('notes', listed, tools, (text) => text.replace('Ann', '__PII_NAME__'), true);
  const { tools: own, ...rest } = built;
  assert.deepEqual(
    own.map((it) => it.name),
    listed.tools,
  );
  assert.deepEqual(rest, {
    id: 'notes:main',
    appId: 'notes',
    systemPrompt: 'Help __PII_NAME__.',
    activeToolNames: listed.tools,
    piiPolicy: 'redact',
    thinkingLevel: 'high',
    toolExecution: 'sequential',
  });
  // The key must be absent, not merely undefined, when runs need not be sequential.
  assert.ok(!('toolExecution' in workloadProfile('notes', listed, tools, (text) => text, false)));
});

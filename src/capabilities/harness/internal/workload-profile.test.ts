import assert from 'node:assert/strict';
import { test } from 'node:test';
import Type from 'typebox';
import type { ModelTool, ToolResult } from '../../../platform/tool-base/index.ts';
import {
  defineWorkloadProfile,
  profileSnapshot,
  type WorkloadProfile,
  WorkloadProfileRegistry,
} from './workload-profile.ts';

class Greeting implements ModelTool {
  readonly #text = 'hello';
  readonly name: string;
  readonly label = 'Greet';
  readonly description = 'Greets.';
  readonly parameters = Type.Object({});

  constructor(name: string) {
    this.name = name;
  }

  async execute(): Promise<ToolResult> {
    return { content: [{ type: 'text', text: this.#text }] };
  }
}

function profile(changes: Partial<WorkloadProfile> = {}): WorkloadProfile {
  const base = { id: 'notes:main', appId: 'notes', systemPrompt: 'Help.', piiPolicy: 'redact' } as const;
  return { ...base, tools: [], activeToolNames: [], ...changes };
}

const refusals: { name: string; changes: Partial<WorkloadProfile>; message: string }[] = [
  { name: 'an empty id', changes: { id: '' }, message: 'Workload profile id must be a non-empty trimmed string' },
  { name: 'a blank', changes: { id: 'a:b ' }, message: 'Workload profile id must be a non-empty trimmed string' },
  {
    name: 'two tools of one name',
    changes: { tools: [new Greeting('greet'), new Greeting('greet')] },
    message: "Workload profile 'notes:main' contains duplicate tool names",
  },
  {
    name: 'an active tool that does not exist',
    changes: { tools: [new Greeting('greet')], activeToolNames: ['greet', 'wave', 'bow'] },
    message: "Workload profile 'notes:main' activates unknown tool 'wave'",
  },
];

for (const { name, changes, message } of refusals) {
  test(`a profile with ${name} is refused`, () => {
    assert.throws(() => defineWorkloadProfile(profile(changes)), { message });
  });
}

test('a defined profile cannot change, and its tools work like the originals', async () => {
  const tools = [new Greeting('greet')];
  const activeToolNames = ['greet'];
  const skills = [{ name: 'tidy', description: '', content: '', filePath: '' }];
  const defined = defineWorkloadProfile(profile({ tools, activeToolNames, resources: { skills } }));

  const [tool] = defined.tools as Greeting[];
  assert.throws(() => (defined.activeToolNames as string[]).push('wave'), TypeError);
  assert.throws(() => (defined.tools as ModelTool[]).pop(), TypeError);
  assert.throws(() => (defined.resources!.skills as unknown[]).pop(), TypeError);
  assert.throws(() => Object.assign(tool!, { label: 'Other' }), TypeError);
  assert.throws(() => Object.assign(defined, { systemPrompt: 'Other' }), TypeError);
  for (const own of [tools, activeToolNames, skills, tools[0]]) assert.ok(!Object.isFrozen(own));

  assert.ok(tool instanceof Greeting);
  assert.deepEqual(await tool.execute(), { content: [{ type: 'text', text: 'hello' }] });
});

test('the snapshot names what the profile has', () => {
  const names = { toolNames: [], activeToolNames: [], skillNames: [], promptTemplateNames: [] };
  const base = { id: 'notes:main', systemPrompt: 'Help.', piiPolicy: 'redact' };
  assert.deepEqual(profileSnapshot(profile()), { ...base, ...names, toolExecution: 'parallel' });

  const resources = {
    skills: [{ name: 'tidy', description: '', content: '', filePath: '' }],
    promptTemplates: [{ name: 'letter', content: '' }],
  };
  const tools = [new Greeting('greet'), new Greeting('wave')];
  const full = profile({ tools, activeToolNames: ['wave'], toolExecution: 'sequential', resources });
  assert.deepEqual(profileSnapshot(full), {
    ...base,
    toolNames: ['greet', 'wave'],
    activeToolNames: ['wave'],
    skillNames: ['tidy'],
    promptTemplateNames: ['letter'],
    toolExecution: 'sequential',
  });
});

test('a registry holds each id once, in order', () => {
  const registry = new WorkloadProfileRegistry();
  const ids = () => registry.list().map((it) => it.id);
  registry.register(profile({ id: 'b:main' }));
  registry.register(profile({ id: 'a:main' }));
  assert.throws(() => registry.register(profile({ id: 'b:main' })), { message: "Duplicate workload profile 'b:main'" });
  assert.deepEqual(ids(), ['b:main', 'a:main']);
  registry.unregister('b:main');
  registry.unregister('never:there');
  registry.register(profile({ id: 'b:main' }));
  assert.deepEqual(ids(), ['a:main', 'b:main']);
});

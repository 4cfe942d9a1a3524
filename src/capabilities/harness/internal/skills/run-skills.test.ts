/*
 * Checks which skills a run is given and how its prompt follows the user's access to their files.
 * Both tests hand skillResources a small in-memory source and the identity redactor, so what comes
 * back can be compared with what went in.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { IDENTITY_REDACTOR } from '../privacy/content-redactor.ts';
import { loadToolkit, type Skill } from '../toolkit/toolkit.ts';
import type { WorkloadProfile } from '../workload-profile.ts';
import { type SkillSource, skillResources } from './run-skills.ts';

/**
 * The content doubles as the description, so a match on "own" or "theirs" in the prompt tells
 * whose skill stands there.
 */
const skill = (name: string, content: string): Skill => ({ name, description: content, content, filePath: `/${name}` });
/**
 * The active tool fs_read is what lets skillResources ask the source at all.
 */
const profile: WorkloadProfile = {
  id: 'notes:main',
  appId: 'notes',
  systemPrompt: 'You take notes.',
  tools: [],
  activeToolNames: ['fs_read'],
  piiPolicy: 'redact',
};

test("the user's skills stand in the prompt while the app may read them, the app's own always", async () => {
  const { BACKGROUND_CONTEXT: context } = await loadToolkit();
  let isAvailable = true;
  const source: SkillSource = {
    available: () => isAvailable,
    load: async () => [skill('cook', 'theirs'), skill('draw', 'theirs')],
  };
  // The app's cook has the same name as one of the user's, which must therefore drop out.
  const own = { ...profile, resources: { skills: [skill('cook', 'own')] } };
  const { resources, systemPrompt } = await skillResources(own, source, IDENTITY_REDACTOR, context);
  assert.deepEqual(resources.skills, [skill('cook', 'own'), skill('draw', 'theirs')]);
  assert(typeof systemPrompt === 'function');
  assert.match(systemPrompt(), /^You take notes\.\n\n.*cook.*own.*draw/s);
  // Only the flag changes here: the same prompt function must answer differently at its next call.
  isAvailable = false;
  assert.match(systemPrompt(), /cook/);
  assert.doesNotMatch(systemPrompt(), /draw/);
});

test('without a skill the prompt is the plain text, and nothing is loaded for a run that cannot read files', async () => {
  const { BACKGROUND_CONTEXT: context } = await loadToolkit();
  const source: SkillSource = { available: () => true, load: async () => [skill('draw', 'theirs')] };
  const blind = { ...profile, activeToolNames: [] };
  const { systemPrompt } = await skillResources(blind, source, IDENTITY_REDACTOR, context);
  assert.equal(systemPrompt, 'You take notes.');
});

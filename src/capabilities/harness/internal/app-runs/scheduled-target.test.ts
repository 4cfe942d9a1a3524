/*
 * Runs checkScheduledTarget against a small changeable world and checks that it passes or refuses
 * with the right code and user message. Each case names just what differs from a target that can
 * run. Some changes take effect while the model catalog is being read, which proves that access
 * and registration are looked at again after the wait.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { AccessLevel } from '../../../../platform/access/index.ts';
import type { EntryErrorCode } from '../../../../platform/registry/index.ts';
import { checkScheduledTarget } from './scheduled-target.ts';

interface World {
  level: AccessLevel;
  isAvailable: boolean;
  isCurrent: boolean;
}

/**
 * The order of the checks shows in the codes: a missing profile is unavailable before access is
 * asked about, while a connection that is off is denied before any catalog is read.
 */
const cases: {
  name: string;
  target?: { profile?: string; model?: string };
  actions?: string[];
  level?: AccessLevel;
  /** Changes while the offered models are read. */
  meanwhile?: Partial<World>;
  /**
   * The code, then the text for the user. Where the text is left out, the error must carry none.
   */
  refusal?: [EntryErrorCode, string?];
}[] = [
  { name: 'a target that can run' },
  { name: 'a profile that the app no longer has', target: { profile: 'gone' }, refusal: ['unavailable'] },
  { name: 'an app that does not declare AI', actions: [], refusal: ['denied'] },
  { name: 'a reference that names no model', target: { model: 'ai:x:1' }, refusal: ['denied'] },
  { name: 'a connection that is off', level: 'off', refusal: ['denied'] },
  { name: 'an app that was registered anew meanwhile', meanwhile: { isCurrent: false }, refusal: ['unavailable'] },
  { name: 'an app that was disabled meanwhile', meanwhile: { isAvailable: false }, refusal: ['unavailable'] },
  { name: 'a connection turned off meanwhile', meanwhile: { level: 'off' }, refusal: ['denied'] },
  {
    name: 'a model that is not offered',
    target: { model: 'ai:x:1/other' },
    refusal: ['unavailable', 'This model is unavailable.'],
  },
  {
    name: 'a model of another connection',
    target: { model: 'ai:x:2/m' },
    refusal: ['unavailable', 'This model is unavailable.'],
  },
];

for (const { name, target, actions = ['ai.use'], level = 'allow', meanwhile, refusal } of cases) {
  test(`scheduling ${name}`, async () => {
    const world: World = { level, isAvailable: true, isCurrent: true };
    const check = checkScheduledTarget(
      'notes',
      { profile: 'main', model: 'ai:x:1/m', ...target },
      {
        actions,
        profiles: [{ name: 'main', instructions: '', tools: [], thinkingLevel: 'off', piiPolicy: 'redact' }],
      },
      { available: () => world.isAvailable, check: () => world.level },
      {
        async modelPicker() {
          // Runs after the first checks and before the second ones. With level off here, the first
          // check still saw allow, so the refusal must come from the repeated one.
          Object.assign(world, meanwhile);
          return {
            connections: [{ connection: 'ai:x:1', label: 'X', models: [{ ref: 'ai:x:1/m', id: 'm', name: 'M' }] }],
          };
        },
      },
      () => world.isCurrent,
    );
    if (!refusal) return check;
    await assert.rejects(check, { code: refusal[0], userMessage: refusal[1] });
  });
}

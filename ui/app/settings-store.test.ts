/*
 * Queues three changes at once against a fake platform that refuses the first and accepts the
 * others.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { changeSettings, SettingsStore } from './settings-store.ts';

test('settings changed at the same time all hold, also after one was refused', async (t) => {
  // `light` is refused, so the store keeps its theme; `dark` is then stored, and `keepAwake:
  // false` is merged into that state, which keeps `dark`.
  const answers = [{ ok: false, code: 'internal' }, { ok: true }, { ok: true }];
  Object.assign(globalThis, { platform: { call: async () => answers.shift() } });
  t.after(() => Reflect.deleteProperty(globalThis, 'platform'));
  t.mock.method(console, 'error', () => {});

  const changes = [{ theme: 'light' }, { theme: 'dark' }, { keepAwake: false }] as const;
  const results = await Promise.allSettled(changes.map(changeSettings));
  assert.deepEqual(
    results.map(({ status }) => status),
    ['rejected', 'fulfilled', 'fulfilled'],
  );
  assert.deepEqual(SettingsStore.getState(), { theme: 'dark', keepAwake: false });
});

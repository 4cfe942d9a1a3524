/*
 * Calls each app and source entry as an app, as an app's view and as a phone, and expects a
 * refusal each time.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { EntryCaller } from '../../registry/index.ts';
import { appEntries } from './app-entries.ts';
import { sourceEntries } from './source-entries.ts';

const callers: EntryCaller[] = [
  { kind: 'ui', appId: 'notes' },
  { kind: 'app-view', appId: 'schedules', definitionRevision: '1', platformScope: ['app.list'], isLive: () => true },
  { kind: 'phone', peer: {} },
];

test('no app and no phone installs, opens or even lists apps', async () => {
  // Reading any property fails the test with another error code, so a handler that reached its
  // service first cannot pass for a refusal.
  const untouchable = new Proxy({}, { get: () => assert.fail('reached') }) as never;
  const entries = [...appEntries(untouchable, untouchable), ...sourceEntries(untouchable, untouchable)];
  assert.equal(entries.length, 20);
  for (const entry of entries) {
    for (const caller of callers) {
      // Being async, it turns a refusal thrown at once into a rejection, which assert.rejects can
      // match.
      const call = async () => {
        if (entry.kind === 'read') return entry.read({}, caller);
        if (entry.kind === 'mutate') return entry.run({}, caller, '');
        return entry.open({}, caller, assert.fail);
      };
      await assert.rejects(call, { code: 'unauthorized' }, entry.name);
    }
  }
});

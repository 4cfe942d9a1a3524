import assert from 'node:assert/strict';
import { test } from 'node:test';
import { lookupContract } from '../../../../../shared/sdk/index.ts';
import { MOBILE_APP_ENTRIES } from '../phone-entries/apps.ts';
import { hasRequestKey } from './wire.ts';

test('the contracts know what a phone may name, and which writes act once per key', () => {
  const found = (['cap', 'platform'] as const).flatMap((bridge) =>
    MOBILE_APP_ENTRIES[bridge].map((name) => ({ name, contract: lookupContract(bridge, name) })),
  );
  const count = (kind: string) => found.filter(({ contract }) => contract?.kind === kind).length;
  assert.deepEqual(['read', 'mutate', 'subscribe'].map(count), [17, 18, 4]);
  const keyed = found.filter(({ contract }) => hasRequestKey(contract!.args));
  assert.deepEqual(keyed.map(({ name }) => name).sort(), [
    ...['database.delete', 'database.put', 'harness.answer', 'harness.continue', 'harness.start', 'profile.update'],
    ...['scheduleAdmin.create', 'schedules.create', 'scripts.run'],
  ]);
});

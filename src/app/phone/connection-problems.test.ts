/*
 * Sets up AI and Gmail connections in a test access service and checks which of them are reported
 * as problems, and how.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { createTestAccess } from '../../platform/access/testing.ts';
import { ACCESS_REGISTRATION } from '../access-registration.ts';
import { connectionProblems } from './connection-problems.ts';

test('a phone hears of the AI accounts and the other accounts that need their owner', () => {
  const { access } = createTestAccess(ACCESS_REGISTRATION);
  for (const id of ['ai:1', 'ai:2', 'gmail:ann', 'gmail:bob', 'gmail:cleo']) {
    const connectorId = id.split(':')[0]!;
    access.addConnection({ id, connectorId, name: id, owner: 'user', ref: id, isDefault: false });
  }
  const accounts = [
    { id: 'ann', state: 'connected' as const },
    { id: 'bob', state: 'unavailable' as const },
    { id: 'cleo', state: 'reconnect' as const },
  ];
  // `needsReconnect` says yes to every id but `ai:1`. That `gmail:ann` is still missing from the
  // result shows that only AI connections are asked about this.
  const problems = connectionProblems({
    access,
    accounts: { state: () => ({ accounts }) },
    models: { needsReconnect: (id) => id !== 'ai:1' },
  });
  assert.deepEqual(Object.fromEntries(problems), {
    'ai:2': 'reconnect',
    'gmail:bob': 'unavailable',
    'gmail:cleo': 'reconnect',
  });
});

/*
 * Checks how connected accounts are split between featured rows and extra rows, with two accounts
 * of one provider and one account of a provider that is not featured.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { AccessState, ConnectionView } from '../../src/shared/access-state.ts';
import { onboardingAiRows } from './ai-rows.ts';

/**
 * The name defaults to the id, which is why firstName is compared with an id below.
 */
const account = (id: string, rest: Partial<ConnectionView> = {}) =>
  ({ id, name: id, account: null, plan: null, authKind: 'oauth', ...rest }) as ConnectionView;
/**
 * The provider list is empty, so rows without an account fall back to the built-in names and
 * lines.
 */
const rows = (...connections: ConnectionView[]) =>
  onboardingAiRows({ connectors: [{ id: 'ai', connections }] } as unknown as AccessState, []);

test('the first account of a featured provider takes its row, every other one has its own', () => {
  const second = account('ai:xai:2', { account: 'sam@example.com', plan: 'Pro' });
  const { extra, featured, firstName } = rows(
    account('ai:anthropic:1', { authKind: 'api_key' }),
    account('ai:xai:1'),
    second,
  );
  assert.deepEqual(
    extra.map(({ id, line }) => [id, line]),
    [
      ['ai:anthropic:1', 'API key'],
      ['ai:xai:2', 'sam@example.com · Pro'],
    ],
  );
  // The order is that of the featured list, not of the connections.
  assert.deepEqual(
    featured.map(({ id, isConnected }) => [id, isConnected]),
    [
      ['openai-codex', false],
      ['ai:xai:1', true],
      ['meta', false],
    ],
  );
  assert.equal(firstName, 'ai:anthropic:1');
});

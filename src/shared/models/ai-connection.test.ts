/*
 * Checks the label of a connection with and without a known account.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { type AiConnection, aiConnectionLabel } from './ai-connection.ts';

/**
 * An empty or null account gives way to the number that ends the id: `01` reads as 1, while `2b`
 * is not all digits after its colon and gives 0.
 */
const cases: { connection: AiConnection; label: string }[] = [
  { connection: { id: 'ai:kimi:1', name: 'Kimi', account: 'me@example.com' }, label: 'Kimi · me@example.com' },
  { connection: { id: 'ai:kimi:2', name: 'Kimi', account: '', authKind: 'oauth' }, label: 'Kimi · Account 2' },
  { connection: { id: 'ai:openai:01', name: 'OpenAI API', authKind: 'api_key' }, label: 'OpenAI API · API key 1' },
  { connection: { id: 'ai:kimi:2b', name: 'Kimi', account: null }, label: 'Kimi · Account 0' },
];

for (const { connection, label } of cases) {
  test(label, () => assert.equal(aiConnectionLabel(connection), label));
}

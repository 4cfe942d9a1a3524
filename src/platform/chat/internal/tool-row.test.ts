/*
 * Checks how a stored tool call becomes the row that the user sees, and that the list of tool
 * names keeps its size and order. The table gives only what matters to a case, and the loop fills
 * in the rest of the call before it compares the whole row.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { ChatToolRow } from '../../../shared/sdk/index.ts';
import { CHAT_TOOL_NAMES } from './tool-phrases.ts';
import { type ChatToolCall, toolRow } from './tool-row.ts';

const cases: { name: string; call: Partial<ChatToolCall>; waiting?: boolean; row: Partial<ChatToolRow> }[] = [
  {
    name: 'a running call that waits for the user says what it is doing',
    call: { tool: 'submit', state: 'running' },
    waiting: true,
    row: { service: 'Browser', state: 'waiting', summary: 'Submitting the form' },
  },
  {
    name: 'a finished call does not wait',
    call: { tool: 'submit', state: 'done' },
    waiting: true,
    row: { service: 'Browser', state: 'done', summary: 'Submitted the form' },
  },
  {
    name: 'a call with a result can be inspected',
    call: { tool: 'records_get', state: 'failed', output: 'Not found', startedAt: 5, elapsedMs: 2 },
    row: {
      service: 'Database',
      state: 'failed',
      summary: 'Could not read a record',
      details: { name: 'records_get', output: 'Not found', elapsedMs: 2 },
    },
  },
  {
    name: 'a tool without phrases shows its name',
    call: { tool: 'constructor', state: 'done' },
    row: { service: 'Chat', state: 'done', summary: 'constructor' },
  },
];

for (const { name, call, waiting = false, row } of cases) {
  test(name, () => {
    const stored: ChatToolCall = { callId: 'c', tool: 'submit', state: 'done', ...call };
    // The index 2 gives the id '3', since rows count from 1. The strict comparison also fails on
    // extra fields, so it proves that a call without input and output has no `details`, and that
    // `startedAt` is left out of them.
    assert.deepEqual(toolRow(stored, 2, waiting), { id: '3', ...row });
  });
}

test('the chat has 88 tools', () => {
  assert.equal(CHAT_TOOL_NAMES.length, 88);
  // Position 4 is the first personal tool and 19 the first entry after them, so these samples pin
  // both ends of the spread.
  assert.deepEqual(
    [CHAT_TOOL_NAMES[0], CHAT_TOOL_NAMES[4], CHAT_TOOL_NAMES[19], CHAT_TOOL_NAMES[87]],
    ['cite_sources', 'health_status', 'schedules_get', 'ask_user'],
  );
});

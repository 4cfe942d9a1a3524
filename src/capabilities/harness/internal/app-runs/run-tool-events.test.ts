/*
 * Hand-made run events go into a fresh RunToolEvents per test, and what its listeners receive is
 * compared with the rows or thinking expected. A table covers tool starts and ends, including
 * redaction, missing arguments and the length limit. Two further tests watch how much text reaches
 * the redactor and how thinking is kept apart from visible text, where the same event is also
 * given to eventText.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { answer, thinking, toolCall } from '../../testing.ts';
import type { RunEvent } from '../agent-runs/run-events.ts';
import { eventText } from './event-text.ts';
import { type RunThinkingEvent, type RunToolEvent, RunToolEvents } from './run-tool-events.ts';

const lane = 'main';
const call = { lane, runId: 'agent-run', turnId: 'turn', toolCallId: 'call', toolName: 'find' };
const row = { appId: 'notes', runId: 'run', toolCallId: 'call', toolName: 'find' };
const image = { type: 'image' as const, data: 'AA==', mimeType: 'image/png' };
/**
 * Stands in for the real redactor with a plain replacement, so an expected row can be written out
 * by hand.
 */
const redact = (text: string) => text.replaceAll('Ada', '__PII_FIRST_NAME__');

function start(args: unknown): RunEvent {
  return { type: 'tool_start', ...call, args };
}

function end(texts: string[], isError = false): RunEvent {
  // An image closes each result, so the end cases also prove that parts other than text leave no
  // trace in the output.
  const content = [...texts.map((text) => ({ type: 'text' as const, text })), image];
  return { type: 'tool_end', ...call, result: { content, details: {} }, isError, terminate: false };
}

const started = { ...row, phase: 'start', isError: false };
const ended = { ...row, phase: 'end', isError: false };
/**
 * As long as DISPLAY_LIMIT, 16 * 1024 = 16,384 characters, so one more character is enough to
 * cause a cut.
 */
const full = 'x'.repeat(16_384);

/**
 * Arguments that redaction leaves alone keep the two-space indentation, while those it changes
 * come out as compact JSON. Both forms are pinned here.
 */
const toolCases: { name: string; event: RunEvent; shown: object }[] = [
  { name: 'arguments', event: start({ name: 'Ada' }), shown: { ...started, input: '{"name":"__PII_FIRST_NAME__"}' } },
  { name: 'unchanged arguments', event: start({ a: [1] }), shown: { ...started, input: '{\n  "a": [\n    1\n  ]\n}' } },
  { name: 'empty arguments', event: start({}), shown: { ...started, input: '{}' } },
  { name: 'no arguments', event: start(undefined), shown: { ...started, input: '' } },
  {
    name: 'the texts of a result',
    event: end(['for Ada', 'b']),
    shown: { ...ended, output: 'for __PII_FIRST_NAME__\nb' },
  },
  { name: 'a failed result', event: end(['no'], true), shown: { ...ended, isError: true, output: 'no' } },
  { name: 'a result as long as is shown', event: end([full]), shown: { ...ended, output: full } },
  { name: 'a longer result', event: end([`${full}y`]), shown: { ...ended, output: `${full}\n[Truncated]` } },
];

for (const { name, event, shown } of toolCases) {
  test(`a tool row shows ${name}`, () => {
    const events = new RunToolEvents();
    const heard: RunToolEvent[] = [];
    // Registered first and failing at each event, so the row reaches the second listener only if
    // one listener's error is kept from the others.
    events.on(() => {
      throw new Error('a listener of another');
    });
    events.on((it) => heard.push(it));
    events.emit('notes', 'run', event, redact);
    assert.deepEqual(heard, [shown]);
  });
}

test('private values are sought only in what is shown of a long result', () => {
  const events = new RunToolEvents();
  const outputs: (string | undefined)[] = [];
  const lengths: number[] = [];
  events.on(({ output }) => outputs.push(output));
  // One repeat is 101 characters once JSON has escaped the line break, so the text has over
  // 1,010,000. Handing all of it to the redactor would break the bound of 150,000 below.
  events.emit('notes', 'run', end([JSON.stringify({ page: `\nAda${' '.repeat(96)}`.repeat(10_000) })]), (text) => {
    lengths.push(text.length);
    return redact(text);
  });
  assert.ok(Math.max(...lengths) < 150_000); // the program stands still meanwhile
  // The cut may fall inside a repeat, even within a placeholder, so the pattern allows a broken
  // piece before the mark.
  assert.match(outputs[0]!, /^\{"page":"(\\n__PII_FIRST_NAME__ {96})+[\\\w]* *\n\[Truncated\]$/);
});

test('the thinking and the visible text of a message are told apart', () => {
  const events = new RunToolEvents();
  const heard: RunThinkingEvent[] = [];
  events.onThinking((it) => heard.push(it));
  const textOf = (event: RunEvent) => {
    events.emit('notes', 'run', event, redact);
    return eventText({ agentSessionId: 's', agentRunId: 'r', seq: 1, at: '', event });
  };

  const message = answer(thinking('Who is Ada?'), 'Let ', thinking('Look.'), 'me see.', toolCall('find', {}));
  // Index 3 is the last text part, after thinking, text and thinking. The expected text still
  // holds both text parts, as it comes from the whole message.
  const partial = { type: 'text_end' as const, contentIndex: 3, content: 'me see.', partial: message };
  assert.equal(textOf({ type: 'message_update', lane, runId: 'r', message, event: partial }), 'Let me see.');
  assert.equal(textOf({ type: 'message_end', lane, message }), 'Let me see.');
  assert.equal(textOf({ type: 'message_end', lane, message: answer(toolCall('find', {})) }), '');
  const question = { role: 'user' as const, content: 'Ada?', timestamp: 0 };
  // A question of the user has no agent text at all, hence undefined, while an answer made of a
  // tool call alone gives an empty string.
  assert.equal(textOf({ type: 'message_end', lane, message: question }), undefined);

  const text = 'Who is __PII_FIRST_NAME__?\nLook.';
  assert.deepEqual(heard, [
    { appId: 'notes', runId: 'run', text, complete: false },
    { appId: 'notes', runId: 'run', text, complete: true },
  ]);
});

import assert from 'node:assert/strict';
import { test } from 'node:test';
import { RegistryError } from '../../src/shared/sdk/registry-error.ts';
import { defaultScriptInput, formatScheduleTime, occurrenceStatus, scheduleErrorText } from './schedule-texts.ts';

test("a script's input starts with what is required and can be empty", () => {
  const properties = { a: { type: 'string' }, b: { type: 'boolean' }, c: { type: 'number' }, d: { type: 'null' } };
  assert.deepEqual(defaultScriptInput({ required: ['a', 'b', 'c', 'd'], properties }), { a: '', b: false, d: null });
  assert.deepEqual([defaultScriptInput(undefined), defaultScriptInput({ properties })], [{}, {}]);
});

test('a time is told in its own zone', () => {
  const time = Date.UTC(2027, 0, 1, 23, 30);
  assert.equal(formatScheduleTime(null, 'UTC'), '—');
  assert.match(formatScheduleTime(time, 'Asia/Tokyo'), /2.*2027.*GMT\+0?9(:00)? · Asia\/Tokyo$/);
  assert.doesNotMatch(formatScheduleTime(time, 'Asia/Tokyo', true), /2027|GMT|Tokyo/);
});

test('how a due time went', () => {
  const states = [
    occurrenceStatus('pending', undefined),
    occurrenceStatus('skipped', 'completed'),
    occurrenceStatus('started', 'cancelled'),
    occurrenceStatus('started', 'finishing'),
    occurrenceStatus('started', 'gone'),
  ];
  assert.deepEqual(states, ['queued', 'waiting', 'failed', 'running', 'unknown']);
});

test("a refusal is told in the service's words, where it has any", () => {
  assert.equal(scheduleErrorText(new RegistryError('invalid_args', 'Choose a time.')), 'Choose a time.');
  for (const error of [new RegistryError('denied'), new Error('socket')]) {
    assert.match(scheduleErrorText(error), /^The schedule could not change\./);
  }
});

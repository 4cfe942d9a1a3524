/*
 * Checks which values a script's input holds before the user has entered anything.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { defaultScriptInput, type ScriptInputSchema } from './script-input.ts';

test("a script's input starts with what is required and can be empty", () => {
  const schema: ScriptInputSchema = {
    type: 'object',
    properties: {
      a: { type: 'string', maxLength: 10 },
      b: { type: 'boolean' },
      c: { type: 'number', minimum: 5, maximum: 9 },
      d: { type: 'null' },
      e: { type: 'boolean' },
    },
    required: ['a', 'b', 'c', 'd'],
    additionalProperties: false,
  };
  // `c` is missing because a number has no empty value, and `e` because it is optional. Without a
  // schema the input is empty.
  assert.deepEqual(defaultScriptInput(schema), { a: '', b: false, d: null });
  assert.deepEqual(defaultScriptInput(undefined), {});
});

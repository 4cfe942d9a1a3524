/*
 * Runs a table of values through canonicalJson and compares the whole text.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { canonicalJson } from './canonical-json.ts';

/**
 * JavaScript itself lists the integer keys 9 and 10 in numeric order, so "10" first proves the
 * sort by text. JSON.parse makes `__proto__` an ordinary member, where a literal would set the
 * prototype.
 */
const cases: { name: string; value: unknown; text: string }[] = [
  {
    name: 'members are sorted at every depth',
    value: { b: [{ d: 1, c: 2 }], a: 'x' },
    text: '{"a":"x","b":[{"c":2,"d":1}]}',
  },
  {
    name: 'by code unit, numbers too',
    value: { 10: 1, 9: 2, é: 3, Z: 4, a: 5 },
    text: '{"10":1,"9":2,"Z":4,"a":5,"é":3}',
  },
  { name: 'an absent member leaves no trace', value: { a: undefined, b: null }, text: '{"b":null}' },
  { name: 'a member may have any name', value: JSON.parse('{"b":1,"__proto__":{}}'), text: '{"__proto__":{},"b":1}' },
  { name: 'scalars are plain JSON', value: ['"\n', 1.5, true, null], text: '["\\"\\n",1.5,true,null]' },
];

for (const { name, value, text } of cases) {
  test(name, () => assert.equal(canonicalJson(value), text));
}

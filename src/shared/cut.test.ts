/*
 * Runs both cutting functions on the same text and length.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { cut, cutStart } from './cut.ts';

/**
 * An emoji has two code units: the first 4 of the 5 units in `😀a😀` end in half an emoji, which is
 * dropped.
 */
const cases = [
  { name: 'a short text stays', text: 'a😀', units: 3, start: 'a😀', end: 'a😀' },
  { name: 'no half of a character stays at the edge', text: '😀a😀', units: 4, start: '😀a', end: 'a😀' },
  {
    name: 'half a character of the text itself is replaced',
    text: 'a\ud83db',
    units: 3,
    start: 'a\ufffdb',
    end: 'a\ufffdb',
  },
  { name: 'nothing is left of no length', text: 'ab', units: 0, start: '', end: '' },
];

for (const { name, text, units, start, end } of cases) {
  test(name, () => assert.deepEqual([cut(text, units), cutStart(text, units)], [start, end]));
}

/*
 * Checks which level the scope `layout` gets from the two stored strings.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { scopeLevels } from './ui-logger.ts';

/**
 * In the fourth case `layout : debug` is trimmed and beats `error`. In the third, `toString` is no
 * own key of the levels, so `info` remains.
 */
const cases = [
  { name: 'nothing stored', forAll: null, pairs: null, layout: 'info' },
  { name: 'one level for all', forAll: 'warn', pairs: null, layout: 'warn' },
  { name: 'no such level', forAll: 'toString', pairs: 'layout:loud', layout: 'info' },
  { name: 'a level of its own', forAll: 'error', pairs: 'chat:trace, layout : debug', layout: 'debug' },
  { name: 'pairs with an empty part', forAll: null, pairs: ':debug,layout:,layout', layout: 'info' },
];

for (const { name, forAll, pairs, layout } of cases) {
  test(`${name} lets a scope write from the level "${layout}"`, () => {
    assert.equal(scopeLevels(forAll, pairs)('layout'), layout);
  });
}

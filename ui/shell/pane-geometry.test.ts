/*
 * Checks the keys against the limits: of 1000 px the page and the divider keep 368, which leaves
 * 632, while 700 px would leave 332, so the minimum of 440 wins.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { resizePaneByKey } from './pane-geometry.ts';

const cases = [
  { key: 'End', width: 500, container: 1_000, to: 632 },
  { key: 'Home', width: 500, container: 1_000, to: 440 },
  { key: 'ArrowLeft', width: 600, container: 1_000, to: 616 },
  { key: 'ArrowLeft', width: 632, container: 1_000, to: 632 },
  { key: 'ArrowRight', width: 450.4, container: 1_000, to: 440 },
  { key: 'End', width: 500, container: 700, to: 440 },
];

for (const { key, width, container, to } of cases) {
  test(`${key} takes a pane from ${width} to ${to} of ${container} px`, () => {
    assert.equal(resizePaneByKey(width, key, container), to);
  });
}

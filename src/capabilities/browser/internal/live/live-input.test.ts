/*
 * Checks how `toCdp` turns a phone's event into one for a page of a given size, or into null when
 * it refuses the event. Positions arrive in ten-thousandths of the page's width and height and
 * leave as whole pixels.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { type LiveEvent, toCdp } from './live-input.ts';

/**
 * The middle: 640 and 400 on a page of 1280 by 800.
 */
const at = { x: 5_000, y: 5_000 };
/**
 * The far edge would give 1280, one past the last pixel, so 1279 is expected. Half of 1001 is
 * 500.5, which rounds to 501. Scroll distances pass unscaled, up to 2,000. The 256 emoji take 512
 * UTF-16 units, so the limit on text counts characters and not `length`.
 */
const events: { name: string; event: LiveEvent; size?: [number, number]; done: LiveEvent | null }[] = [
  {
    name: 'a tap in the last corner',
    event: { type: 'tap', x: 10_000, y: 10_000 },
    done: { type: 'tap', x: 1279, y: 799 },
  },
  { name: 'a tap in the first corner', event: { type: 'tap', x: 0, y: 0 }, done: { type: 'tap', x: 0, y: 0 } },
  {
    name: 'a tap between two pixels',
    event: { type: 'tap', ...at },
    size: [1001, 1001],
    done: { type: 'tap', x: 501, y: 501 },
  },
  { name: 'a tap outside', event: { type: 'tap', x: 10_001, y: 0 }, done: null },
  { name: 'a tap on no page', event: { type: 'tap', ...at }, size: [0, 800], done: null },
  {
    name: 'a long scroll',
    event: { type: 'scroll', ...at, dx: 2_000, dy: -2_000 },
    done: { type: 'scroll', x: 640, y: 400, dx: 2_000, dy: -2_000 },
  },
  { name: 'a longer one', event: { type: 'scroll', ...at, dx: 2_001, dy: 0 }, done: null },
  {
    name: 'the longest text',
    event: { type: 'text', text: '👍'.repeat(256) },
    done: { type: 'text', text: '👍'.repeat(256) },
  },
  { name: 'a longer text', event: { type: 'text', text: 'a'.repeat(257) }, done: null },
  { name: 'no text', event: { type: 'text', text: '' }, done: null },
  { name: 'a key', event: { type: 'key', key: 'ArrowRight' }, done: { type: 'key', key: 'ArrowRight' } },
  { name: 'a key that a phone does not have', event: { type: 'key', key: 'Delete' }, done: null },
];

for (const { name, event, size: [width, height] = [1280, 800], done } of events) {
  test(`from a phone: ${name}`, () => assert.deepEqual(toCdp(event, { width, height }), done));
}

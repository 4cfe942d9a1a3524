/*
 * Checks which pictures stay in a request, by counting those left in each message. Every history
 * is built so that room, age or rank decides.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { Message } from '@earendil-works/pi-ai';
import { withRecentPictures } from './recent-pictures.ts';

const MIB = 2 ** 20;
const message = (role: string, sizes: number[]) =>
  ({ role, content: sizes.map((size) => ({ type: 'image', data: 'x'.repeat(size), mimeType: '' })) }) as Message;
/**
 * Each takes about 2.8 places, so seven fill 19.6 of the 20, while twelve take 33.6 and lose five.
 */
const photos = (count: number) => message('user', Array(count).fill(2.8 * MIB));
const answer = { role: 'assistant', content: [{ type: 'text', text: 'Hm.' }] } as unknown as Message;

// In the last history 19 tiny pictures take a place each, 33 with the photos; the old ones go
// until at most 13 are left, which takes all 19.
for (const { name, history, shown } of [
  { name: 'all new ones that have room', history: [photos(7)], shown: [7] },
  { name: 'of too many new ones as many as have room', history: [photos(12)], shown: [7] },
  {
    name: 'those of the question, beside what a tool shows',
    history: [photos(7), answer, message('toolResult', [1])],
    shown: [6, 0, 1],
  },
  {
    name: 'those of the question before older ones',
    history: [message('user', Array(19).fill(1)), answer, photos(5)],
    shown: [0, 0, 5],
  },
]) {
  test(`a request has of its pictures ${name}`, () => {
    const counts = withRecentPictures(history).map(
      ({ content }) => (content as { type: string }[]).filter(({ type }) => type === 'image').length,
    );
    assert.deepEqual(counts, shown);
  });
}

/*
 * Checks that pictures move to the end of an unbroken run of tool results, and no further.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { Message } from '@earendil-works/pi-ai';
import { withPicturesLast } from './result-pictures.ts';

test('the pictures of parallel calls stand in the last of their results', () => {
  const result = (...types: string[]) =>
    ({ role: 'toolResult', content: types.map((type) => ({ type })) }) as unknown as Message;
  // The third result ends the run, so it gets both pictures; the first, left with nothing, gets a
  // text in their place.
  const history = [
    result('image'),
    result('text', 'image'),
    result('text'),
    { role: 'user', content: 'Go' } as Message,
  ];
  const seen = withPicturesLast([...history, result('image')]).map(({ content }) =>
    typeof content === 'string' ? content : String(content.map(({ type }) => type)),
  );
  assert.deepEqual(seen, ['text', 'text', 'text,image,image', 'Go', 'image']);
});

import assert from 'node:assert/strict';
import { test } from 'node:test';
import { nativeImageEngine } from './image-engine.ts';

const box = { x: 0, y: 0, width: 4, height: 3 }; // up to two pixels wider and higher than the bitmap
const line = { text: 'Hi', words: [{ text: 'Hi', box }] };
const answer = { width: 2, height: 1, rgba: new Uint8Array(8), json: JSON.stringify({ lines: [line], faces: [box] }) };

const analyze = (given: unknown) =>
  nativeImageEngine({ analyzeImage: async () => given }).analyze(new Uint8Array(1), 2048);
const found = (lines: unknown, faces: unknown = []) => ({ json: JSON.stringify({ lines, faces }) });

test('gives a sound answer, and none for bytes that are no image', async () => {
  const { json: _, ...bitmap } = answer;
  assert.deepEqual(await analyze(answer), { ...bitmap, lines: [line], faces: [box] });
  assert.equal(await analyze({ error: 'decode_failed' }), null);
});

const refused: { name: string; change: object; message: string | RegExp }[] = [
  { name: 'a failure', change: { error: 'no_memory' }, message: 'Image analysis is unavailable.' },
  { name: 'a broken width', change: { width: 1.5 }, message: 'Image analysis returned an invalid size.' },
  { name: 'a huge height', change: { height: 4097 }, message: 'Image analysis returned an invalid size.' },
  { name: 'missing pixels', change: { rgba: new Uint8Array(7) }, message: 'Image analysis returned invalid pixels.' },
  { name: 'pixels as a list', change: { rgba: Array(8).fill(0) }, message: 'Image analysis returned invalid pixels.' },
  { name: 'no findings', change: { json: undefined }, message: 'Image analysis returned an invalid result.' },
  { name: 'no face list', change: found([], null), message: 'Image analysis returned an invalid result.' },
  { name: 'findings cut off', change: { json: '{"lines":' }, message: /JSON/ },
  { name: 'a line without words', change: found([null]), message: 'Image analysis returned invalid words.' },
  {
    name: 'a text too long',
    change: found([{ text: 'a'.repeat(4097), words: [] }]),
    message: 'Image analysis returned invalid text.',
  },
  {
    name: 'a word without a box',
    change: found([{ text: 'Hi', words: [{ text: 'Hi' }] }]),
    message: 'Image analysis returned an invalid size.',
  },
  {
    name: 'a face outside',
    change: found([], [{ ...box, x: 3 }]),
    message: 'Image analysis returned an invalid size.',
  },
  {
    name: 'a face before the edge',
    change: found([], [{ ...box, y: -1 }]),
    message: 'Image analysis returned an invalid size.',
  },
];
for (const { name, change, message } of refused) {
  test(`refuses ${name}`, () => assert.rejects(analyze({ ...answer, ...change }), { message }));
}

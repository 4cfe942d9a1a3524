import assert from 'node:assert/strict';
import { test } from 'node:test';
import { type MarkdownBlock, markdownBlocks } from './markdown-blocks.ts';

const list = (...lines: string[]): MarkdownBlock => ({ kind: 'list', lines });
const paragraph = (...lines: string[]): MarkdownBlock => ({ kind: 'paragraph', lines });

const cases: { name: string; text: string; blocks: MarkdownBlock[] }[] = [
  {
    name: 'a list ends a paragraph and a line ends a list',
    text: 'Two things:\n- milk\n  * bread\nThat is all.',
    blocks: [paragraph('Two things:'), list('milk', 'bread'), paragraph('That is all.')],
  },
  {
    name: 'an empty line ends both',
    text: 'a\nb\n \nc\n\n- d\n\n- e',
    blocks: [paragraph('a', 'b'), paragraph('c'), list('d'), list('e')],
  },
  { name: 'every kind of line end counts', text: 'a\r\nb\rc', blocks: [paragraph('a', 'b', 'c')] },
  {
    name: 'a sign without words after it is text',
    text: '-\n- \n-5 degrees\n**bold**',
    blocks: [paragraph('-', '- ', '-5 degrees', '**bold**')],
  },
  { name: 'nothing has no blocks', text: '\n \n', blocks: [] },
];

for (const { name, text, blocks } of cases) {
  test(name, () => assert.deepEqual(markdownBlocks(text), blocks));
}

/*
 * Checks how the text of a message is cut into code, lists and paragraphs. Each entry of the table
 * is one test: a name, a text and the exact blocks expected of it, in order. Three small builders
 * keep the expected blocks short.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { type MarkdownBlock, markdownBlocks } from './markdown-blocks.ts';

/**
 * Takes the items without their signs: `- milk` is expected as `milk`.
 */
const list = (...lines: string[]): MarkdownBlock => ({ kind: 'list', lines });
/**
 * Takes the lines between the fences, not the fences themselves.
 */
const code = (...lines: string[]): MarkdownBlock => ({ kind: 'code', lines });
const paragraph = (...lines: string[]): MarkdownBlock => ({ kind: 'paragraph', lines });

/**
 * In the indented case the fence stands two spaces in, so `    b` keeps two of its four spaces.
 * The empty line has nothing to cut and stays empty.
 */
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
  {
    name: 'code keeps its lines as they are',
    text: 'Run:\n```yaml\na:\n  - b\n\n  - c **d**\n```\nand\n```\ne\n```\n```\nf\n```',
    blocks: [paragraph('Run:'), code('a:', '  - b', '', '  - c **d**'), paragraph('and'), code('e'), code('f')],
  },
  {
    name: 'code below an item is not indented as a whole',
    text: '- run\n  ```py\n  if a:\n\n    b\n  ```\n- stop',
    blocks: [list('run'), code('if a:', '', '  b'), list('stop')],
  },
  {
    name: 'code may hold other code, and its end may still be to come',
    text: '````md\n```\na\n```\n\n``',
    blocks: [code('```', 'a', '```', '', '``')],
  },
  { name: 'code within a line is text', text: '```a``` b', blocks: [paragraph('```a``` b')] },
  { name: 'nothing has no blocks', text: '\n \n', blocks: [] },
];

for (const { name, text, blocks } of cases) {
  test(name, () => assert.deepEqual(markdownBlocks(text), blocks));
}

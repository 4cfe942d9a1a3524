/*
 * Runs a table of messages through `conversationTitle`, with one named test for each row.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { conversationTitle } from './conversation-title.ts';

/**
 * In the last row a cut at 60 code units would split the first emoji after its first half. That
 * half is dropped, which leaves 59 letters.
 */
const cases: { name: string; message: string; title: string }[] = [
  { name: 'white space becomes single spaces', message: ' Plan\n\n my\ttrip ', title: 'Plan my trip' },
  { name: 'a file alone', message: 'Attached file: a.txt at /files/a.txt', title: 'a.txt' },
  { name: 'control characters only', message: '\u0001\u0002', title: 'New chat' },
  { name: 'a long word is cut', message: 'a'.repeat(70), title: 'a'.repeat(60) },
  { name: 'a long text ends between words', message: `${'a'.repeat(50)} ${'b'.repeat(20)}`, title: 'a'.repeat(50) },
  { name: 'no half character', message: `${'a'.repeat(59)}😀😀`, title: 'a'.repeat(59) },
];

for (const { name, message, title } of cases) test(name, () => assert.equal(conversationTitle(message), title));

import assert from 'node:assert/strict';
import { test } from 'node:test';
import { attachmentLine, splitAttachments } from './attachments.ts';

const a = { name: 'a.pdf', path: '/references/attachments/1/a.pdf' };
const b = { name: 'b at c.png', path: '/references/attachments/2/b at c.png' };

const cases: { name: string; message: string; text: string; files: (typeof a)[] }[] = [
  {
    name: 'lines at the end are files in their order',
    message: `Look\n\n${attachmentLine(a)}\n${attachmentLine(b)}`,
    text: 'Look',
    files: [a, b],
  },
  { name: 'a message may hold files only', message: attachmentLine(a), text: '', files: [a] },
  {
    name: 'a line further up is text',
    message: `${attachmentLine(a)}\n and \n${attachmentLine(b)}`,
    text: `${attachmentLine(a)}\n and`,
    files: [b],
  },
  {
    name: 'with carriage returns only the last line can be a file',
    message: `Look\r\n${attachmentLine(a)}\r\n${attachmentLine(b)}`,
    text: `Look\r\n${attachmentLine(a)}`,
    files: [b],
  },
];

for (const { name, message, text, files } of cases) {
  test(name, () => assert.deepEqual(splitAttachments(message), { text, files }));
}

const plain = [
  ` Look\n${attachmentLine(a)}\n`,
  'Attached file: a.pdf at /b.pdf',
  'Attached file: x/a at /x/a',
  'Attached file:  at /a',
  'Attached file: a at a',
  'attached file: a at /a',
  'Attached file: a',
  '',
];

for (const text of plain) {
  test(`no file in ${JSON.stringify(text)}`, () => assert.deepEqual(splitAttachments(text), { text, files: [] }));
}

/*
 * Checks that text which a model adds to a file is stored in the encoding the file already has, or
 * refused. withTextWrites wraps a small fs_write that asks for approval and then writes to a test
 * disk. A table of cases drives one test per row, which stores a file as bytes, adds text through
 * the wrapped tool and compares the bytes on the disk. The cases share that disk, so their paths
 * and request keys differ.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { HostTool } from '../../capabilities/harness/index.ts';
import type { ApprovalRequest } from '../../platform/interactions/index.ts';
import { createTestDisk } from '../../platform/vfs/testing.ts';
import { jsonResult } from './json-result.ts';
import { withTextWrites } from './text-writes.ts';

const { disk } = createTestDisk();
/**
 * Approval is asked with the arguments that reach the inner tool, so the test can tell whether the
 * wrapper shows the user the model's own call.
 */
const execute: HostTool['tool']['execute'] = async (_callId, args, _onUpdate, { interactions }) => {
  await interactions?.approve({ args } as ApprovalRequest);
  return jsonResult(disk.write('notes', args));
};
const host = { actions: [], tool: { name: 'fs_write', label: '', description: '', parameters: {}, execute } };
const { tool } = withTextWrites(new Map([['fs_write', host]]), disk).get('fs_write')!;

const REFUSED = 'This text does not fit into the encoding of the file. Write the file anew as a whole.';
const utf16 = (text: string) => Buffer.from(text, 'utf16le');
const latin = (text: string) => Buffer.from(text, 'latin1');
const russian = Buffer.from([0xc8, 0xe2, 0xe0, 0xed, 0x0a]); // in windows-1251
/**
 * A case without a result must be refused and leave the file as it was. Without an offset the text
 * goes to the end of the file; offset 4 lies inside the 12 bytes of its UTF-16 file.
 */
const cases: { name: string; file: Buffer; added: string; offset?: number; result?: Buffer }[] = [
  { name: 'UTF-8', file: Buffer.from('Größe\n'), added: 'Иван\n', result: Buffer.from('Größe\nИван\n') },
  { name: 'windows-1252', file: latin('Größe\n'), added: 'Köln 5 €\n', result: latin('Größe\nKöln 5 \x80\n') },
  { name: 'windows-1252, without its letters', file: latin('Größe\n'), added: 'Иван\n' },
  { name: 'UTF-16', file: utf16('\ufeffИван\n'), added: 'Köln\n', result: utf16('\ufeffИван\nKöln\n') },
  {
    name: 'UTF-16, the high byte first',
    file: utf16('\ufeffИван\n').swap16(),
    added: 'Köln\n',
    result: utf16('\ufeffИван\nKöln\n').swap16(),
  },
  { name: 'UTF-16, not at its end', file: utf16('\ufeffИван\n'), added: 'Köln\n', offset: 4 },
  {
    name: 'a mail that is shown decoded',
    file: latin('Content-Transfer-Encoding: base64\n\nS8O2bG4=\n'),
    added: 'Ivan\n',
  },
  { name: 'an unknown encoding', file: russian, added: 'Иван\n' },
  { name: 'an unknown encoding, in plain letters', file: russian, added: 'Ivan\n', result: latin('Èâàí\nIvan\n') },
];

for (const [index, { name, file, added, offset = file.length, result }] of cases.entries()) {
  test(`a model adds to a text in ${name}`, async () => {
    const path = `/apps/${index}`;
    const whole = { path, content: file.toString('base64'), encoding: 'base64', expectedRevision: null } as const;
    const { entry } = disk.write('notes', { ...whole, requestKey: `${path} whole` });
    const place = { path, offset, truncate: false, expectedRevision: entry!.revision };
    const args = { ...place, content: added, requestKey: `${path} added` };
    const shown: unknown[] = [];
    const approve = async (request: ApprovalRequest) => {
      shown.push(request.args);
      return 'approved' as const;
    };
    const context = { interactions: { ask: assert.fail, approve } };
    // The first write makes a UTF-16 file longer, so on a repeat the offset is no longer its end.
    // The repeat still passes, because the revision has moved on as well, and the same request key
    // brings back the first result.
    const write = () => tool.execute('call', args, () => {}, context, undefined, { abortSignal: undefined });
    if (!result) await assert.rejects(write(), { message: REFUSED });
    else assert.deepEqual(await write(), await write()); // a repeated call changes nothing
    // The user sees plain text both times, not its base64 form. A refused text asks for no
    // approval, since the wrapper throws before it calls the tool.
    assert.deepEqual(shown, result ? [args, args] : []);
    const { content } = disk.read({ path, encoding: 'base64' });
    assert.equal(content, (result ?? file).toString('base64'));
  });
}

import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { HostTool } from '../../capabilities/harness/index.ts';
import { createTestDisk } from '../../platform/vfs/testing.ts';
import { withAttachedReads } from './attached-reads.ts';

const attached = '/references/attachments/1/notes.txt';
/**
 * Listed among the attachments of the chat below, yet outside their folder, so being listed is not
 * enough.
 */
const pasted = '/apps/diary/notes.txt';
const { disk } = createTestDisk();
disk.mount('/references');
disk.mkdir('ui', { path: '/references/attachments/1', parents: true, requestKey: 'folder' });
disk.write('ui', { path: attached, content: 'The notes\nof Avery', expectedRevision: null, requestKey: 'file' });

/**
 * "The notes" takes offsets 0 to 8 and the newline 9, so offset 10 starts a line and 3 does not.
 * Both 10,000 and 65,534 lie past the end, but only the latter counts as the start of a piece.
 */
const cases = [
  { name: 'a file that they attached', path: attached, isAsked: false },
  { name: 'another attached file', path: '/references/attachments/2/notes.txt', isAsked: true },
  { name: 'a file that a pasted text names like an attached one', path: pasted, isAsked: true },
  { name: 'a file attached to another chat', path: attached, chat: 'two', isAsked: true },
  { name: 'the bytes of an attached file', path: attached, rest: { encoding: 'base64' }, isAsked: true },
  { name: 'a few letters of an attached file', path: attached, rest: { length: 3 }, isAsked: true },
  { name: 'the middle of a word in it', path: attached, rest: { offset: 3 }, isAsked: true },
  { name: 'the next piece of a long one', path: attached, rest: { offset: 65_534 }, isAsked: false },
  { name: 'the next line of one with long lines', path: attached, rest: { offset: 10 }, isAsked: false },
  { name: 'what comes after its end', path: attached, rest: { offset: 10_000 }, isAsked: true },
  { name: 'a change of an attached file', tool: 'fs_write', path: attached, isAsked: true },
];
for (const { name, tool = 'fs_read', path, rest, chat = 'one', isAsked } of cases) {
  test(`the user is ${isAsked ? '' : 'not '}asked for ${name}`, async () => {
    let asked = 0;
    const approve = async () => {
      asked++;
      return 'approved' as const;
    };
    const execute: HostTool['tool']['execute'] = async (_callId, _args, _onUpdate, { interactions }) => {
      // Both approve functions answer the same, so only the counter tells who was asked.
      assert.equal(await interactions!.approve({} as never), 'approved');
      return { content: [], details: {} };
    };
    const host = { actions: [], tool: { name: tool, label: '', description: '', parameters: {}, execute } };
    // Chat "two" has no attachments, so the same path is asked for there.
    const attachments = (id: string) => (id === 'one' ? [attached, pasted] : []).map((it) => ({ name: '', path: it }));
    const tools = withAttachedReads(new Map([[tool, host]]), { current: { attachments } }, disk);
    const context = { interactions: { approve, ask: assert.fail }, phoneChat: { workspaceKey: `chat/${chat}` } };
    await tools
      .get(tool)!
      .tool.execute('call', { path, ...rest }, () => {}, context, undefined, { abortSignal: undefined });
    assert.equal(asked, isAsked ? 1 : 0);
  });
}

/*
 * Checks which attached file a form gets as resume and as cover letter, judged by file names in
 * several languages and spellings. Each case writes its files to a test disk, and a stub of the
 * upload tool catches the lendFile function that AttachedDocuments passes to it. The test then
 * calls that function directly and compares the name of the copy.
 */
import assert from 'node:assert/strict';
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { basename, join } from 'node:path';
import { after, test } from 'node:test';
import type { LendFile } from '../../capabilities/forms/index.ts';
import type { HostTool } from '../../capabilities/harness/index.ts';
import { createTestDisk } from '../../platform/vfs/testing.ts';
import { chatWorkspaceKey } from '../../shared/workspace-contracts.ts';
import { AttachedDocuments } from './attached-documents.ts';

const folder = mkdtempSync(join(tmpdir(), 'attached-'));
after(() => rmSync(folder, { recursive: true, force: true }));

/**
 * Expected when several different names remain after letters and text files are set aside. Max.pdf
 * and Newsletter.pdf are two, as 'letter' inside a longer word does not count; two files both
 * called Max.pdf are one name.
 */
const UNCLEAR = /Several attached files could be the resume/;
/** The names of the files that a form gets, which were attached in this order. */
const cases: { attached: string[]; resume?: string | RegExp; letter?: string }[] = [
  { attached: ['Lebenslauf.pdf', 'Anschreiben_Max.pdf'], resume: 'Lebenslauf.pdf', letter: 'Anschreiben_Max.pdf' },
  { attached: ['Max_CV2.pdf', 'Lettre_de_motivation.pdf'], resume: 'Max_CV2.pdf', letter: 'Lettre_de_motivation.pdf' },
  { attached: ['Re\u0301sume\u0301.pdf', 'Transcript.pdf'], resume: 'Re\u0301sume\u0301.pdf' },
  { attached: ['Resumé.pdf', 'CoverLetter.docx', 'Discovery.pdf'], resume: 'Resumé.pdf', letter: 'CoverLetter.docx' },
  { attached: ['Max.pdf', 'Max.pdf', 'Letter.pdf', 'Pasted text.txt'], resume: 'Max.pdf', letter: 'Letter.pdf' },
  { attached: ['MaxCV.pdf', 'MotivationLetter.pdf'], resume: 'MaxCV.pdf', letter: 'MotivationLetter.pdf' },
  {
    attached: ['Lebenslauf_und_Anschreiben.pdf'],
    resume: 'Lebenslauf_und_Anschreiben.pdf',
    letter: 'Lebenslauf_und_Anschreiben.pdf',
  },
  { attached: ['Max.pdf', 'Newsletter.pdf'], resume: UNCLEAR },
];

for (const { attached, resume, letter } of cases) {
  test(`a form gets the right ones of ${attached.join(', ')}`, async () => {
    const lendFile = await lender(attached);
    if (resume instanceof RegExp) await assert.rejects(lendFile('resume', ''), { message: resume });
    else assert.equal(basename((await lendFile('resume', '')) ?? ''), resume);
    // When no letter fits, lendFile gives undefined, and both sides become an empty string.
    assert.equal(basename((await lendFile('cover_letter', '')) ?? ''), letter ?? '');
  });
}

/** What the tool that uploads gets in a chat with these files. */
async function lender(names: string[]): Promise<LendFile> {
  const { disk } = createTestDisk();
  // Each file gets a folder of its own, so that one name can be attached twice.
  const files = names.map((name, index) => {
    const path = `/apps/${index}/${name}`;
    disk.mkdir('chat', { path: `/apps/${index}`, requestKey: `folder ${index}` });
    disk.write('chat', { path, content: name, expectedRevision: null, requestKey: path });
    return { name, path };
  });
  // The cases list files in the order of attaching, but the chat hands them over newest first, and
  // the search takes the first that fits.
  const documents = new AttachedDocuments({
    folder,
    files: disk,
    chat: { current: { attachments: () => files.toReversed() } },
    dispatcher: {
      call: async ({ args }) => ({ ok: true, result: { entry: disk.stat((args as { path: string }).path) } }),
    },
  });
  let lent: unknown;
  const execute: HostTool['tool']['execute'] = async (_callId, _args, _onUpdate, { lendFile }) => {
    lent = lendFile;
    return { content: [], details: {} };
  };
  const tool = { name: 'upload_files', label: '', description: '', parameters: {}, execute };
  const upload = documents.lentTo(new Map([[tool.name, { actions: [], tool }]])).get(tool.name)!.tool;
  // Without a page address the approval prompt would stay as it is; the fake dispatcher never asks
  // anyway.
  const phoneChat = { workspaceKey: chatWorkspaceKey('1'), browser: { addressOfCall: () => undefined } };
  await upload.execute('call', {}, () => {}, { phoneChat }, undefined, { abortSignal: undefined });
  return lent as LendFile;
}

import { rmSync } from 'node:fs';
import { mkdir, mkdtemp, writeFile } from 'node:fs/promises';
import { extname, join } from 'node:path';
import { COVER_LETTER, type LendFile, RESUME } from '../../capabilities/forms/index.ts';
import type { HostTool } from '../../capabilities/harness/index.ts';
import { CHAT_APP_ID, type ChatService } from '../../platform/chat/index.ts';
import type { Confirm, DesktopDispatcher } from '../../platform/ingress/ipc/index.ts';
import type { VirtualFileSystem } from '../../platform/vfs/index.ts';
import type { AttachedFile } from '../../shared/chat/attachments.ts';
import type { Late } from '../../shared/late.ts';
import type { VfsEntry } from '../../shared/sdk/index.ts';
import { parseWorkspaceKey } from '../../shared/workspace-contracts.ts';
import { approval } from './entry-tool.ts';
import { chatRunOf } from './phone-chat/chat-run.ts';

const UPLOAD = 'upload_files';
const MEDIA_TYPES: ReadonlyMap<string, string> = new Map([
  ['.pdf', 'application/pdf'],
  ['.doc', 'application/msword'],
  ['.docx', 'application/vnd.openxmlformats-officedocument.wordprocessingml.document'],
  ['.odt', 'application/vnd.oasis.opendocument.text'],
  ['.rtf', 'application/rtf'],
  ['.txt', 'text/plain'],
]);
/** What people in a hurry call the file of a cover letter. */
const SHORT_LETTER = /\b(?:cover|letter)\b/i;
const UNCLEAR =
  'Several attached files could be the resume. Ask the user to attach it again with "resume" in its name, then call this again.';

interface DocumentsDeps {
  /** For the copies, and nothing else. */
  folder: string;
  chat: Late<Pick<ChatService, 'attachments'>>;
  dispatcher: Pick<DesktopDispatcher, 'call'>;
  files: Pick<VirtualFileSystem, 'pieces'>;
}

/**
 * Gives web pages the resume and the cover letter that the user attached to a chat. A page reads a file only when its
 * form is sent, which the user may do long after the run, so the copies stay until the program ends.
 */
export class AttachedDocuments {
  readonly #deps: DocumentsDeps;

  constructor(deps: DocumentsDeps) {
    this.#deps = deps;
    this.clear(); // a kill leaves them behind
  }

  /** The tools, of which the one that uploads files now has these. */
  lentTo(tools: Map<string, HostTool>): Map<string, HostTool> {
    const upload = tools.get(UPLOAD);
    if (!upload) return tools;
    const execute: HostTool['tool']['execute'] = (callId, params, onUpdate, context, invocation, options) => {
      const run = chatRunOf(context);
      const ask = approval(callId, context.interactions, {
        name: UPLOAD,
        summary: 'Read this attached file to upload it to the page?',
      });
      const page = run?.browser.addressOfCall();
      const confirm: Confirm = (prompt, signal) =>
        ask(page ? { ...prompt, args: { ...(prompt.args as object), page } } : prompt, signal);
      const lendFile = run && this.#lender(parseWorkspaceKey(run.workspaceKey).item, confirm, options.abortSignal);
      return upload.tool.execute(callId, params, onUpdate, { ...context, lendFile }, invocation, options);
    };
    return new Map([...tools, [UPLOAD, { ...upload, tool: { ...upload.tool, execute } }]]);
  }

  clear(): void {
    rmSync(this.#deps.folder, { recursive: true, force: true });
  }

  /** The user is asked each time, also where the chat may read files: this one goes to a website, and may be another. */
  #lender(conversationId: string, confirm: Confirm, signal: AbortSignal | undefined): LendFile {
    const { chat, dispatcher } = this.#deps;
    return async (kind, accept) => {
      const document = findDocument(chat.current?.attachments(conversationId) ?? [], kind, accept);
      if (!document) return undefined;
      const stat = { name: 'fs.stat', args: { path: document.path } };
      const request = { bridge: 'cap', appId: CHAT_APP_ID, ...stat, asksFirst: true } as const;
      const answer = await dispatcher.call(request, confirm, signal);
      if (!answer.ok) throw new Error(answer.message ?? answer.code);
      const { entry } = answer.result as { entry: VfsEntry | null };
      return entry?.kind === 'file' ? this.#copy(document, entry.revision) : undefined;
    };
  }

  /** Each time a new one: a page refuses to send a file that was written since it got it. */
  async #copy({ name, path }: AttachedFile, revision: string): Promise<string> {
    const { folder, files } = this.#deps;
    try {
      await mkdir(folder, { recursive: true, mode: 0o700 });
      const copy = join(await mkdtemp(join(folder, 'file-')), name);
      await writeFile(copy, files.pieces(path, revision));
      return copy;
    } catch (error) {
      throw new Error('the attached file could not be copied', { cause: error }); // the model must not read its path
    }
  }
}

/**
 * The newest that fits. A resume need not be called so if no other file could be it, but then it is no text file: long
 * pasted text becomes one.
 */
function findDocument(attached: readonly AttachedFile[], kind: string, accept: string): AttachedFile | undefined {
  const fitting = attached.filter(({ name }) => isAccepted(extname(name).toLowerCase(), accept));
  // One file can be both.
  const letters = fitting.filter(isLetter);
  const resumes = fitting.filter(({ name }) => RESUME.test(wordsOf(name)));
  if (kind === 'cover_letter') return letters.find((it) => !resumes.includes(it)) ?? letters[0];
  const resume = resumes.find((it) => !letters.includes(it)) ?? resumes[0];
  if (resume) return resume;
  const unnamed = fitting.filter((it) => !letters.includes(it) && !/\.txt$/i.test(it.name));
  if (new Set(unnamed.map(({ name }) => name)).size > 1) throw new Error(UNCLEAR);
  return unnamed[0];
}

function isLetter({ name }: AttachedFile): boolean {
  const words = wordsOf(name);
  return COVER_LETTER.test(words) || SHORT_LETTER.test(words);
}

/** Some systems keep an accent in a file's name as a character of its own, and some people begin each word with a capital. */
function wordsOf(name: string): string {
  const letters = name.normalize('NFC').replace(/[^\p{L}]+/gu, ' ');
  return letters.replace(/(?<=\p{Ll})(?=\p{Lu})/gu, ' ');
}

/** `accept`: as a file input lists what it takes, which is anything if the list is empty. */
function isAccepted(ending: string, accept: string): boolean {
  const type = MEDIA_TYPES.get(ending);
  if (!type) return false;
  const accepted = accept.toLowerCase().match(/[^\s,]+/g) ?? [];
  const fitting = [ending, type, type.replace(/\/.*/, '/*'), '*/*'];
  return accepted.length === 0 || accepted.some((it) => fitting.includes(it));
}

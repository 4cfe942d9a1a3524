import { copyFile, link, mkdir, rename, rm, writeFile } from 'node:fs/promises';
import { basename, dirname, join, parse } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import type { Protocol as Devtools } from 'devtools-protocol';
import type { Download } from '../../types.ts';
import type { PageNotice, PagePlace, Protocol, ProtocolEvent } from '../contract.ts';
import { downloadsFolder } from '../desktop/downloads-folder.ts';
import { showInFolder } from '../desktop/external.ts';
import { type Questions, siteName } from './questions.ts';

const NOTICE_MS = 10_000;
/** What disks take. A title in Russian or Chinese is often longer. */
const MAX_NAME_BYTES = 255;
const MAX_EXTENSION = 20;

export interface DownloadsParts {
  protocol: Protocol;
  place: PagePlace;
  questions: Questions;
  /** Whether the user has touched the page just now. */
  isTouched: () => Promise<unknown>;
  /** Whether it has shown nothing yet. */
  isEmpty: () => boolean;
  /** Whether the user has opened it from a page that they see, and waits for what it loads first. */
  isAwaited: () => boolean;
  closePage: () => void;
  tell: (download: Download) => void;
}

/**
 * Files that a page wants to save. They arrive in a folder of the engine's and go to the user's own once they are
 * complete. A page that nobody sees saves nothing meanwhile.
 */
export class Downloads {
  readonly #parts: DownloadsParts;
  /** Whether the page has had its one download without a touch. */
  #hasSaved = false;
  /** Whether the newest document was asked for by a click, which then counts no longer as a touch of the page. */
  #isClicked = false;
  /** What the user says to more from the document that is shown. */
  #maySaveMore: Promise<boolean> | null = null;

  constructor(parts: DownloadsParts) {
    this.#parts = parts;
  }

  /** For a page to which the program goes. One that goes on by itself, or loads itself anew, has had its download. */
  allowOne(): void {
    this.#hasSaved = false;
  }

  async allows(url: string): Promise<boolean> {
    const { questions, isEmpty, isAwaited, tell } = this.#parts;
    if (!questions.isSeen && !(isEmpty() && isAwaited())) {
      tell({ url, name: '', state: 'waiting' });
      // A new tab for a file is often seen only after its address has been tried.
      if (isEmpty()) questions.missedUrl = url;
      if (isEmpty()) return false;
      await questions.whenSeen(); // they may look elsewhere until a slow site has the file
    }
    const isFirst = !this.#hasSaved;
    this.#hasSaved = true;
    const isClicked = this.#isClicked;
    this.#isClicked = false; // one click is for one file
    if (isFirst || isClicked || (await this.#parts.isTouched())) return true;
    tell({ url, name: '', state: 'waiting' });
    this.#maySaveMore ??= this.#askForMore(url);
    const maySave = await this.#maySaveMore;
    if (!maySave) tell({ url, name: '', state: 'failed' });
    return maySave;
  }

  /** An event of the page's session or of that of one of its frames. */
  handle({ method, params }: ProtocolEvent): void {
    if (method === 'Page.downloadWillBegin') this.#begin(params);
    if (method === 'Network.requestWillBeSent' && params.type === 'Document') {
      this.#isClicked = Boolean(params.hasUserGesture);
    }
    if (method === 'Page.frameNavigated' && !params.frame.parentId) {
      this.#maySaveMore = null;
      this.#isClicked = false; // the click was for this page
    }
  }

  async #askForMore(url: string): Promise<boolean> {
    const box = {
      kind: 'question' as const,
      title: 'Save more files?',
      message: `${siteName(url)} wants to save several files on this computer.`,
      buttons: ['Refuse', 'Allow'],
      defaultId: 1,
      cancelId: 0,
    };
    return (await this.#parts.questions.ask(box)).button === 1;
  }

  /** A window that was only opened for the file has done its work. Its opener tells of the file. */
  #begin(begun: Devtools.Page.DownloadWillBeginEvent): void {
    const { place, isEmpty, closePage } = this.#parts;
    const { opener } = place;
    if (!opener || !isEmpty()) void this.#follow(begun, place.openNotice());
    else {
      void this.#follow(begun, opener.openNotice());
      closePage();
    }
  }

  /** To its end, also when the page is closed before. */
  async #follow(
    { guid, url, suggestedFilename }: Devtools.Page.DownloadWillBeginEvent,
    notice: PageNotice,
  ): Promise<void> {
    const { protocol, tell } = this.#parts;
    const name = basename(suggestedFilename);
    tell({ url, name, state: 'saving' });
    let isCancelled = false;
    const cancel = () => {
      isCancelled = true;
      protocol.send('Browser.cancelDownload', { guid }).catch(() => {}); // it has just ended
    };
    notice.say(`Saving ${name}`, 'Cancel', cancel);
    const arrived = await this.#arrival(guid, (percent) =>
      notice.say(`Saving ${name}: ${percent} %`, 'Cancel', cancel),
    );
    if (arrived || !isCancelled) {
      try {
        if (!arrived) throw new Error('the site or the disk has cut it off');
        const path = await putInto(downloadsFolder(), name, arrived);
        notice.say(`${basename(path)} is in your Downloads folder.`, 'Show', () => showInFolder(path));
        tell({ url, name: basename(path), state: 'saved' });
      } catch {
        notice.say(`${name} could not be saved in your Downloads folder.`);
        tell({ url, name, state: 'failed' });
      }
      if (arrived) await rm(arrived, { force: true }).catch(() => {}); // the next start empties the folder
      await sleep(NOTICE_MS, null, { ref: false });
    } else tell({ url, name, state: 'failed' });
    notice.close();
  }

  /** Settles with the path of the complete file, or null when it ended before. */
  #arrival(guid: string, onProgress: (percent: number) => void): Promise<string | null> {
    let told = 0;
    return new Promise((resolve) => {
      const undo = this.#parts.protocol.listen(undefined, ({ method, params }) => {
        if (method !== 'Browser.downloadProgress' || params.guid !== guid) return;
        if (params.state === 'inProgress') {
          const percent = Math.floor((params.receivedBytes / params.totalBytes) * 100 || 0);
          if (percent > told && percent < 100) onProgress(percent);
          told = percent;
        } else {
          undo();
          resolve(params.state === 'completed' ? params.filePath! : null);
        }
      });
    });
  }
}

/** Under this name, or a numbered one where a file has it already. Gives the path. */
async function putInto(folder: string, name: string, file: string): Promise<string> {
  await mkdir(folder, { recursive: true });
  const { ext } = parse(name);
  const extension = ext.length > MAX_EXTENSION ? '' : ext;
  const stem = name.slice(0, name.length - extension.length);
  for (let number = 0; ; number++) {
    const path = join(folder, fittingName(stem, (number === 0 ? '' : ` (${number})`) + extension));
    try {
      // A second name for the file takes neither time nor space. On another disk it has to be copied.
      await link(file, path).catch((error) => {
        if (isTaken(error)) throw error;
        return copyWhole(file, path);
      });
      return path;
    } catch (error) {
      if (!isTaken(error)) throw error;
    }
  }
}

function fittingName(stem: string, end: string): string {
  const characters = [...stem.slice(0, MAX_NAME_BYTES)];
  while (characters.length > 1 && Buffer.byteLength(characters.join('') + end) > MAX_NAME_BYTES) characters.pop();
  return characters.join('') + end;
}

/** An empty file keeps the name until the copy is whole: half a file must not look like all of it when the program ends. */
async function copyWhole(file: string, path: string): Promise<void> {
  await writeFile(path, '', { flag: 'wx' });
  const part = join(dirname(path), `${basename(file)}.part`);
  try {
    await copyFile(file, part);
    await rename(part, path);
  } catch (error) {
    await Promise.all([part, path].map((it) => rm(it, { force: true })));
    throw error;
  }
}

function isTaken(error: unknown): boolean {
  return (error as NodeJS.ErrnoException).code === 'EEXIST';
}

import { ATTACHMENTS_FOLDER } from '../../../shared/chat/attachments.ts';
import { Listeners } from '../../../shared/listeners.ts';
import type { ImageCheckResult } from '../../../shared/platform-contracts/image-check.ts';
import { PICTURE_LIMIT_BYTES } from '../../../shared/size-limits.ts';
import { EntryError } from '../../registry/index.ts';
import { attestCheckedImage, type ImagePart } from '../../tool-base/index.ts';
import { drawBars, encodePng, halved } from './bitmap.ts';
import type { ImageAnalysis, ImageEngine, ImageWord } from './image-engine.ts';
import { nameInitials, privateChanges, redactLines } from './private-words.ts';

const IMAGE_CHECK_MAX_BYTES = 4 * 1024 * 1024;
const MAX_SIDE = 2048;
const KEEP = 16;

export interface ImageCheckDeps {
  /** Null where this computer has none. */
  engine: ImageEngine | null;
  /** Null when the path is no file. */
  stat(path: string): { revision: string; size: number } | null;
  read(path: string, revision: string): Uint8Array | Promise<Uint8Array>;
  /** Gives the text with private values replaced by placeholders. */
  detect(text: string): string | Promise<string>;
}

interface Outcome {
  result: ImageCheckResult;
  /** The PNG as base64, once the image is ready. */
  masked?: string;
}

interface CheckedFile extends Outcome {
  settled: Promise<ImageCheckResult>;
}

/**
 * Covers private words and faces in attached images, on this computer. Only the covered copy may go to a model. Copies
 * are held in memory alone, one for each revision of a file.
 */
export class ImageCheckService {
  readonly #deps: ImageCheckDeps;
  readonly #files = new Map<string, CheckedFile>();
  readonly #changes = new Listeners<string>();

  constructor(deps: ImageCheckDeps) {
    this.#deps = deps;
  }

  /** Gives the final result. Calls for the same revision share one check. */
  async check(path: string): Promise<ImageCheckResult> {
    if (!path.startsWith(`${ATTACHMENTS_FOLDER}/`) || path.includes('/../')) {
      throw new EntryError('invalid_args', 'Only attached files are checked.');
    }
    const file = this.#deps.stat(path);
    if (!file) throw new EntryError('not_found');
    const key = fileKey(path, file.revision);
    return (this.#files.get(key) ?? this.#start(key, path, file)).settled;
  }

  /** Null before the check of the file's current revision starts. */
  status(path: string): ImageCheckResult | null {
    return this.#current(path)?.result ?? null;
  }

  masked(path: string): { data: string; mimeType: 'image/png' } | null {
    const data = this.#current(path)?.masked;
    return data === undefined ? null : { data, mimeType: 'image/png' };
  }

  /** The covered copy, marked as one that a model may see. */
  image(path: string): ImagePart | null {
    const masked = this.masked(path);
    return masked && attestCheckedImage({ type: 'image', ...masked });
  }

  /** The listener hears the path when a check starts and when it settles. */
  onChange(listener: (path: string) => void): () => void {
    return this.#changes.listen(listener);
  }

  #current(path: string): CheckedFile | undefined {
    const file = this.#deps.stat(path);
    return file ? this.#files.get(fileKey(path, file.revision)) : undefined;
  }

  #start(key: string, path: string, file: { revision: string; size: number }): CheckedFile {
    const { promise, resolve } = Promise.withResolvers<ImageCheckResult>();
    const checked: CheckedFile = { result: withoutFindings('checking'), settled: promise };
    this.#files.set(key, checked);
    if (this.#files.size > KEEP) this.#files.delete(this.#files.keys().next().value!);

    const settle = (outcome: Outcome) => {
      Object.assign(checked, outcome);
      resolve(outcome.result);
      this.#changes.emit(path);
    };
    void this.#analyze(path, file)
      .catch(() => failed('failed'))
      .then(settle);
    this.#changes.emit(path);
    return checked;
  }

  async #analyze(path: string, { revision, size }: { revision: string; size: number }): Promise<Outcome> {
    const { engine, read, detect } = this.#deps;
    if (size > IMAGE_CHECK_MAX_BYTES) return failed('too_large');
    if (!engine) return failed('unavailable');
    const analysis = await engine.analyze(await read(path, revision), MAX_SIDE);
    if (!analysis) return failed('not_image');

    const { width, height, rgba, lines, faces } = analysis;
    const { details, words } = await findPrivateWords(lines, detect);
    const pixels = Buffer.from(rgba);
    drawBars(pixels, width, height, [...Array.from(words, (word) => word.box), ...(faces ?? [])]);
    let png = await encodePng(pixels, width, height);
    if (png.length > PICTURE_LIMIT_BYTES) {
      png = await encodePng(halved(pixels, width, height), width >> 1, height >> 1);
    }
    return {
      result: {
        state: 'ready',
        hiddenText: details,
        hiddenFaces: faces?.length ?? 0,
        facesChecked: faces !== undefined,
      },
      masked: png.toString('base64'),
    };
  }
}

async function findPrivateWords(
  lines: ImageAnalysis['lines'],
  detect: ImageCheckDeps['detect'],
): Promise<{ details: number; words: Set<ImageWord> }> {
  const texts = lines.map((line) => line.words.map((word) => word.text));
  const redacted = await redactLines(
    texts.map((words) => words.join(' ')),
    detect,
  );
  const covered = new Set<ImageWord>();
  const avatars = new Set<string>();
  let details = 0;
  for (const [index, { words }] of lines.entries()) {
    for (const change of privateChanges(texts[index]!, redacted[index]!)) {
      details++;
      for (const word of change.words) covered.add(words[word]!);
      const initials = nameInitials(change, texts[index]!);
      if (initials) avatars.add(initials);
    }
  }
  for (const word of lines.flatMap((line) => line.words)) {
    if (!avatars.has(word.text) || covered.has(word)) continue;
    details++;
    covered.add(word);
  }
  return { details, words: covered };
}

function fileKey(path: string, revision: string): string {
  return `${path}\0${revision}`;
}

function failed(reason: ImageCheckResult['reason']): Outcome {
  return { result: { ...withoutFindings('failed'), reason } };
}

function withoutFindings(state: ImageCheckResult['state']): ImageCheckResult {
  return { state, hiddenText: 0, hiddenFaces: 0, facesChecked: false };
}

import { createHash } from 'node:crypto';
import { type PhoneEntryTypes, scopedRequestKey } from '../../platform/ingress/remote/index.ts';
import { EntryError } from '../../platform/registry/index.ts';
import type { VirtualFileSystem } from '../../platform/vfs/index.ts';
import { ATTACHMENTS_FOLDER } from '../../shared/chat/attachments.ts';
import { endsWithin } from '../../shared/ends-within.ts';
import type { ImageCheckResult } from '../../shared/platform-contracts/image-check.ts';

const CHECK_MS = 20_000;
/** From which minor version a phone hears of the check of an image. */
const CHECKS_SINCE = 9;
const IMAGE = /\.(?:png|jpe?g|webp|gif)$/i;

type Args = PhoneEntryTypes['chat.upload']['args'];
type Result = PhoneEntryTypes['chat.upload']['result'];

interface UploadDeps {
  files: Pick<VirtualFileSystem, 'mkdir' | 'write' | 'pieces'>;
  images: { check(path: string): Promise<ImageCheckResult> };
  /** How long an answer waits for the check of an image. */
  checkMs?: number;
}

/** Takes files from phones, piece by piece, each into a folder of its own. */
export class ChatUploads {
  readonly #deps: UploadDeps;

  constructor(deps: UploadDeps) {
    this.#deps = deps;
  }

  async upload(phone: string, args: Args, minor: number): Promise<Result> {
    const result = await this.#chunk(phone, args);
    if (!result.path || minor < CHECKS_SINCE || !IMAGE.test(args.name)) return result;
    return { ...result, image: await this.#check(result.path) };
  }

  async #chunk(phone: string, args: Args): Promise<Result> {
    const { uploadId, name, content, offset, size, sha256, expectedRevision } = args;
    // The disk takes no `%`. Under another name than the phone's, the file would not count as attached.
    // biome-ignore lint/suspicious/noControlCharactersInRegex: no file is called so
    if (/^\.{0,2}$|[/\\%\u0000-\u001f\u007f]/.test(name)) {
      throw new EntryError('invalid_args', 'Choose a file with a valid name.');
    }
    const bytes = Buffer.from(content, 'base64');
    const end = offset + bytes.length;
    if (bytes.toString('base64') !== content || end > size || (bytes.length === 0 && size > 0)) {
      throw new EntryError('invalid_args');
    }
    const { files } = this.#deps;
    const key = scopedRequestKey([phone, 'chat.upload', uploadId]);
    const caller = `phone-upload:${phone}`;
    const folder = `${ATTACHMENTS_FOLDER}/${key}`;
    const path = `${folder}/${name}`;
    // The disk remembers each request, so a repeated chunk is written once.
    files.mkdir(caller, { path: folder, parents: true, requestKey: scopedRequestKey([key, 'directory']) });
    const requestKey = scopedRequestKey([key, String(offset)]);
    const piece = { path, content, encoding: 'base64', offset, truncate: false, expectedRevision, requestKey } as const;
    const written = files.write(caller, piece, true);
    if (written.state !== 'ok') throw new EntryError('invalid_args', 'The upload changed. Choose the file again.');
    const { revision } = written.entry!;
    if (end < size) return { path: null, revision, complete: false };
    if (written.entry!.size !== size || (await this.#digest(path, revision)) !== sha256) {
      throw new EntryError('invalid_args', 'File verification failed. Choose the file again.');
    }
    return { path, revision, complete: true };
  }

  async #digest(path: string, revision: string): Promise<string> {
    const hash = createHash('sha256');
    for await (const piece of this.#deps.files.pieces(path, revision)) hash.update(piece);
    return hash.digest('hex');
  }

  /** The check goes on when the phone need not wait any longer. */
  async #check(path: string): Promise<NonNullable<Result['image']>> {
    let result: ImageCheckResult | null = null;
    const check = this.#deps.images.check(path).then(
      (checked) => {
        result = checked;
      },
      () => {},
    );
    await endsWithin(this.#deps.checkMs ?? CHECK_MS, check);
    const found = result as ImageCheckResult | null;
    if (found?.state !== 'ready') return { state: 'failed', hidden: 0, facesChecked: false };
    return { state: 'ready', hidden: found.hiddenText + found.hiddenFaces, facesChecked: found.facesChecked };
  }
}

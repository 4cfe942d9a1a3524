import { ATTACHMENTS_FOLDER, UNFINISHED_COPY } from '../../src/shared/chat/attachments.ts';
import { capClient } from '../bridge/calls.ts';
import { bytesToBase64 } from './file-bytes.ts';

export const COPY_LIMIT_BYTES = 4_194_304;
export const TOO_LARGE_TO_COPY = 'Choose a file of 4 MiB or less.';
/** What the virtual disk takes in no name. */
const REFUSED_IN_NAMES = /[\p{Cc}/\\%]/gu;
/** Names on a computer may have as many letters, and many scripts take three bytes for each. */
const MAX_NAME_BYTES = 255;
const PIECE_BYTES = 49_152; // 65,536 characters of base64

/** Copies a file of this computer onto the virtual disk, where the chat can read it, and gives its path there. */
export async function copyFileToDisk(file: Pick<File, 'name' | 'size' | 'arrayBuffer'>): Promise<string> {
  if (file.size > COPY_LIMIT_BYTES) throw new Error(TOO_LARGE_TO_COPY);
  const disk = capClient('chat');
  const directory = `${ATTACHMENTS_FOLDER}/${crypto.randomUUID()}`;
  const path = `${directory}/${fittingName(file.name.replace(REFUSED_IN_NAMES, '_')) || 'attachment'}`;
  await disk.call('fs.mkdir', { path: directory, parents: true, requestKey: crypto.randomUUID() });

  const bytes = new Uint8Array(await file.arrayBuffer());
  // A copy that is cut off must not pass for the file.
  const isInPieces = bytes.length > PIECE_BYTES;
  const target = isInPieces ? `${directory}/${UNFINISHED_COPY}` : path;
  let expectedRevision: string | null = null;
  let offset = 0;
  do {
    const written = await disk.call('fs.write', {
      path: target,
      content: bytesToBase64(bytes.subarray(offset, offset + PIECE_BYTES)),
      encoding: 'base64',
      offset,
      truncate: false,
      expectedRevision,
      requestKey: crypto.randomUUID(),
    });
    expectedRevision = revisionOf(written);
    offset += PIECE_BYTES;
  } while (offset < bytes.length);
  if (isInPieces) {
    const move = { path: target, to: path, expectedRevision, requestKey: crypto.randomUUID() };
    revisionOf(await disk.call('fs.rename', move));
  }
  return path;
}

function revisionOf({ state, entry }: { state: string; entry: { revision: string } | null }): string {
  if (state !== 'ok' || !entry) throw new Error('The file could not be copied. Choose it again.');
  return entry.revision;
}

/** What says the kind of the file stays. */
function fittingName(name: string): string {
  const end = /\.\w{1,10}$/.exec(name)?.[0] ?? '';
  const characters = [...name.slice(0, name.length - end.length)];
  const isTooLong = () => new TextEncoder().encode(characters.join('') + end).length > MAX_NAME_BYTES;
  while (isTooLong()) characters.pop();
  return characters.join('') + end;
}

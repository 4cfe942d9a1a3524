import { capClient } from '../bridge/calls.ts';
import { bytesToBase64 } from './file-bytes.ts';

const COPY_LIMIT_BYTES = 4_194_304;
/** What the virtual disk takes in no name. */
const REFUSED_IN_NAMES = /[\p{Cc}/\\%]/gu;
const PIECE_BYTES = 49_152; // 65,536 characters of base64

/** Copies a file of this computer onto the virtual disk, where the chat can read it, and gives its path there. */
export async function copyFileToDisk(file: Pick<File, 'name' | 'size' | 'arrayBuffer'>): Promise<string> {
  if (file.size > COPY_LIMIT_BYTES) throw new Error('Choose a file of 4 MiB or less.');
  const disk = capClient('chat');
  const directory = `/references/attachments/${crypto.randomUUID()}`;
  const path = `${directory}/${file.name.replace(REFUSED_IN_NAMES, '_') || 'attachment'}`;
  await disk.call('fs.mkdir', { path: directory, parents: true, requestKey: crypto.randomUUID() });

  const bytes = new Uint8Array(await file.arrayBuffer());
  let expectedRevision: string | null = null;
  let offset = 0;
  do {
    const written: { state: string; entry: { revision: string } | null } = await disk.call('fs.write', {
      path,
      content: bytesToBase64(bytes.subarray(offset, offset + PIECE_BYTES)),
      encoding: 'base64',
      offset,
      truncate: false,
      expectedRevision,
      requestKey: crypto.randomUUID(),
    });
    if (written.state !== 'ok' || !written.entry) throw new Error('The file could not be copied. Choose it again.');
    expectedRevision = written.entry.revision;
    offset += PIECE_BYTES;
  } while (offset < bytes.length);
  return path;
}

import { capClient } from '../bridge/calls.ts';
import { base64ToBytes, sniffImageType } from './file-bytes.ts';

export interface FilePreview {
  /** The text of a text preview, without its byte-order mark. */
  content: string;
  revision: string;
  readOnly: boolean;
  /** The file goes on after the content. */
  truncated: boolean;
  preview: 'text' | 'image' | 'binary';
  /** The whole file. */
  image?: Blob;
  /** What stands before the content: the byte-order mark or nothing. */
  mark: string;
}

const BYTE_ORDER_MARK = '\uFEFF';

/** Reads the first 64 KiB of a file on the virtual disk, or all of an image. Gives what is `known` while it still holds. */
export async function readVirtualFilePreview(path: string, known: FilePreview | null = null): Promise<FilePreview> {
  const { entry, bytes, nextOffset } = await readPiece(path);
  const { revision, readOnly } = entry;
  if (revision === known?.revision) return known;
  const truncated = nextOffset !== null;
  const file = { content: '', mark: '', revision, readOnly, truncated };

  const type = sniffImageType(bytes);
  if (type) {
    const pieces = [bytes];
    for (let offset = nextOffset; offset !== null; ) {
      const piece = await readPiece(path, { offset, expectedRevision: revision });
      pieces.push(piece.bytes);
      offset = piece.nextOffset;
    }
    return { ...file, truncated: false, preview: 'image', image: new Blob(pieces, { type }) };
  }

  const text = decodeText(bytes, truncated);
  if (text === null) return { ...file, preview: 'binary' };
  const mark = text.startsWith(BYTE_ORDER_MARK) ? BYTE_ORDER_MARK : '';
  return { ...file, preview: 'text', mark, content: text.slice(mark.length) };
}

async function readPiece(path: string, from: { offset?: number; expectedRevision?: string } = {}) {
  const { entry, content, nextOffset } = await capClient('chat').call('fs.read', { path, encoding: 'base64', ...from });
  return { entry, nextOffset, bytes: base64ToBytes(content) };
}

/** Null for anything but a plain text. A character that the end of the piece cuts is left out. */
function decodeText(bytes: Uint8Array, truncated: boolean): string | null {
  if (bytes.some((byte) => byte < 9 || (byte > 13 && byte < 32))) return null;
  try {
    const text = new TextDecoder('utf-8', { fatal: true, ignoreBOM: true }).decode(bytes, { stream: truncated });
    return /^\uFEFF?%PDF-/.test(text) ? null : text;
  } catch {
    return null;
  }
}

/*
 * Turns the content of one call into bytes and back. Both ways are strict: what would not come
 * back the same is refused instead of being repaired.
 */
import { FILE_CALL_LIMIT_BYTES, FILE_CALL_LIMIT_LENGTH } from '../../../shared/size-limits.ts';
import { EntryError } from '../../registry/index.ts';
import type { FileEncoding } from './types.ts';

/** The bytes of one write. */
export function decodeFileContent(content: string, encoding: FileEncoding): Buffer {
  // The length is checked before anything is decoded. A lone surrogate has no UTF-8 form, and
  // Buffer would put a replacement character in its place.
  if (typeof content !== 'string' || content.length > FILE_CALL_LIMIT_LENGTH || !content.isWellFormed()) {
    throw new EntryError('invalid_args', 'Invalid file content.');
  }
  const bytes = decode(content, encoding);
  // Characters can take several bytes: 22,000 euro signs are 66,000 bytes.
  if (bytes.length > FILE_CALL_LIMIT_BYTES) throw new EntryError('rate_limited', 'Write at most 64 KiB at a time.');
  return bytes;
}

export function encodeFileContent(bytes: Buffer, encoding: FileEncoding): string {
  if (encoding === 'base64') return bytes.toString('base64');
  if (encoding !== 'utf8') throw invalidEncoding();
  try {
    // With ignoreBOM a leading byte order mark stays in the text, and with fatal a character cut
    // by the range throws.
    return new TextDecoder('utf-8', { fatal: true, ignoreBOM: true }).decode(bytes);
  } catch {
    throw new EntryError('invalid_args', 'The byte range is not valid UTF-8. Use base64.');
  }
}

function decode(content: string, encoding: FileEncoding): Buffer {
  if (encoding === 'utf8') return Buffer.from(content, 'utf8');
  if (encoding !== 'base64') throw invalidEncoding();
  const bytes = Buffer.from(content, 'base64');
  // Node also takes other alphabets, missing padding and whitespace.
  if (bytes.toString('base64') !== content) throw new EntryError('invalid_args', 'Invalid base64 content.');
  return bytes;
}

function invalidEncoding(): EntryError {
  return new EntryError('invalid_args', 'Invalid encoding.');
}

/*
 * Turns bytes into hex, UUID and base64url text and back, and throws a ProtocolError for a text
 * its own encoder would not have written.
 */
import { ProtocolError } from './protocol-error.ts';

// Each byte string has exactly one text that counts, so that both ends compare texts.

export const UUID_PATTERN = '^[0-9a-f]{8}-[0-9a-f]{4}-[0-9a-f]{4}-[0-9a-f]{4}-[0-9a-f]{12}$';
const UUID = new RegExp(UUID_PATTERN);

export function toHex(bytes: Uint8Array): string {
  return Buffer.from(bytes).toString('hex');
}

export function fromHex(text: string): Buffer {
  // Must come before the decoding, which stops at the first bad pair without an error. The empty
  // text passes and gives no bytes.
  if (!/^(?:[\da-f]{2})*$/.test(text)) throw new ProtocolError('invalid_hex');
  return Buffer.from(text, 'hex');
}

export function uuidToBytes(text: string): Buffer {
  if (!UUID.test(text)) throw new ProtocolError('invalid_uuid');
  return Buffer.from(text.replaceAll('-', ''), 'hex');
}

export function bytesToUuid(bytes: Uint8Array): string {
  if (bytes.length !== 16) throw new ProtocolError('invalid_uuid');
  // Only the first 20 digits are matched and get their dashes; the last 12 follow unchanged.
  return toHex(bytes).replace(/^(.{8})(.{4})(.{4})(.{4})/, '$1-$2-$3-$4-');
}

export function toBase64Url(bytes: Uint8Array): string {
  return Buffer.from(bytes).toString('base64url');
}

export function fromBase64Url(text: string, length?: number): Buffer {
  const bytes = Buffer.from(text, 'base64url'); // passes over what is no base64
  // Writing the bytes again finds padding, white space and spare bits: `AB` gives the byte 0,
  // which is written `AA`.
  const isExact = bytes.toString('base64url') === text && (length === undefined || bytes.length === length);
  if (!isExact) throw new ProtocolError('invalid_base64url');
  return bytes;
}

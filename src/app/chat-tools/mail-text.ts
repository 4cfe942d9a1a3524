import { isAscii, isUtf8 } from 'node:buffer';
import { decodedPiece, markOf } from './text-encoding.ts';

const HEAD = /^.*?\r?\n\r?\n/s;
const ENCODED_WORD = /=\?([\w-]+)(?:\*[\w-]+)?\?([bq])\?([^?\s]*)\?=(?:\s+(?==\?))?/gi;

/** `start`: of a file. */
export function isMail(start: Buffer): boolean {
  const [head = ''] = HEAD.exec(start.toString('latin1')) ?? [];
  return /^[\w-]+:/.test(head) && /^(?:mime-version|content-transfer-encoding):/im.test(head);
}

/** The same mail with its texts in plain UTF-8, and a head that says so. What is attached and no text stays as it is. */
export function plainMail(file: Buffer): Buffer {
  const mail = file.toString('latin1');
  const marks = Array.from(mail.matchAll(/\bboundary="?([^";\r\n]+)/gi), ([, mark]) => RegExp.escape(mark!.trim()));
  const parts = marks.length === 0 ? [mail] : mail.split(new RegExp(`^(--(?:${marks.join('|')})[^\\n]*\\n)`, 'm'));
  return Buffer.concat(parts.map(plainPart));
}

function plainPart(part: string): Buffer {
  const [head = part] = HEAD.exec(part) ?? [];
  const body = part.slice(head.length);
  const plainHead = (textOf(Buffer.from(head, 'latin1')) ?? head).replace(
    ENCODED_WORD,
    (whole, charset, kind, word) => {
      const bytes = /b/i.test(kind) ? Buffer.from(word, 'base64') : unquoted(word.replaceAll('_', ' '));
      return textOf(bytes, charset) ?? whole;
    },
  );
  const fields = plainHead.replace(/\r?\n[ \t]+/g, ' ');
  if (/^content-type: *message\/rfc822/im.test(fields)) return Buffer.concat([Buffer.from(plainHead), plainPart(body)]);

  const [, encoding] = /^content-transfer-encoding: *(base64|quoted-printable)/im.exec(fields) ?? [];
  const [, charset] = /^content-type: *text\/.*\bcharset="?([\w.:-]+)/im.exec(fields) ?? [];
  const written = Buffer.from(body, 'latin1');
  const text = textOf(bytesOf(body, encoding?.toLowerCase()), charset);
  if (text === null || written.equals(Buffer.from(text))) return Buffer.concat([Buffer.from(plainHead), written]);
  const newHead = plainHead
    .replace(/(?<=^content-transfer-encoding:\s*)[\w-]+/im, '8bit')
    .replace(/(?<=\bcharset="?)[\w.:-]+/i, 'UTF-8');
  return Buffer.from(newHead + text);
}

function bytesOf(body: string, encoding: string | undefined): Buffer {
  if (encoding === 'quoted-printable') return unquoted(body);
  if (encoding !== 'base64') return Buffer.from(body, 'latin1');
  const [own = ''] = /^[\w+/=\s]*(?:\n|$)/.exec(body) ?? []; // a mailing list adds lines as they are
  return Buffer.concat([Buffer.from(own, 'base64'), Buffer.from(`\n${body.slice(own.length)}`, 'latin1')]);
}

function unquoted(text: string): Buffer {
  const joined = text.replace(/=[ \t]*\r?\n/g, '');
  return Buffer.from(
    joined.replace(/=([\dA-F]{2})/gi, (_, code) => String.fromCharCode(Number.parseInt(code, 16))),
    'latin1',
  );
}

/** Null for what is no text. */
function textOf(bytes: Buffer, charset?: string): string | null {
  if (isUtf8(bytes) && !isAscii(bytes)) charset = 'utf-8'; // whatever the mail calls it
  try {
    // A text in UTF-16 that the mail calls otherwise has a zero after each letter, which would hide private values.
    if (charset) return new TextDecoder(charset).decode(bytes).replace(/[^\P{Cc}\s]/gu, '');
  } catch {
    // No encoding is called so.
  }
  return decodedPiece(bytes, { offset: 0, isEnd: true, marked: markOf(bytes) })?.text ?? null;
}

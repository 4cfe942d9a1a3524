import { PII_TOKENS } from '../../../shared/pii-token.ts';
import type { Steps } from './steps.ts';

/** A part of an address in which characters are encoded, behind what sets it off from the part before it. */
const ENCODED_PART = /[/?&=#:][^\0\s"'<>/?&=#;%+]*[%+][^\0\s"'<>/?&=#;]*/g;
/** Japanese and Chinese have no space behind an address, but signs of their own, such as "。". */
const ADDRESS = /(https?:\/\/[^\s"'<>\/?#]+)([\/?#][^\s"'<>[\p{P}--\p{ASCII}]]*)/giv;
/** Such as "github.com/avery", which is also a part of other links. */
const LINK = /^[^\s/:]+\.[^\s/:]+\//;
/** Between parts, so that one call does for all links of a page. */
const END = '\0';

/** A way to read the parts, with and without the private values in them. */
interface Reading {
  parts: string[];
  redacted: string[];
  isDecoded: boolean;
}

/** Redacts a text and also what a form has written into an address, where a value does not look like itself. */
export function* redactWithAddresses(text: string, redact: (text: string) => string): Steps<string> {
  const written = text.match(ENCODED_PART)?.join(END);
  if (!written) return redact(text);
  const readings: Reading[] = [];
  // A "+" stands for itself or for a space.
  for (const reading of new Set([decode(written), decode(written.replaceAll('+', ' '))])) {
    yield;
    readings.push(...redactedReading(reading, reading !== written, redact));
  }
  yield;
  if (readings.length === 0) return redact(text);
  readings.unshift(...redactedReading(written, false, redact)); // what looks like an address may be code, which stays
  yield;
  let index = 0;
  const hidden = text.replace(ENCODED_PART, (part) => redactedPart(part, index++, readings));
  yield;
  return redact(hidden);
}

function redactedReading(reading: string, isDecoded: boolean, redact: (text: string) => string): Reading[] {
  const redacted = redact(reading);
  return redacted === reading ? [] : [{ parts: reading.split(END), redacted: redacted.split(END), isDecoded }];
}

/** Puts the values back that stand behind the host of an address, encoded so that none changes the address. */
export function restoreInAddresses(text: string, restore: (text: string) => string): string {
  const encoded = (token: string) => {
    const value = restore(token);
    if (value === token) return token;
    const written = encodeURIComponent(value.toWellFormed());
    return LINK.test(value) ? written.replaceAll('%2F', '/') : written;
  };
  return text.replace(ADDRESS, (_address, host: string, rest: string) => host + rest.replace(PII_TOKENS, encoded));
}

/** As in the first reading that hides the most of it. */
function redactedPart(part: string, index: number, readings: readonly Reading[]): string {
  let result = part;
  let mostHidden = 0;
  for (const { parts, redacted, isDecoded } of readings) {
    const value = redacted[index]!;
    const hidden = visibleLength(parts[index]!) - visibleLength(value);
    if (hidden <= mostHidden) continue;
    mostHidden = hidden;
    result = isDecoded ? part[0] + encodedLike(part, value.slice(1)) : value;
  }
  return result;
}

/** A plain comma may be the end of a cell in a table. */
function encodedLike(part: string, value: string): string {
  const encoded = encodeURIComponent(value.toWellFormed());
  return /%2c/i.test(part) ? encoded : encoded.replaceAll('%2C', ',');
}

function visibleLength(text: string): number {
  return text.replace(PII_TOKENS, '').length;
}

/** Takes any bytes: a hostile page could keep the program busy with errors of the strict function for this. */
function decode(encoded: string): string {
  return encoded
    .replaceAll('%00', '%20')
    .replace(/(?:%[0-9a-f]{2})+/gi, (bytes) => Buffer.from(bytes.replaceAll('%', ''), 'hex').toString());
}

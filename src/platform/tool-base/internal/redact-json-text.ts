import { PII_PREFIX } from '../../../shared/pii-token.ts';
import { isFixedName } from './fixed-names.ts';
import { redactWithAddresses, restoreInAddresses } from './redact-addresses.ts';
import { redactEscapes } from './redact-escapes.ts';
import { redactWithSnapshots } from './redact-snapshots.ts';
import { allSteps, type Steps } from './steps.ts';

/** Shorter numbers are counts and versions, longer ones may be a phone number or a postal code. */
const MIN_PRIVATE_DIGITS = 6;

/**
 * Of valid JSON: a text, with its colon if it is the name of a member, a number, or the space between tokens. A text ends
 * at the first quote behind an even number of backslashes; a loop over its escapes would run out of stack in long texts.
 */
const TOKEN = /".*?(?<!\\)(?:\\\\)*"(\s*:)?|-?\d[\d.eE+-]*|\s+/gs;
/** What escapes, encoded addresses and snapshots of pages have in them. Most texts in JSON have none of it. */
const NEEDS_READING = /[&\\%+]|ref=e/;
const QUOTED = /".*?(?<!\\)(?:\\\\)*"/gs;

/**
 * Redacts the texts, the names and the long numbers in a JSON text one by one, so that it stays valid JSON with the
 * meaning it had. Any other text is redacted as a whole.
 */
export function redactJsonText(text: string, redact: (text: string) => string): string {
  return allSteps(redactJsonTextInSteps(text, redact));
}

/** The same for long texts, of which no step takes longer than `redact` does for the whole text. */
export function* redactJsonTextInSteps(text: string, redact: (text: string) => string): Steps<string> {
  if (!isJson(text)) return yield* redactPlain(text, redact);
  yield;
  let isChanged = false;
  function* hide(value: string): Steps<string> {
    const hidden = yield* redactPlain(isJson(value) ? redactEscaped(value, redact) : value, redact);
    isChanged ||= hidden !== value;
    return hidden;
  }
  // The tokens change where they stand: a parsed value would lose the digits of long numbers, and would not show what
  // a second member of the same name hides.
  let compact = '';
  let copied = 0;
  for (const { 0: token, 1: colon, index } of text.matchAll(TOKEN)) {
    compact += text.slice(copied, index);
    copied = index + token.length;
    if (token.startsWith('"')) {
      const value: string = JSON.parse(colon ? token.slice(0, -colon.length) : token);
      compact += JSON.stringify(colon && isFixedName(value) ? value : yield* hide(value)) + (colon ? ':' : '');
    } else if (token.replace(/\D/g, '').length < MIN_PRIVATE_DIGITS) {
      compact += token.trim();
    } else {
      const hidden = yield* hide(token);
      compact += hidden === token ? token : JSON.stringify(hidden);
    }
  }
  return isChanged ? compact + text.slice(copied) : text;
}

function* redactPlain(text: string, redact: (text: string) => string): Steps<string> {
  if (!NEEDS_READING.test(text)) return redact(text);
  return yield* redactWithSnapshots(text, function* (it) {
    return yield* redactWithAddresses(yield* redactEscapes(it, redact), redact);
  });
}

/** Of the content of a JSON file, or its beginning: the texts in which a value may not look like itself. */
export function redactEscaped(json: string, redact: (text: string) => string): string {
  return json.replace(QUOTED, (quoted) => {
    const value = quoted.includes('\\') ? parsedText(quoted) : null;
    if (value === null) return quoted;
    const hidden = redact(value);
    return hidden === value ? quoted : JSON.stringify(hidden);
  });
}

/** Null for what only looks like a text of JSON. */
function parsedText(quoted: string): string | null {
  try {
    return JSON.parse(quoted);
  } catch {
    return null;
  }
}

/** Puts the values back. In JSON, one with a quote or a line break in it must not end the text that holds it. */
export function restoreJsonText(hidden: string, restore: (text: string) => string): string {
  if (!hidden.includes(PII_PREFIX)) return hidden;
  const text = restoreInAddresses(hidden, restore);
  const restored = restore(text);
  if (restored === text || !/^\s*[[{]/.test(text)) return restored;
  try {
    const escaped = text.replace(QUOTED, (quoted) => {
      return quoted.includes(PII_PREFIX) ? JSON.stringify(restore(JSON.parse(quoted))) : quoted;
    });
    const json = restore(escaped); // "false" may be a value, too
    JSON.parse(json);
    return json;
  } catch {
    return restored; // it only begins like JSON
  }
}

function isJson(text: string): boolean {
  if (!/^\s*[[{]/.test(text)) return false;
  try {
    JSON.parse(text);
    return true;
  } catch {
    return false;
  }
}

/*
 * Turns bytes into a value in three steps, each with its own refusals: the size, the UTF-8, then a
 * parser that goes through the text once from left to right. The parser's methods call each other
 * for nested values and share the position `#at`, which they move past what they have read. The
 * first fault throws a `ProtocolError`, so no partial value gets out.
 */
import { ProtocolError } from './protocol-error.ts';

/** What a sealed message can hold. */
export const MAX_PLAINTEXT_BYTES = 65_519;
const MAX_JSON_DEPTH = 16;

const LITERALS = new Map<string, boolean | null>([
  ['true', true],
  ['false', false],
  ['null', null],
]);
const SPACE = new Set([...' \t\n\r'].map((it) => it.charCodeAt(0)));
const ESCAPES: Record<string, string> = {
  '"': '"',
  '\\': '\\',
  '/': '/',
  b: '\b',
  f: '\f',
  n: '\n',
  r: '\r',
  t: '\t',
};

/**
 * Reads JSON from a peer. Other than the usual parser it refuses what two ends could understand differently: a name
 * twice, fractions and large numbers, broken characters.
 */
export function parseStrictJson(bytes: Uint8Array, maxBytes = MAX_PLAINTEXT_BYTES): unknown {
  if (bytes.length > maxBytes) throw new ProtocolError('too_large');
  return new Parser(decodeUtf8(bytes)).parse();
}

function decodeUtf8(bytes: Uint8Array): string {
  try {
    // `ignoreBOM` keeps a leading byte order mark in the text, where the parser refuses it as
    // `invalid_json`; by default the decoder would drop it silently.
    return new TextDecoder('utf-8', { fatal: true, ignoreBOM: true }).decode(bytes);
  } catch {
    throw new ProtocolError('invalid_utf8');
  }
}

class Parser {
  readonly #text: string;
  #at = 0;

  constructor(text: string) {
    this.#text = text;
  }

  parse(): unknown {
    const value = this.#value(1);
    this.#skipSpace();
    if (this.#at < this.#text.length) throw new ProtocolError('invalid_json');
    return value;
  }

  /** `depth`: of an object or a list that begins here. */
  #value(depth: number): unknown {
    this.#skipSpace();
    const first = this.#text[this.#at] ?? '';
    if (first === '{' || first === '[') {
      // The outermost object or list has depth 1. Checking before the recursion keeps a long row
      // of brackets from using up the stack.
      if (depth > MAX_JSON_DEPTH) throw new ProtocolError('too_deep');
      this.#at++;
      return first === '{' ? this.#object(depth) : this.#list(depth);
    }
    if (first === '"') return this.#string();
    if (/[-\d]/.test(first)) return this.#number();
    const word = this.#take(/true|false|null/y);
    if (word === '') throw new ProtocolError('invalid_json');
    return LITERALS.get(word);
  }

  #object(depth: number): unknown {
    const members = new Map<string, unknown>();
    if (this.#takes('}')) return {};
    do {
      this.#skipSpace();
      if (this.#text[this.#at] !== '"') throw new ProtocolError('invalid_json');
      const name = this.#string();
      if (members.has(name)) throw new ProtocolError('duplicate_key');
      if (!this.#takes(':')) throw new ProtocolError('invalid_json');
      members.set(name, this.#value(depth + 1));
    } while (this.#takes(','));
    if (!this.#takes('}')) throw new ProtocolError('invalid_json');
    return Object.fromEntries(members); // "__proto__" is a name like any other
  }

  #list(depth: number): unknown[] {
    const items: unknown[] = [];
    if (this.#takes(']')) return items;
    do items.push(this.#value(depth + 1));
    while (this.#takes(','));
    if (!this.#takes(']')) throw new ProtocolError('invalid_json');
    return items;
  }

  #number(): number {
    // Takes more than a number may hold and then judges it whole: "01" gives `invalid_number`, not
    // a 0 with a stray 1 behind it.
    const text = this.#take(/[-+.\deE]+/y);
    const value = Number(text);
    // "-0" fits the pattern and counts as a safe integer, so it needs a test of its own.
    // 9007199254740991 is the largest that passes; beyond it, different texts can round to the
    // same number.
    if (!/^-?(?:0|[1-9]\d*)$/.test(text) || text === '-0' || !Number.isSafeInteger(value)) {
      throw new ProtocolError('invalid_number');
    }
    return value;
  }

  #string(): string {
    this.#at++;
    let value = '';
    // Each round takes a run of plain characters at once, and the character behind it decides
    // whether the string ends, fails or goes on with an escape.
    while (true) {
      // biome-ignore lint/suspicious/noControlCharactersInRegex: they may not stand in a text as they are
      value += this.#take(/[^"\\\u0000-\u001f]+/y);
      const next = this.#text[this.#at++];
      if (next === '"') return value;
      if (next === undefined) throw new ProtocolError('invalid_json');
      if (next !== '\\') throw new ProtocolError('invalid_string');
      value += this.#escaped();
    }
  }

  #escaped(): string {
    const letter = this.#text[this.#at++] ?? '';
    if (letter !== 'u') return ESCAPES[letter] ?? invalidString();
    const unit = this.#take(/[\da-f]{4}/iy) || invalidString();
    // Units from d800 to dfff are halves of a pair. Any other stands alone, so "00E9" gives "é" at
    // once.
    if (!/^d[89a-f]/i.test(unit)) return String.fromCharCode(Number.parseInt(unit, 16));
    // Half a character, which only counts with its other half behind it.
    const other = /^d[89ab]/i.test(unit) ? this.#take(/\\u[Dd][C-Fc-f][\dA-Fa-f]{2}/y) : '';
    if (other === '') return invalidString();
    return String.fromCharCode(Number.parseInt(unit, 16), Number.parseInt(other.slice(2), 16));
  }

  #skipSpace(): void {
    while (SPACE.has(this.#text.charCodeAt(this.#at))) this.#at++;
  }

  #takes(character: string): boolean {
    this.#skipSpace();
    const isNext = this.#text[this.#at] === character;
    if (isNext) this.#at++;
    return isNext;
  }

  /** What the pattern finds right here, or "". */
  #take(pattern: RegExp): string {
    const start = this.#at;
    // Patterns need the flag `y`: without it `lastIndex` is ignored and a match further on would
    // count. A failed test sets `lastIndex` to 0, so `#at` moves only after a match.
    pattern.lastIndex = start;
    if (pattern.test(this.#text)) this.#at = pattern.lastIndex;
    return this.#text.slice(start, this.#at);
  }
}

function invalidString(): never {
  throw new ProtocolError('invalid_string');
}

import { withPlainCharacters } from '../../../shared/plain-characters.ts';

/**
 * How much of a long value the table below holds; the rest is compared where that is found. The table grows with this,
 * with the number of values and with their different characters, and main waits while it is filled.
 */
const HEAD = { min: 8, max: 128 };
const TABLE_SIZE = 2 ** 19;

/**
 * Every UTF-16 unit in lower case and as a plain character, as one unit, so that places in a text stay the same. The few
 * letters that take two units keep their case.
 */
const LOWER = lowerCaseUnits();
/** The same without accents, which many pages and keyboards leave out. */
const PLAIN = withoutAccents(LOWER);
const BLANK = 0x20;
const SPACES = Uint8Array.from(LOWER, (_, unit) => Number(/\s/.test(String.fromCharCode(unit))));

/**
 * Finds all values in one pass over a text, in any case and with any accents, and in the same time whatever the text
 * holds (the algorithm of Aho and Corasick): for each state the table says to which state the next unit leads.
 */
export class ValueSearch {
  readonly #values: Uint16Array[];
  /** The length of a beginning. */
  readonly #head: number;
  /** The column of a unit in the table. Units that are in no value share the first, which leads back to the start. */
  readonly #columns = new Uint16Array(LOWER.length);
  readonly #width: number;
  /** The rows of all states. A state is the place of its row, below zero where values end. */
  readonly #next: Int32Array;
  /** The values whose beginnings end in a state. */
  readonly #ending = new Map<number, number[]>();

  constructor(values: readonly string[]) {
    this.#values = values.map(plainUnits);
    const units = [...new Set(this.#values.flatMap((it) => [...it.subarray(0, HEAD.max)]))];
    const columns = new Map(units.map((unit, index) => [unit, index + 1]));
    for (let unit = 0; unit < LOWER.length; unit++) this.#columns[unit] = columns.get(PLAIN[unit]!) ?? 0;
    this.#width = units.length + 1;

    const room = Math.floor(TABLE_SIZE / this.#width / values.length);
    this.#head = Math.min(Math.max(room, HEAD.min), HEAD.max);
    const states = this.#values.reduce((sum, it) => sum + Math.min(it.length, this.#head), 1);
    this.#next = new Int32Array(states * this.#width);
    this.#addValues();
    this.#addFallbacks();
  }

  /** The places of each value, in the order of the text. */
  find(text: string): Map<number, number[]> {
    const found = new Map<number, number[]>();
    const columns = this.#columns;
    const next = this.#next;
    let state = 0;
    for (let at = 0; at < text.length; at++) {
      state = next[state + columns[text.charCodeAt(at)]!]!;
      if (state >= 0) continue;
      state = -state;
      for (const value of this.#ending.get(state)!) {
        const start = at + 1 - Math.min(this.#values[value]!.length, this.#head);
        if (!this.#goesOn(value, text, start)) continue;
        const starts = found.get(value);
        if (starts) starts.push(start);
        else found.set(value, [start]);
      }
    }
    return found;
  }

  /**
   * How often the beginning of each value stands in the text when all space between two words counts as one blank. Tells
   * where a closer look is worth its time.
   */
  countSpaced(text: string): Map<number, number> {
    const counts = new Map<number, number>();
    const columns = this.#columns;
    const next = this.#next;
    const blank = columns[BLANK]!;
    let state = 0;
    let isSpace = false;
    for (let at = 0; at < text.length; at++) {
      const unit = text.charCodeAt(at);
      const wasSpace = isSpace;
      isSpace = SPACES[unit] === 1;
      if (isSpace && wasSpace) continue;
      state = next[state + (isSpace ? blank : columns[unit]!)]!;
      if (state >= 0) continue;
      state = -state;
      for (const value of this.#ending.get(state)!) counts.set(value, (counts.get(value) ?? 0) + 1);
    }
    return counts;
  }

  #addValues(): void {
    let last = 0;
    for (const [index, value] of this.#values.entries()) {
      let state = 0;
      for (const unit of value.subarray(0, this.#head)) {
        const place = state + this.#columns[unit]!;
        if (this.#next[place] === 0) {
          last += this.#width;
          this.#next[place] = last;
        }
        state = this.#next[place]!;
      }
      this.#ending.set(state, [...(this.#ending.get(state) ?? []), index]);
    }
  }

  /** Where no value goes on, the state is that of the longest end of the text read that begins a value, too. */
  #addFallbacks(): void {
    const next = this.#next;
    const fallbacks = new Map([[0, 0]]);
    for (const [state, fallback] of fallbacks) {
      for (let column = 1; column < this.#width; column++) {
        const own = next[state + column]!;
        const other = state === 0 ? 0 : next[fallback + column]!;
        if (own === 0) {
          next[state + column] = other;
          continue;
        }
        fallbacks.set(own, Math.abs(other));
        const ending = [...(this.#ending.get(own) ?? []), ...(this.#ending.get(Math.abs(other)) ?? [])];
        if (ending.length === 0) continue;
        this.#ending.set(own, ending);
        next[state + column] = -own;
      }
    }
  }

  #goesOn(value: number, text: string, start: number): boolean {
    const units = this.#values[value]!;
    for (let index = this.#head; index < units.length; index++) {
      if (PLAIN[text.charCodeAt(start + index)] !== units[index]) return false;
    }
    return true;
  }
}

/** Whether a value stands at a place of a text with its own accents, in any case. */
export function hasSameLetters(value: string, text: string, start: number): boolean {
  for (let index = 0; index < value.length; index++) {
    if (LOWER[text.charCodeAt(start + index)] !== LOWER[value.charCodeAt(index)]) return false;
  }
  return true;
}

/** A text as the search reads it. All places in it stay the same. */
export function plainLetters(text: string): string {
  return textOf(plainUnits(text));
}

function plainUnits(text: string): Uint16Array {
  const units = new Uint16Array(text.length);
  for (let index = 0; index < text.length; index++) units[index] = PLAIN[text.charCodeAt(index)]!;
  return units;
}

function lowerCaseUnits(): Uint16Array {
  const units = new Uint16Array(0x10000);
  for (let unit = 0; unit < units.length; unit++) units[unit] = unit;
  const text = textOf(units);
  // İ alone becomes longer in lower case, and Σ becomes ς or σ by what follows it.
  const lower = withPlainCharacters(text.replace('İ', 'i').toLowerCase().replace('ς', 'σ'))
    .replace('ı', 'i') // its capital is I
    .replace(/[άέήίόύώϊϋΐΰ]/g, (vowel) => vowel.normalize('NFD')[0]!); // Greek capitals drop the accent
  return unitsOf(lower);
}

function withoutAccents(units: Uint16Array): Uint16Array {
  const strokes: Record<string, string> = { ł: 'l', ø: 'o', đ: 'd', ð: 'd', ħ: 'h', ŧ: 't' }; // these are no accents
  const plain = textOf(units).replace(/[\p{Script=Latin}ё]/gu, (it) => strokes[it] ?? it.normalize('NFD')[0]!);
  return unitsOf(plain);
}

function textOf(units: Uint16Array): string {
  return Buffer.from(units.buffer).toString('utf16le');
}

function unitsOf(text: string): Uint16Array {
  return new Uint16Array(new Uint8Array(Buffer.from(text, 'utf16le')).buffer);
}

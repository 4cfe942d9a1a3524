import { MOBILE_LIMITS } from '../../platform/ingress/remote/index.ts';
import { cut } from '../../shared/cut.ts';

/** What a message holds beside its envelope. */
export const DATA_BYTES = MOBILE_LIMITS.wireBytes - 1_024;

export function jsonBytes(value: unknown): number {
  return Buffer.byteLength(JSON.stringify(value));
}

/** Shows that something is missing. */
export function shorten(text: string, units: number): string {
  return text.length <= units ? cut(text, units) : `${cut(text, units - 1)}…`;
}

/** A cut id would name something else. */
export function isId(text: string): boolean {
  return text !== '' && text.length <= 200 && text.isWellFormed();
}

/** What `make` gives for the greatest length of texts with which it fits a message, or else for the smallest. */
export function withShorterTexts<Value>(lengths: readonly number[], make: (chars: number) => Value): Value {
  const [chars, ...rest] = lengths;
  const value = make(chars!);
  return rest.length === 0 || jsonBytes(value) <= DATA_BYTES ? value : withShorterTexts(rest, make);
}

/** As many from the start as a JSON list of this size holds. */
export function fitting<Item>(items: readonly Item[], room: number): Item[] {
  let left = room - 2; // the brackets
  const end = items.findIndex((item, index) => {
    left -= jsonBytes(item) + (index > 0 ? 1 : 0);
    return left < 0;
  });
  return end < 0 ? [...items] : items.slice(0, end);
}

/** With as many of its rows as fit a message. */
export function fitList<Key extends string, Row, Rest extends object>(rest: Rest, key: Key, rows: readonly Row[]) {
  const room = DATA_BYTES - jsonBytes({ ...rest, [key]: [] }) + 2;
  return { ...rest, [key]: fitting(rows, room) } as Rest & Record<Key, Row[]>;
}

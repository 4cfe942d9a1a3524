import type { Message } from '../types.ts';

/** What is left of a value once it has crossed the border to a page: JSON and byte arrays, never the same object. */
export function carry(value: Message): Message {
  if (value instanceof Uint8Array) return new Uint8Array(value);
  if (Array.isArray(value)) return value.map((item) => carry(item) ?? null);
  if (typeof value !== 'object' || value === null) {
    const text = JSON.stringify(value);
    return text === undefined ? undefined : JSON.parse(text);
  }
  if ('toJSON' in value && typeof value.toJSON === 'function') return carry(value.toJSON());
  const fields = Object.entries(value).map(([name, field]) => [name, carry(field)] as const);
  return Object.fromEntries(fields.filter(([, field]) => field !== undefined));
}

import type { EntryContract } from '../../../../../shared/sdk/contract.ts';

/** Entries that a phone has from this minor version of the link. */
export function since<Entries extends Record<string, EntryContract>>(minor: number, entries: Entries) {
  const dated = Object.entries(entries).map(([name, entry]) => [name, { ...entry, since: minor }]);
  return Object.fromEntries(dated) as { [Name in keyof Entries]: Entries[Name] & { since: number } };
}

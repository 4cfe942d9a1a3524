/*
 * Checks both sides of the phone's registry: its names are taken among the capabilities but cannot
 * be called there, and a session lists only the entries that its minor version has.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { type Entry, EntryRegistry } from '../../../../registry/index.ts';
import { assertBundleOnly, BUNDLE_ENTRIES } from '../phone-entries/bundle.ts';
import type { RemoteHandlers } from './handlers.ts';
import { phoneRegistry, reserveNames } from './phone-registry.ts';
import { PlayedSession } from './testing-session.ts';

test('nothing else can take the name of what phones call, or answer in its place', () => {
  const limits = { maxPerMinute: 1, maxMessageBytes: 1, maxEventsPerSecond: 1 };
  // Limits are enough here, since `phoneRegistry` adds kind, schemas and version from the bundle.
  const handlers = Object.fromEntries(BUNDLE_ENTRIES.map(({ name }) => [name, { limits }]));
  const cap = new EntryRegistry({ validate: assertBundleOnly });
  reserveNames(cap, phoneRegistry(handlers as object as RemoteHandlers));
  const entries = cap.list();
  assert.deepEqual(
    entries.map(({ name, kind, remote }) => ({ name, kind, since: remote?.since })),
    BUNDLE_ENTRIES,
  );
  for (const entry of entries) {
    assert.throws(() => cap.register([entry]), /duplicate name/);
    // An entry has just one of the three functions, depending on its kind, so the first that is
    // found is the one to call.
    const { read, run, open } = entry as Partial<Record<'read' | 'run' | 'open', () => unknown>> & Entry;
    assert.throws(() => (read ?? run ?? open)!(), /this entry serves the phone only/);
  }
});

test('a phone reads only of what it is new enough for', () => {
  // 6 is too old for `test.new`; 99 is lowered to the program's own minor, which has it.
  const namesFor = (minor: number) => new PlayedSession({ minor }).session.entries.map(({ name }) => name);
  assert.deepEqual(namesFor(6), ['test.read', 'test.change', 'test.watch']);
  assert.deepEqual(namesFor(99), ['test.read', 'test.change', 'test.new', 'test.watch']);
});

import type { EntryRegistry } from '../../platform/registry/index.ts';
import { CAP_ENTRY_NAMES } from '../../shared/bridge/cap-entries.ts';
import { PLATFORM_ENTRY_NAMES } from '../../shared/bridge/platform-entries.ts';
import type { Composition } from './composition.ts';
import { placeholderEntries } from './placeholder-entries.ts';

type Families = Partial<Record<'platform' | 'cap', readonly string[]>>;

/**
 * Installs a module that is not built yet: the required entries of these families, each refusing `unavailable`. Those
 * that are registered already stay as they are.
 */
export async function placeholders(
  composition: Composition,
  module: string,
  families: Families,
  close?: () => unknown,
): Promise<void> {
  await composition.install(
    module,
    ({ entries }) => {
      entries.platform.register(
        placeholderEntries(module, 'platform', missing(entries.platform, PLATFORM_ENTRY_NAMES, families.platform)),
      );
      entries.cap.register(placeholderEntries(module, 'cap', missing(entries.cap, CAP_ENTRY_NAMES, families.cap)));
    },
    close && { close },
  );
}

function missing(registry: EntryRegistry, names: readonly string[], families: readonly string[] = []): string[] {
  return names.filter((name) => families.includes(name.slice(0, name.indexOf('.'))) && !registry.get(name));
}

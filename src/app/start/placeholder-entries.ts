import { type Entry, EntryError } from '../../platform/registry/index.ts';
import { platformContracts } from '../../shared/platform-contracts/index.ts';
import { capContracts, type EntryContract } from '../../shared/sdk/index.ts';

/** The entries of a module that is not built yet, true to their contracts, each refusing `unavailable`. */
export function placeholderEntries(owner: string, bridge: 'platform' | 'cap', names: readonly string[]): Entry[] {
  const contracts: Record<string, EntryContract> = bridge === 'cap' ? capContracts : platformContracts;
  return names.map((name) => {
    const contract = contracts[name];
    if (!contract) throw new Error(`entry ${name} has no contract`);
    const entry = { name, owner, ...contract, ...handlers[contract.kind] } as Entry;
    return bridge === 'cap' ? { ...entry, ...openToApps } : entry;
  });
}

/** Such an entry is for callers that know it; nobody should be offered it. */
export function isPlaceholder(entry: Entry): boolean {
  return Object.values(entry).includes(refuse);
}

const handlers = { read: { read: refuse }, mutate: { run: refuse }, subscribe: { open: refuse } };

// Every app finds the entry, so that it hears `unavailable`, not that it has no access.
const openToApps = { appScoped: true, sandbox: ['app-view', 'app-script'] } as const;

function refuse(): never {
  throw new EntryError('unavailable');
}

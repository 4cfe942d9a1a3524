import { type Entry, entryFactory, requireUserInterface } from '../../../platform/registry/index.ts';
import { marketplaceContracts } from '../../../shared/platform-contracts/marketplace.ts';
import type { MarketplaceCatalog } from './marketplace-catalog.ts';

const entry = entryFactory(marketplaceContracts, { owner: 'marketplace', admit: requireUserInterface });

export function marketplacePlatformEntries(catalog: Pick<MarketplaceCatalog, 'list' | 'download'>): Entry[] {
  return [
    entry('marketplace.list', { read: (input) => catalog.list(input) }),
    entry('marketplace.download', { run: (input) => catalog.download(input) }),
  ];
}

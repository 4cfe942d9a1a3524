import { type Entry, entryFactory, requireUserInterface } from '../../../platform/registry/index.ts';
import type { PlatformEntries } from '../../../shared/bridge/platform-entries.ts';
import { marketplaceContracts } from '../../../shared/platform-contracts/marketplace.ts';
import type { MarketplaceCatalog } from './marketplace-catalog.ts';

const entry = entryFactory<PlatformEntries>();
const owner = 'marketplace';

export function marketplacePlatformEntries(catalog: Pick<MarketplaceCatalog, 'list' | 'download'>): Entry[] {
  return [
    entry('marketplace.list', {
      ...marketplaceContracts['marketplace.list'],
      owner,
      kind: 'read',
      read(input, caller) {
        requireUserInterface(caller);
        return catalog.list(input);
      },
    }),
    entry('marketplace.download', {
      ...marketplaceContracts['marketplace.download'],
      owner,
      kind: 'mutate',
      run(input, caller) {
        requireUserInterface(caller);
        return catalog.download(input);
      },
    }),
  ];
}

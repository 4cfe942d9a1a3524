/*
 * Builds the marketplace catalog inside the composition, which also closes it, and registers its
 * platform entries during the same install. A downloaded ZIP is parsed into a snapshot, of which
 * the marketplace gets only the id, the revision and a way to keep it.
 */
import { MarketplaceCatalog, marketplacePlatformEntries } from '../../capabilities/marketplace/index.ts';
import { type AppCatalog, parseAppZip } from '../../platform/app-host/index.ts';
import type { EntryRegistry } from '../../platform/registry/index.ts';
import type { Composition } from '../start/composition.ts';

/** Installs the marketplace. What the user downloads there waits in the catalog of apps for the consent to install it. */
export function installMarketplaceCatalog(
  composition: Composition,
  catalog: () => Pick<AppCatalog, 'previewSnapshot'>,
  entries: EntryRegistry,
  url: string,
): Promise<MarketplaceCatalog> {
  return composition.install(
    'marketplace',
    () => {
      const marketplace = new MarketplaceCatalog({
        url,
        async parse(zip) {
          const snapshot = await parseAppZip(zip);
          const { definition, revision } = snapshot;
          // The catalog of apps is asked for when a package is kept, not at install time.
          return { id: definition.id, revision, keep: () => catalog().previewSnapshot(snapshot) };
        },
      });
      entries.register(marketplacePlatformEntries(marketplace));
      return marketplace;
    },
    { close: (marketplace) => marketplace.close() },
  );
}

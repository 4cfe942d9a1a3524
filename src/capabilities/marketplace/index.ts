export { marketplacePlatformEntries } from './internal/entries.ts';
export { MarketplaceCatalog, type MarketplacePorts } from './internal/marketplace-catalog.ts';

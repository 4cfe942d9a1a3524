import { MarketplaceCatalog, marketplacePlatformEntries } from '../../capabilities/marketplace/index.ts';
import { type AppCatalog, parseAppZip } from '../../platform/app-host/index.ts';
import { getAppConfig } from '../../platform/config/index.ts';
import { EntryError } from '../../platform/registry/index.ts';

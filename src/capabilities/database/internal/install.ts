/*
 * Puts the database module together: the apps' collections with their entries, and the database
 * access that the agents' tools receive for a run. The tables are checked once during
 * installation, but a failure is only logged, since `getDb` repeats the check at its next use.
 */
import type { AccessService } from '../../../platform/access/index.ts';
import type { ModuleContext } from '../../../platform/context/index.ts';
import type { RunPrivacy, RunResource } from '../../../platform/tool-base/index.ts';
import { errorMessage } from '../../../shared/error-message.ts';
import { collectionEntries } from './collection-entries.ts';
import { CollectionService } from './collection-service.ts';
import { type TableSpec, verifiedDb } from './table-specs.ts';
import type { DatabaseRun } from './table-tools.ts';

export interface DatabaseDeps {
  tables: readonly TableSpec[];
  access: AccessService;
}

export function install({ db, entries, log }: ModuleContext, { tables, access }: DatabaseDeps) {
  const getDb = verifiedDb(() => db.apps.get(), tables);
  try {
    getDb();
  } catch (error) {
    log.error('Database tables not checked:', errorMessage(error)); // the rest of the program works without them
  }
  // Takes the database directly and not through `getDb`, so a table that fails its check does not
  // block the apps' collections.
  const collections = new CollectionService(() => db.apps.get(), access);
  entries.cap.register(collectionEntries(collections));
  return {
    collections,
    // `TableTool.acquire` reads these two context keys by name.
    runRequest(privacy: RunPrivacy, signal: AbortSignal): RunResource {
      const database: DatabaseRun = { tables, getDb, signal };
      return { key: 'database', exclusive: false, context: { database, databasePrivacy: privacy } };
    },
  };
}

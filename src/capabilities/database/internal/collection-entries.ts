import { type Entry, type EntryCaller, EntryError, entryFactory } from '../../../platform/registry/index.ts';
import { type CapEntries, recordsContracts as contracts } from '../../../shared/sdk/index.ts';
import type { CollectionService } from './collection-service.ts';

const entry = entryFactory<CapEntries>();
const base = { owner: 'database', sandbox: ['app-view', 'app-script'] } as const;
const connection = (args: { connection: string }) => args.connection;

export function collectionEntries(service: CollectionService): Entry[] {
  return [
    entry('database.get', {
      ...base,
      ...contracts['database.get'],
      kind: 'read',
      access: { action: 'database.read', connection },
      read: (args, caller) => service.get(appOf(caller), args.connection, args.id),
    }),
    entry('database.list', {
      ...base,
      ...contracts['database.list'],
      kind: 'read',
      access: { action: 'database.read', connection },
      read: (args, caller) => service.list(appOf(caller), args.connection, args.cursor, args.limit),
    }),
    entry('database.put', {
      ...base,
      ...contracts['database.put'],
      kind: 'mutate',
      access: { action: 'database.write', connection },
      run: (args, caller) => service.put(appOf(caller), args),
    }),
    entry('database.delete', {
      ...base,
      ...contracts['database.delete'],
      kind: 'mutate',
      access: { action: 'database.delete', connection },
      run: (args, caller) => service.delete(appOf(caller), args),
    }),
  ];
}

function appOf(caller: EntryCaller): string {
  if (caller.kind === 'phone' || !caller.appId) throw new EntryError('unauthorized');
  return caller.appId;
}

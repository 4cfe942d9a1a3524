import { callingApp, type Entry, entryFactory } from '../../../platform/registry/index.ts';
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
      read: (args, caller) => service.get(callingApp(caller), args.connection, args.id),
    }),
    entry('database.list', {
      ...base,
      ...contracts['database.list'],
      kind: 'read',
      access: { action: 'database.read', connection },
      read: (args, caller) => service.list(callingApp(caller), args.connection, args.cursor, args.limit),
    }),
    entry('database.put', {
      ...base,
      ...contracts['database.put'],
      kind: 'mutate',
      access: { action: 'database.write', connection },
      run: (args, caller) => service.put(callingApp(caller), args),
    }),
    entry('database.delete', {
      ...base,
      ...contracts['database.delete'],
      kind: 'mutate',
      access: { action: 'database.delete', connection },
      run: (args, caller) => service.delete(callingApp(caller), args),
    }),
  ];
}

import { callingApp, type Entry, entryFactory } from '../../../platform/registry/index.ts';
import { recordsContracts } from '../../../shared/sdk/index.ts';
import type { CollectionService } from './collection-service.ts';

const entry = entryFactory(recordsContracts, { owner: 'database', sandbox: ['app-view', 'app-script'] });
const connection = (args: { connection: string }) => args.connection;

export function collectionEntries(service: CollectionService): Entry[] {
  return [
    entry('database.get', {
      access: { action: 'database.read', connection },
      read: (args, caller) => service.get(callingApp(caller), args.connection, args.id),
    }),
    entry('database.list', {
      access: { action: 'database.read', connection },
      read: (args, caller) => service.list(callingApp(caller), args.connection, args.cursor, args.limit),
    }),
    entry('database.put', {
      access: { action: 'database.write', connection },
      run: (args, caller) => service.put(callingApp(caller), args),
    }),
    entry('database.delete', {
      access: { action: 'database.delete', connection },
      run: (args, caller) => service.delete(callingApp(caller), args),
    }),
  ];
}

import type { ConnectorManifest } from '../../platform/access/index.ts';

export const DATABASE_CONNECTOR: ConnectorManifest = {
  id: 'database',
  name: 'Database',
  description: 'Tables your apps keep on this computer.',
  icon: 'database',
  group: 'app-data',
  multiple: false,
  actions: [
    { id: 'database.find', label: 'Find records', kind: 'read', tools: ['find_records'] },
    { id: 'database.write', label: 'Write records', kind: 'write', tools: [] },
    { id: 'database.delete', label: 'Delete records', kind: 'write', tools: [] },
    { id: 'database.read', label: 'Read record', kind: 'read', tools: ['read_record'] },
  ],
};

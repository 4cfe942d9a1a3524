import type { AccessConnection, ConnectorManifest } from '../../platform/access/index.ts';

export const FILESYSTEM_CONNECTOR: ConnectorManifest = {
  id: 'fs',
  name: 'Filesystem',
  description: 'The shared SQLite disk for apps, skills and references.',
  icon: 'folder',
  group: 'data',
  multiple: true,
  actions: [
    { id: 'fs.read', label: 'Read virtual files', kind: 'read', defaultLevel: 'ask', tools: [] },
    { id: 'fs.write', label: 'Change virtual files', kind: 'write', tools: [] },
    { id: 'fs.loadApp', label: 'Load apps from virtual files', kind: 'write', defaultLevel: 'ask', tools: [] },
  ],
};

/** The resource that stands for one mount of the virtual disk. */
export function filesystemConnection(mountPath: string): AccessConnection {
  return {
    id: `fs:mount:${mountPath.slice(1)}`,
    connectorId: 'fs',
    name: mountPath,
    owner: 'user',
    ref: mountPath,
    isDefault: false,
  };
}

export const FILESYSTEM_CONNECTIONS = ['/apps', '/skills', '/references'].map(filesystemConnection);

import type { AccessConnection, ConnectorManifest } from '../../platform/access/index.ts';

export const FILESYSTEM_CONNECTOR: ConnectorManifest = {
  id: 'fs',
  name: 'Filesystem',
  description: 'The shared SQLite disk for apps, skills and references.',
  icon: 'folder',
  group: 'data',
  multiple: true,
  actions: [
    {
      id: 'fs.read',
      label: 'Read virtual files',
      kind: 'read',
      defaultLevel: 'ask',
      summary: 'Read files within this virtual disk mount.',
      tools: [],
    },
    {
      id: 'fs.write',
      label: 'Change virtual files',
      kind: 'write',
      summary: 'Create, change, move or delete files within this mount.',
      tools: [],
    },
    {
      id: 'fs.loadApp',
      label: 'Load apps from virtual files',
      kind: 'write',
      defaultLevel: 'ask',
      summary:
        'Read app source in this mount, install its fixed package, and register its SDK actions. App permissions remain separate.',
      tools: [],
    },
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

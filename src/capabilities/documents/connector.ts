/*
 * Describes the generated files to access control as one connector with a single read action and
 * one connection.
 */
import type { AccessConnection, ConnectorManifest } from '../../platform/access/index.ts';

export const FILES_CONNECTOR: ConnectorManifest = {
  id: 'files',
  name: 'Files',
  description: 'Files Zivra saved for you.',
  icon: 'folder',
  group: 'data',
  multiple: false,
  actions: [{ id: 'files.list', label: 'List files', kind: 'read', tools: ['list_files'] }],
};

/**
 * `connectorId` must equal the connector's `id` above.
 */
export const FILES_CONNECTION: AccessConnection = {
  id: 'files:generated',
  connectorId: 'files',
  name: 'Zivra files',
  owner: 'user',
  ref: 'generated',
  isDefault: true,
};

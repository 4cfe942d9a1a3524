import type { AccessConnection, ConnectorManifest } from '../../platform/access/index.ts';

export const CLOCK_CONNECTOR: ConnectorManifest = {
  id: 'clock',
  name: 'Clock',
  description: 'Read the desktop time and time zones.',
  icon: 'clock',
  group: 'desktop',
  multiple: false,
  actions: [{ id: 'clock.read', label: 'Read time', kind: 'read', tools: [] }],
};

export const CLOCK_CONNECTION: AccessConnection = {
  id: 'clock:local',
  connectorId: 'clock',
  name: 'This desktop',
  owner: 'user',
  ref: 'local',
  isDefault: true,
};

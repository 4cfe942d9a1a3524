import type { AccessConnection, ConnectorManifest } from '../../platform/access/index.ts';

export const PROFILE_CONNECTOR: ConnectorManifest = {
  id: 'profile',
  name: 'Profile',
  description: 'Your saved profile fields.',
  icon: 'user',
  group: 'data',
  multiple: false,
  actions: [
    { id: 'profile.read', label: 'Read profile', kind: 'read', levels: ['off', 'allow'], tools: [] },
    { id: 'profile.save', label: 'Save to profile', kind: 'write', tools: [] },
  ],
};

export const PROFILE_CONNECTION: AccessConnection = {
  id: 'profile:me',
  connectorId: 'profile',
  name: 'Me',
  owner: 'profile',
  ref: 'me',
  isDefault: true,
};

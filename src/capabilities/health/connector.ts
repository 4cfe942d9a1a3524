import type { ConnectorManifest } from '../../platform/access/index.ts';

export const APPLE_HEALTH_CONNECTOR: ConnectorManifest = {
  id: 'apple-health',
  name: 'Apple Health',
  description: 'Share selected Health types from Zivra on your paired iPhone. Apple keeps read permission private.',
  icon: 'heart',
  group: 'data',
  multiple: true,
  actions: [
    { id: 'apple-health.read', label: 'Read shared daily values', kind: 'read', defaultLevel: 'ask', tools: [] },
  ],
};

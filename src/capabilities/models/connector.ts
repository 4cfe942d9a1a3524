import type { ConnectorManifest } from '../../platform/access/index.ts';

export const AI_CONNECTOR: ConnectorManifest = {
  id: 'ai',
  name: 'AI',
  description: 'The AI subscriptions and API keys Zivra can use.',
  icon: 'sparkles',
  group: 'account',
  multiple: false,
  add: 'sign-in',
  actions: [
    { id: 'ai.use', label: 'Use AI', kind: 'write', defaultLevel: 'allow', levels: ['off', 'allow'], tools: [] },
  ],
};

/*
 * Declares desktop notifications to the access system as a connector with one write action that
 * asks by default, plus its one ready-made connection.
 */
import type { AccessConnection, ConnectorManifest } from '../../platform/access/index.ts';

export const NOTIFICATIONS_CONNECTOR: ConnectorManifest = {
  id: 'notifications',
  name: 'Notifications',
  description: 'Show an app alert on this desktop.',
  icon: 'bell',
  group: 'desktop',
  multiple: false,
  actions: [
    {
      id: 'notifications.show',
      label: 'Show desktop alerts',
      kind: 'write',
      defaultLevel: 'ask',
      summary: 'Show text in a desktop notification. It can appear in OS previews.',
      tools: [],
    },
  ],
};

/**
 * `connectorId` has to match the manifest's `id`, which ties the two together.
 */
export const NOTIFICATIONS_CONNECTION: AccessConnection = {
  id: 'notifications:desktop',
  connectorId: 'notifications',
  name: 'Desktop notifications',
  owner: 'user',
  ref: 'desktop',
  isDefault: true,
};

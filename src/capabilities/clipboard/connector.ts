import type { AccessConnection, ConnectorManifest } from '../../platform/access/index.ts';

export const CLIPBOARD_CONNECTOR: ConnectorManifest = {
  id: 'clipboard',
  name: 'Clipboard',
  description: 'Read or copy plain text on this desktop.',
  icon: 'clipboard',
  group: 'desktop',
  multiple: false,
  actions: [
    {
      id: 'clipboard.read',
      label: 'Read copied text',
      kind: 'read',
      defaultLevel: 'ask',
      summary: 'Read text copied from any desktop app. It can contain private data.',
      tools: [],
    },
    {
      id: 'clipboard.write',
      label: 'Copy text',
      kind: 'write',
      defaultLevel: 'ask',
      summary: 'Replace the text on the desktop clipboard.',
      tools: [],
    },
  ],
};

export const CLIPBOARD_CONNECTION: AccessConnection = {
  id: 'clipboard:system',
  connectorId: 'clipboard',
  name: 'Desktop clipboard',
  owner: 'user',
  ref: 'system',
  isDefault: true,
};

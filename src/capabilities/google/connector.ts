import type { ConnectorManifest } from '../../platform/access/index.ts';

export const GOOGLE_CONNECTORS: readonly ConnectorManifest[] = [
  googleConnector('gmail', 'Gmail', 'Search mail and read message metadata.', 'mail'),
  googleConnector('drive', 'Google Drive', 'Search file metadata.', 'folder'),
  googleConnector('docs', 'Google Docs', 'Read plain document body text.', 'file-text'),
];

function googleConnector(id: string, name: string, description: string, icon: string): ConnectorManifest {
  return {
    id,
    name,
    description,
    icon,
    group: 'account',
    multiple: true,
    add: 'sign-in',
    actions: [{ id: `${id}.read`, label: `Read ${name}`, kind: 'read', defaultLevel: 'ask', tools: [] }],
  };
}

import type { AccessConnection, ConnectorManifest } from '../../platform/access/index.ts';

export const ZIVRA_CONNECTOR: ConnectorManifest = {
  id: 'zivra',
  name: 'Zivra',
  description: 'This app: its screens, workspace tabs and settings.',
  icon: 'app-window',
  group: 'desktop',
  multiple: false,
  actions: [
    { id: 'zivra.show_record', label: 'Show record', kind: 'write', defaultLevel: 'allow', tools: ['attach_record'] },
    { id: 'zivra.read_screen', label: 'Read screen', kind: 'read', tools: ['read_resource', 'read_screen'] },
    {
      id: 'zivra.workspace',
      label: 'Open or close workspace',
      kind: 'write',
      defaultLevel: 'allow',
      tools: ['set_workspace_open', 'apps_open_preview'],
    },
    { id: 'zivra.switch_tab', label: 'Switch tab', kind: 'write', defaultLevel: 'allow', tools: ['switch_tab'] },
    { id: 'zivra.close_tab', label: 'Close tab', kind: 'write', defaultLevel: 'allow', tools: ['close_tab'] },
    { id: 'zivra.go_to_app', label: 'Go to app', kind: 'write', defaultLevel: 'allow', tools: ['go_to_app'] },
    { id: 'zivra.open_item', label: 'Open item', kind: 'write', defaultLevel: 'allow', tools: ['open_item'] },
    {
      id: 'zivra.app_nav',
      label: 'Show or hide app nav',
      kind: 'write',
      defaultLevel: 'allow',
      tools: ['set_app_nav'],
    },
    {
      id: 'zivra.sidebar',
      label: 'Expand or collapse sidebar',
      kind: 'write',
      defaultLevel: 'allow',
      tools: ['set_sidebar'],
    },
    { id: 'zivra.read_settings', label: 'Read settings', kind: 'read', tools: ['read_settings'] },
    {
      id: 'zivra.read_activity',
      label: 'Read activity',
      kind: 'read',
      summary: 'Zivra reads the recent runs of your apps.',
      tools: ['activity_recent'],
    },
    {
      id: 'zivra.change_setting',
      label: 'Change setting',
      kind: 'write',
      summary: 'Zivra changes one setting: the theme or keep awake.',
      tools: ['change_setting'],
    },
  ],
};

export const ZIVRA_CONNECTION: AccessConnection = {
  id: 'zivra:app',
  connectorId: 'zivra',
  name: 'This app',
  owner: 'user',
  ref: 'app',
  isDefault: true,
};

import type { AccessConnection, ConnectorManifest } from '../../platform/access/index.ts';

export const BROWSER_CONNECTOR: ConnectorManifest = {
  id: 'browser',
  name: 'Browser',
  description: 'Pages open in your workspace.',
  icon: 'globe',
  group: 'desktop',
  multiple: false,
  actions: [
    {
      id: 'browser.debug',
      label: 'Browser debugging',
      kind: 'write',
      defaultLevel: 'ask',
      summary:
        'Run page code, inspect network data, and change websites in app-owned browser tabs. This includes authenticated site data.',
      tools: [],
    },
    { id: 'browser.open', label: 'Open page', kind: 'read', tools: ['open_page', 'open_url'] },
    {
      id: 'browser.read',
      label: 'Read page',
      kind: 'read',
      tools: ['snapshot', 'scan_form', 'get_options', 'detect_form_frame'],
    },
    { id: 'browser.screenshot', label: 'Take screenshot', kind: 'read', tools: ['screenshot'] },
    {
      id: 'browser.interact',
      label: 'Click and type',
      kind: 'write',
      defaultLevel: 'allow',
      tools: ['click', 'press_key', 'scroll_to'],
    },
    { id: 'browser.fill', label: 'Fill form', kind: 'write', defaultLevel: 'allow', tools: ['fill_field', 'choose'] },
    { id: 'browser.upload', label: 'Upload files', kind: 'write', defaultLevel: 'allow', tools: ['upload_files'] },
    {
      id: 'browser.submit',
      label: 'Submit form',
      kind: 'write',
      summary: "Zivra clicks the page's submit control only after you approve.",
      tools: ['submit'],
    },
  ],
};

export const BROWSER_CONNECTION: AccessConnection = {
  id: 'browser:workspace',
  connectorId: 'browser',
  name: 'Workspace browser',
  owner: 'user',
  ref: 'workspace',
  isDefault: true,
};

import type { ConnectorManifest } from '../../platform/access/index.ts';

export const APPLE_CALENDAR_CONNECTOR: ConnectorManifest = {
  id: 'apple-calendar',
  name: 'Apple Calendar',
  description: 'Calendars on this Mac. System permission is separate from app Access.',
  icon: 'calendar',
  group: 'data',
  multiple: true,
  actions: [{ id: 'apple-calendar.read', label: 'Read calendars', kind: 'read', defaultLevel: 'ask', tools: [] }],
};

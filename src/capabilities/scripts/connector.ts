/*
 * Declares the connectors by which one app may use the scripts and the schedules of another. Each
 * has a single write action that starts at 'off', so an app has no access until its level is
 * raised.
 */
import type { ConnectorManifest } from '../../platform/access/index.ts';

/**
 * The id is also the prefix of the connection ids, as in `scripts:notes`, so the two must change
 * together. Several connections are allowed, as each app with scripts has its own.
 */
export const SCRIPT_CONNECTOR: ConnectorManifest = {
  id: 'scripts',
  name: 'Scripts',
  description: 'Run installed app scripts and read your runs.',
  icon: 'code',
  group: 'app-data',
  multiple: true,
  actions: [{ id: 'scripts.run', label: 'Run scripts', kind: 'write', defaultLevel: 'off', tools: [] }],
};

/**
 * The action id must equal the one that the schedule entries check, or no level set by the user
 * would apply to them.
 */
export const SCHEDULE_CONNECTOR: ConnectorManifest = {
  id: 'schedules',
  name: 'Schedules',
  description: 'Manage script schedules for an installed app.',
  icon: 'calendar',
  group: 'app-data',
  multiple: true,
  actions: [{ id: 'schedules.manage', label: 'Manage schedules', kind: 'write', defaultLevel: 'off', tools: [] }],
};

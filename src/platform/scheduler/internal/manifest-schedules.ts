import type { AppDefinition } from '../../../shared/sdk/index.ts';
import { newScheduleRow, type ScheduleRow, targetColumns } from './schedule-rows.ts';
import type { ScheduleStore } from './schedule-store.ts';
import { nextTime, resolveZone, type ScheduleDraft } from './time-rule.ts';

/** The schedules that the manifest declares, their zones resolved. Refuses one that has no next time. */
export function manifestSchedules(
  definition: AppDefinition,
  revision: string,
  now: number,
  localZone?: string,
): ScheduleDraft[] {
  const declared = definition.formatVersion === 2 ? (definition.schedules ?? []) : [];
  return declared.map(({ name, script, cron, timeZone: zone, input }) => {
    const timeZone = resolveZone(zone, localZone);
    nextTime(cron, timeZone, now);
    const target = { kind: 'script' as const, script, input };
    return { appId: definition.id, definitionRevision: revision, name, cron, timeZone, target };
  });
}

/**
 * Brings the app's schedules to a new package: all are paused, those of the manifest that nobody edited follow it, and
 * new ones arrive. What the owner removed does not come back.
 */
export function followManifest(
  store: ScheduleStore,
  { id, name: appName }: AppDefinition,
  revision: string,
  seeds: readonly ScheduleDraft[],
): void {
  const rows = store.appRows(id);
  for (const row of rows) {
    if (row.removed_at !== null || row.delivery_revision === revision) continue;
    const isUnedited = row.source === 'manifest' && !row.user_modified;
    const seed = seeds.find(({ name }) => name === row.manifest_key);
    store.put({
      ...row,
      ...(isUnedited && (seed ? seededColumns(seed) : { retired: 1 })),
      app_name: appName,
      delivery_revision: revision,
      enabled: 0,
      next_at: null,
      version: row.version + 1,
    });
  }
  for (const seed of seeds) {
    if (rows.some((row) => row.manifest_key === seed.name)) continue;
    store.put(newScheduleRow(seed, appName, { source: 'manifest', manifest_key: seed.name }));
  }
}

function seededColumns(seed: ScheduleDraft): Partial<ScheduleRow> {
  return {
    name: seed.name,
    cron: seed.cron,
    time_zone: seed.timeZone,
    definition_revision: seed.definitionRevision,
    retired: 0,
    ...targetColumns(seed.target),
  };
}

/*
 * Turns app data into the labels, counts and short texts that screens show. The functions are pure
 * and share no state; the two label tables are keyed by the contract's own unions, so a new source
 * or state fails type checking until it has a label.
 */
import type { AppSummary } from '../../src/shared/platform-contracts/apps.ts';
import type { ScheduleView } from '../../src/shared/sdk/contracts/schedules.ts';
import { counted } from '../chat/counted.ts';
import type { BadgeTone } from '../kit/index.ts';

export const APP_SOURCE_LABELS: Record<AppSummary['source'], string> = {
  bundled: 'Built in',
  imported: 'Imported',
  development: 'In development',
};

export const APP_STATE_LABELS: Record<AppSummary['state'], { label: string; tone: BadgeTone }> = {
  loading: { label: 'Loading', tone: 'accent' },
  ready: { label: 'Ready', tone: 'green' },
  unavailable: { label: 'Unavailable', tone: 'red' },
  stopping: { label: 'Stopping', tone: 'accent' },
  disabled: { label: 'Disabled', tone: 'neutral' },
};

/** Such as "2 views · 1 schedule". */
export function appContentsLine(views: number, functions: number, schedules: number): string {
  // Zero views is still stated, while zero functions or schedules yield `false`, which the filter
  // drops: 0, 3, 0 gives "No views · 3 functions".
  return [
    views > 0 ? counted(views, 'view') : 'No views',
    functions > 0 && counted(functions, 'function'),
    schedules > 0 && counted(schedules, 'schedule'),
  ]
    .filter(Boolean)
    .join(' · ');
}

/** How many schedules each app has. */
export function scheduleCountsByApp(schedules: Pick<ScheduleView, 'appId' | 'removedAt'>[]): Map<string, number> {
  // An app whose schedules are all removed gets no entry at all, so callers must fall back to 0.
  const byApp = Map.groupBy(
    schedules.filter(({ removedAt }) => removedAt === null),
    ({ appId }) => appId,
  );
  return new Map([...byApp].map(([appId, own]) => [appId, own.length]));
}

/** Such as "Weekly digest" for the view `weekly-digest`. */
export function humanizeViewName(name: string): string {
  // Trims before capitalizing, since a leading hyphen would otherwise leave a space as the first
  // character.
  const words = name.replaceAll(/[-_]+/g, ' ').trim();
  return words.charAt(0).toUpperCase() + words.slice(1);
}

/** Enough of it to tell two versions apart. */
export function shortRevision(revision: string): string {
  return revision.slice(0, 12);
}

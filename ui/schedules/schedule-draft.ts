/*
 * Prepares what the schedule editor works on: the apps with their scripts and profiles, and a
 * draft that is either new or copied from a stored schedule. The target builders fill a draft with
 * the first thing an app offers, and a last check tells whether a target still exists in the app
 * and the model list.
 */
import type { ScheduleTarget, ScheduleView, TargetCatalog } from '../../src/shared/sdk/contracts/schedules.ts';
import type { ModelCatalog } from '../../src/shared/sdk/schemas.ts';
import type { ScheduleCalls } from './run-outcomes.ts';
import { defaultScriptInput } from './script-input.ts';

export type TargetApp = TargetCatalog['apps'][number];
export type ModelConnection = ModelCatalog['connections'][number];

/** What the editor edits. */
export interface ScheduleDraft {
  appId: string;
  definitionRevision: string;
  name: string;
  cron: string;
  timeZone: string;
  target: ScheduleTarget;
}

export interface EditorContent {
  apps: TargetApp[];
  /** The schedule being edited; null for a new one. */
  schedule: ScheduleView | null;
  draft: ScheduleDraft;
}

export async function loadEditor(calls: ScheduleCalls, scheduleId: string | null): Promise<EditorContent> {
  const apps = await readTargets(calls);
  if (scheduleId === null) return { apps, schedule: null, draft: newDraft() };
  // The draft takes the target that stands beside the schedule in the answer, not the schedule's
  // own target field.
  const { schedule, target } = await calls.call('scheduleAdmin.get', { id: scheduleId });
  const { appId, definitionRevision, name, cron, timeZone } = schedule;
  return { apps, schedule, draft: { appId, definitionRevision, name, cron, timeZone, target } };
}

/** What every app can run. */
export async function readTargets(calls: Pick<ScheduleCalls, 'call'>): Promise<TargetApp[]> {
  const apps: TargetApp[] = [];
  let cursor: string | null = null;
  // The first call goes out without a cursor, and each answer brings the next one until it is
  // null. With 45 apps, full pages of 20 make three calls.
  do {
    const page: TargetCatalog = await calls.call('scheduleAdmin.targets', { limit: 20, ...(cursor && { cursor }) });
    apps.push(...page.apps);
    cursor = page.nextCursor;
  } while (cursor !== null);
  return apps;
}

function newDraft(): ScheduleDraft {
  const { timeZone } = Intl.DateTimeFormat().resolvedOptions();
  const target = scriptTarget(undefined);
  // The cron text means every day at 09:00, in the browser's time zone.
  return { appId: '', definitionRevision: '', name: '', cron: '0 9 * * *', timeZone, target };
}

/** The app's script of this name, or its first, with the input that it starts with. */
export function scriptTarget(app: TargetApp | undefined, name?: string): ScheduleTarget {
  // A name that the app does not offer finds no script and does not fall back to the first.
  const script = name === undefined ? app?.scripts[0] : app?.scripts.find((it) => it.name === name);
  return { kind: 'script', script: script?.name ?? '', input: defaultScriptInput(script?.inputSchema) };
}

export function harnessTarget(app: TargetApp | undefined): ScheduleTarget {
  return { kind: 'harness', profile: app?.profiles[0]?.name ?? '', model: '', message: '' };
}

/** What an app can do first: run a script, or else an agent. */
export function firstTarget(app: TargetApp): ScheduleTarget {
  return app.scripts.length > 0 ? scriptTarget(app) : harnessTarget(app);
}

/**
 * Checks names against what is offered now. A harness target needs both its model and its profile;
 * its message is not looked at here.
 */
export function isTargetComplete(target: ScheduleTarget, app: TargetApp, connections: ModelConnection[]): boolean {
  if (target.kind === 'script') return app.scripts.some(({ name }) => name === target.script);
  const hasModel = connections.some(({ models }) => models.some(({ ref }) => ref === target.model));
  return hasModel && app.profiles.some(({ name }) => name === target.profile);
}

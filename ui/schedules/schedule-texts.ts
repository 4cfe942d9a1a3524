import { RegistryError } from '../../src/shared/sdk/registry-error.ts';
import type { Status } from '../kit/status-dot.tsx';

export const SCRIPT_RUN_LABELS: Record<string, string> = {
  queued: 'Queued',
  running: 'Running',
  finishing: 'Finishing',
  cancelling: 'Cancelling',
  completed: 'Done',
  cancelled: 'Cancelled',
  failed: 'Failed',
  interrupted: 'Interrupted',
};

interface InputSchema {
  required?: string[];
  properties?: Record<string, { type?: unknown }>;
}

const EMPTY_VALUES: Partial<Record<string, null | false | ''>> = { null: null, boolean: false, string: '' };

/** What a script's input starts as: every required value that can be empty. */
export function defaultScriptInput(schema: InputSchema | undefined): Record<string, null | false | ''> {
  const entries = (schema?.required ?? []).flatMap((name) => {
    const value = EMPTY_VALUES[String(schema?.properties?.[name]?.type)];
    return value === undefined ? [] : [[name, value] as const];
  });
  return Object.fromEntries(entries);
}

export function formatScheduleTime(time: number | null, zone: string, short = false): string {
  if (time === null) return '—';
  const text = new Intl.DateTimeFormat(undefined, {
    timeZone: zone,
    month: 'short',
    day: 'numeric',
    hour: '2-digit',
    minute: '2-digit',
    ...(!short && { year: 'numeric', timeZoneName: 'longOffset' }),
  }).format(time);
  return short ? text : `${text} · ${zone}`;
}

type Target = { kind: 'script'; script: string } | { kind: 'harness'; profile: string; model: string };

export function scheduleTargetLabel(target: Target): string {
  return target.kind === 'script' ? `Script: ${target.script}` : `Harness: ${target.profile} · ${target.model}`;
}

export function scheduleErrorText(error: unknown): string {
  const hasText = error instanceof RegistryError && error.message !== error.code;
  return hasText ? error.message : 'The schedule could not change. Check the app, input, and Access settings.';
}

export function runStatus(state: string | null | undefined): Status | null {
  switch (state) {
    case 'completed':
      return 'done';
    case 'failed':
    case 'interrupted':
    case 'cancelled':
    case 'unavailable':
      return 'failed';
    case 'queued':
    case 'running':
    case 'finishing':
    case 'cancelling':
      return 'running';
    default:
      return null;
  }
}

/** Of one time that a schedule was due. */
export function occurrenceStatus(occurrenceState: string, runState: string | null | undefined): Status {
  if (occurrenceState === 'pending') return 'queued';
  if (occurrenceState === 'skipped') return 'waiting';
  return runStatus(runState) ?? 'unknown';
}

/*
 * Runs a schedule or switches it on and off for a list, and keeps one busy flag and one error text
 * for all its rows. Both actions go through act, which sets the flag, clears the old error and
 * turns a rejected call into text. Each call carries the version the row was drawn with as
 * expectedVersion.
 */
import { useRef, useState } from 'react';
import type { ScheduleView } from '../../src/shared/sdk/contracts/schedules.ts';
import type { ScheduleCalls } from './run-outcomes.ts';
import { deniedText, scheduleErrorText } from './schedule-texts.ts';

/** What a list does to its schedules, one thing at a time. The list itself shows what came of it. */
export function useScheduleActions(
  calls: ScheduleCalls,
  onFired: (scheduleId: string) => void = () => {},
  errorText = scheduleErrorText,
) {
  const [isBusy, setIsBusy] = useState(false);
  const [error, setError] = useState<string | null>(null);
  /** By schedule. After a lost answer the same key asks for the same run. */
  const requestKeys = useRef(new Map<string, { version: number; requestKey: string }>());

  // The catch comes before the last line, so the busy flag falls after a failure as well as after
  // a success. A call made while the rendered flag is up is dropped, not queued.
  async function act(action: () => Promise<void>) {
    if (isBusy) return;
    setIsBusy(true);
    setError(null);
    await action().catch((failure) => setError(errorText(failure)));
    setIsBusy(false);
  }

  const runNow = (schedule: ScheduleView) =>
    act(async () => {
      const { id, version } = schedule;
      // A key is reused only for the version it was made for. If a run at version 3 gets no
      // answer, the next try at version 3 sends the same key; once the schedule is at version 4, a
      // new key is made.
      const known = requestKeys.current.get(id);
      const requestKey = known?.version === version ? known.requestKey : crypto.randomUUID();
      requestKeys.current.set(id, { version, requestKey });
      const { state, reason } = await calls.call('scheduleAdmin.runNow', { id, expectedVersion: version, requestKey });
      // Reached only when an answer came, since a rejected call leaves the function above. The
      // next run then gets a key of its own.
      requestKeys.current.delete(id);
      if (state === 'skipped')
        setError(
          `Run did not start: ${reason ?? 'unavailable'}${reason === 'denied' ? `. ${deniedText(schedule)}` : ''}`,
        );
      // Also called for a skipped run, as that too was answered.
      onFired(id);
    });

  const toggle = ({ id, version, enabled }: ScheduleView) =>
    act(async () => {
      await calls.call('scheduleAdmin.setEnabled', { id, expectedVersion: version, enabled: !enabled });
    });

  return { isBusy, error, clearError: () => setError(null), runNow, toggle };
}

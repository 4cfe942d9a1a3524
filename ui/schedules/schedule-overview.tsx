/*
 * Draws the schedule list: three count cards, a filter with a switch for removed schedules, and a
 * table with one row for each schedule that passes the filter. Only the filter is state here. The
 * schedules, the selection and the switch come in as props, and changes to them go out through
 * callbacks. The row actions travel as one rest object from the overview into the rows, so a
 * member added to `RowActions` reaches them without further wiring. A press on the name and a
 * press on the last run both end in `onSelect`, the latter with a run id.
 */
import { ChevronRight } from 'lucide-react';
import { useState } from 'react';
import type { ScheduleView } from '../../src/shared/sdk/contracts/schedules.ts';
import { AppInitial } from '../apps/app-marks.tsx';
import { Badge, Button, classNames, ignoreDoubleClick, SegmentedControl, type Status, Switch } from '../kit/index.ts';
import { cronToWords, deniedText, formatScheduleTime, runStatus, scheduleTargetLabel } from './schedule-texts.ts';

type Filter = 'all' | 'on' | 'paused';

const FILTERS = [
  { value: 'all', label: 'All' },
  { value: 'on', label: 'On' },
  { value: 'paused', label: 'Paused' },
] as const;

/**
 * What each row gets unchanged from the overview. `isBusy` is one flag for the whole table, so an
 * action on one schedule marks the buttons and switches of all rows.
 */
interface RowActions {
  isBusy: boolean;
  /**
   * Without a `runId`, or with null, the schedule is chosen but no particular run of it.
   */
  onSelect(scheduleId: string, runId?: string | null): void;
  onRunNow(schedule: ScheduleView): void;
  onToggle(schedule: ScheduleView): void;
}

/** How many schedules are on, and the table of them. */
export function ScheduleOverview({
  schedules,
  selectedId,
  showsRemoved,
  onShowRemoved,
  ...actions
}: RowActions & {
  schedules: ScheduleView[];
  selectedId: string | undefined;
  showsRemoved: boolean;
  onShowRemoved(shows: boolean): void;
}) {
  const [filter, setFilter] = useState<Filter>('all');
  // 'on' compares `enabled` with true and 'paused' compares it with false; 'all' skips the
  // comparison. `removedAt` plays no part, so a removed schedule that is not enabled is listed
  // under 'paused', though the Paused card does not count it.
  const shown = schedules.filter(({ enabled }) => filter === 'all' || enabled === (filter === 'on'));
  return (
    <>
      <ScheduleCounts schedules={schedules} />
      <div className="schedule-tools">
        <SegmentedControl<Filter>
          name="schedule-filter"
          aria-label="Schedule filter"
          options={FILTERS}
          value={filter}
          onChange={setFilter}
        />
        <Switch
          label="Show removed"
          className="switch-line"
          checked={showsRemoved}
          onChange={({ target }) => onShowRemoved(target.checked)}
        />
      </div>
      {shown.length > 0 && (
        <div className="table-frame">
          <table className="table schedules-table">
            <thead>
              <tr>
                <th>Schedule</th>
                <th>Runs</th>
                <th>Next run</th>
                <th>Last run</th>
                <th>
                  <span className="sr-only">Actions</span>
                </th>
                <th>On</th>
              </tr>
            </thead>
            <tbody>
              {shown.map((schedule) => (
                <ScheduleRow
                  key={schedule.id}
                  schedule={schedule}
                  isSelected={schedule.id === selectedId}
                  {...actions}
                />
              ))}
            </tbody>
          </table>
        </div>
      )}
      {shown.length === 0 && schedules.length > 0 && <p className="card nothing muted">No schedules match.</p>}
    </>
  );
}

/**
 * Gets the unfiltered list, so the numbers stay the same when the filter changes. The cards may
 * overlap: a schedule that is neither enabled nor available counts as paused and as needing
 * attention.
 */
function ScheduleCounts({ schedules }: { schedules: ScheduleView[] }) {
  const kept = schedules.filter(({ removedAt }) => removedAt === null);
  // Being enabled is not enough: an enabled schedule that is unavailable is missing here and,
  // unless removed, counts as troubled below.
  const on = schedules.filter(({ enabled, available }) => enabled && available);
  const paused = kept.filter(({ enabled }) => !enabled);
  const troubled = kept.filter(({ lastState, available }) => lastState === 'failed' || !available);
  // `flatMap` drops the empty arrays that stand in for null, so times of 500, null and 300 become
  // [500, 300], and the next run is 300.
  const times = on.flatMap(({ nextAt }) => nextAt ?? []);
  // `Math.min()` of nothing is Infinity, which cannot be formatted as a date; null is shown as a
  // dash.
  const nextAt = times.length > 0 ? Math.min(...times) : null;
  // Schedules in this card may have different time zones, so their earliest time is told in the
  // viewer's zone. The rows use each schedule's own.
  const zone = Intl.DateTimeFormat().resolvedOptions().timeZone;
  return (
    <ul className="stats">
      <li className="card stat">
        <span>On</span>
        <b>{on.length}</b>
        <p>Next run: {formatScheduleTime(nextAt, zone, true)}</p>
      </li>
      <li className="card stat">
        <span>Paused</span>
        <b>{paused.length}</b>
        <p>Will not run until you turn them on</p>
      </li>
      <li className={classNames('card stat', troubled.length > 0 && 'stat-attention')}>
        <span>Needs attention</span>
        <b>{troubled.length}</b>
        <p>Check failed or unavailable schedules</p>
      </li>
    </ul>
  );
}

/**
 * Availability goes into `disabled` and `isBusy` into `aria-disabled`. The switch is disabled only
 * when the schedule is both off and unavailable, so one that became unavailable while on can still
 * be paused.
 */
function ScheduleRow({
  schedule,
  isSelected,
  isBusy,
  onSelect,
  onRunNow,
  onToggle,
}: RowActions & { schedule: ScheduleView; isSelected: boolean }) {
  const { id, appName, name, cron, timeZone, enabled, available, unavailableReason } = schedule;
  const line = `${appName} · ${scheduleTargetLabel(schedule.target)}`;
  // The words from `cronToWords` do not name the zone, so the exact rule and its zone stand below
  // them.
  const rule = `${cron} · ${timeZone}`;
  return (
    <tr aria-selected={isSelected}>
      <td>
        <div className="schedule-name">
          <AppInitial name={appName} size="small" />
          <span>
            <button
              type="button"
              aria-label={`${appName} · ${name}`}
              title={`${name}\n${line}`}
              onClick={() => onSelect(id)}
            >
              {name}
            </button>
            <small>{line}</small>
          </span>
        </div>
        {unavailableReason && <Badge tone="red">{unavailableReason.replaceAll('_', ' ')}</Badge>}
      </td>
      <td title={cron}>
        <span className="ellipsis">{cronToWords(cron)}</span>
        <small className="mono ellipsis" title={rule}>
          {rule}
        </small>
      </td>
      <td className={enabled ? undefined : 'muted'}>
        {enabled ? formatScheduleTime(schedule.nextAt, timeZone, true) : 'Paused'}
      </td>
      <td>
        <LastRun schedule={schedule} onSelect={() => onSelect(id, schedule.lastRunId)} />
      </td>
      <td>
        <Button
          size="sm"
          disabled={!available}
          aria-disabled={isBusy}
          onClickCapture={ignoreDoubleClick} // the first run may still go on, and no other starts meanwhile
          onClick={() => onRunNow(schedule)}
        >
          Run now
        </Button>
      </td>
      <td>
        <Switch
          aria-label={`${enabled ? 'Pause' : 'Enable'} ${name}`}
          checked={enabled}
          disabled={!enabled && !available}
          aria-disabled={isBusy}
          onChange={() => onToggle(schedule)}
        />
      </td>
    </tr>
  );
}

const RUN_WORDS: Partial<Record<Status, string>> = { done: 'Done', failed: 'Failed', running: 'Running' };

/**
 * A press passes on `lastRunId` even when it is null, which opens the schedule without a
 * particular run.
 */
function LastRun({ schedule, onSelect }: { schedule: ScheduleView; onSelect(): void }) {
  const { lastRunId, lastState } = schedule;
  const status = runStatus(lastState);
  // A state of 'interrupted' maps to the status 'failed' and reads "Failed". 'denied' has no
  // status, so it reads "No runs", with the state itself as the small reason if there is no run
  // id. A schedule with neither state nor run shows just "No runs".
  const words = (status && RUN_WORDS[status]) ?? 'No runs';
  const reason = lastRunId === null ? lastState : null; // it was due, and no run was started
  return (
    <button
      type="button"
      className={classNames('last-run', status === 'failed' && 'row-problem')}
      title={reason === 'denied' ? deniedText(schedule) : undefined}
      onClick={onSelect}
    >
      <span>
        {words}
        {reason && <small>{reason}</small>}
      </span>
      <ChevronRight />
    </button>
  );
}

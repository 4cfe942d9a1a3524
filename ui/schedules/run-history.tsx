/*
 * Shows the runs of all schedules as a table that can be narrowed to the failed ones. The history
 * object owns the lines and loads them; this view decides how many it wants and asks for more
 * until it has them, reaches a limit or meets an error. Filter and page count are local. Each line
 * joins a schedule, one of its firings and the run, if that could be read.
 */
import { memo, useEffect, useRef, useState } from 'react';
import { useStore } from 'zustand';
import type { ScheduleView } from '../../src/shared/sdk/contracts/schedules.ts';
import { Badge, type BadgeTone, Button, catchLostFocus, Failure, Loading, SegmentedControl } from '../kit/index.ts';
import type { HistoryLine, ScheduleHistory } from './schedule-history.ts';
import { deniedText, formatScheduleTime, runStatus } from './schedule-texts.ts';

type Filter = 'all' | 'failed';

const FILTERS = [
  { value: 'all', label: 'All runs' },
  { value: 'failed', label: 'Failed' },
] as const;

/**
 * A skipped firing counts as failed, though it may have no run at all.
 */
const FAILED_STATES = ['failed', 'interrupted', 'skipped'];
const LINES_AT_ONCE = 50;
const READ_AT_ONCE = 1_000; // in search of failed runs; each is a call to main

/** What all schedules did, newest first. */
export function RunHistory({
  history,
  schedules,
  changes,
  onSelect,
}: {
  history: ScheduleHistory;
  schedules: ScheduleView[];
  /**
   * Carries no data itself: a new number makes the effect below follow the schedules again.
   */
  changes: number;
  onSelect(scheduleId: string, runId: string | null): void;
}) {
  const { lines, isLoading, isComplete, error } = useStore(history.store);
  const [filter, setFilter] = useState<Filter>('all');
  // Counts the presses of “Older runs”, plus one. Each raises both the lines shown and the lines
  // that may be read.
  const [pages, setPages] = useState(1);
  // biome-ignore lint/correctness/useExhaustiveDependencies: with each change a run may have ended
  useEffect(() => history.follow(schedules), [history, schedules, changes]);

  const section = useRef<HTMLElement>(null);
  useEffect(() => catchLostFocus(section.current!), []); // “Older runs” goes at the end

  // A line whose state is unknown becomes an empty string here, so it shows among all runs but not
  // among the failed.
  const passing = filter === 'all' ? lines : lines.filter((it) => FAILED_STATES.includes(stateOf(it) ?? ''));
  const wanted = pages * LINES_AT_ONCE;
  // True while more should be read. With the failed filter on page 1, 3 hits in 200 lines read on,
  // since 3 is below 50 and 200 below 1,000. At 1,000 lines it stops even with 3 hits, and the
  // next page allows 2,000. An error stops it too, or a failing read would repeat without end.
  const isShort = passing.length < wanted && lines.length < pages * READ_AT_ONCE && !isComplete && !error;
  // Each read that ends turns isLoading off, which runs this again. So the reads follow one
  // another until enough is there, and never start while one is under way.
  useEffect(() => {
    if (isShort && !isLoading) history.readMore();
  }, [history, isShort, isLoading]);

  const shown = passing.slice(0, wanted);
  // True also when nothing more is at hand but older lines may still be unread, so the search for
  // failed runs can go on past its limit.
  const hasMore = passing.length > wanted || !isComplete;
  return (
    <section ref={section} tabIndex={-1} className="schedules-history" aria-label="Schedule run history">
      <div className="schedule-tools">
        <SegmentedControl<Filter>
          name="run-filter"
          aria-label="Run filter"
          options={FILTERS}
          value={filter}
          onChange={setFilter}
        />
      </div>
      {error && (
        <Failure className="schedules-failure" onRetry={() => history.tryAgain()} retryLabel="Retry">
          {error}
        </Failure>
      )}
      {shown.length > 0 && (
        <div className="table-frame">
          <table className="table history-table">
            <thead>
              <tr>
                <th>Started</th>
                <th>Schedule</th>
                <th>Took</th>
                <th>Result</th>
                <th>
                  <span className="sr-only">Actions</span>
                </th>
              </tr>
            </thead>
            <tbody>
              {shown.map((line) => (
                <Line key={line.occurrence.id} {...line} onSelect={onSelect} />
              ))}
            </tbody>
          </table>
        </div>
      )}
      {lines.length > 0 && hasMore && (
        <Button variant="ghost" size="sm" className="history-more" onClick={() => setPages(pages + 1)}>
          Older runs
        </Button>
      )}
      {isShort && (
        <Loading className="history-more" role="status">
          Loading run history…
        </Loading>
      )}
      {isComplete && !isLoading && !error && lines.length === 0 && <p className="card nothing muted">No saved runs.</p>}
      <p className="footnote">Run logs stay on this computer.</p>
    </section>
  );
}

/**
 * Memoized so that added lines do not redraw the earlier ones. This holds as long as schedule,
 * occurrence, run and onSelect stay the same objects.
 */
const Line = memo(function Line({
  schedule,
  occurrence,
  run,
  onSelect,
}: HistoryLine & { onSelect(scheduleId: string, runId: string | null): void }) {
  const { runId, reason } = occurrence;
  const state = stateOf({ schedule, occurrence, run });
  // The error of the run comes first; the reason of the firing stands in when there is no run or
  // it has no error.
  const error = run?.error ?? reason;
  return (
    <tr>
      <td>{formatScheduleTime(run?.createdAt ?? occurrence.at, schedule.timeZone, true)}</td>
      <td title={`${schedule.name}\n${schedule.appName}`}>
        <b>{schedule.name}</b>
        <small>{schedule.appName}</small>
      </td>
      <td>{tookText(run)}</td>
      <td>
        <span className="run-end">
          {state ? <Badge tone={TONES[state] ?? 'neutral'}>{stateWord(state)}</Badge> : '—'}
          {error && (
            <span className="small muted">{error === 'denied' ? `denied. ${deniedText(schedule)}` : error}</span>
          )}
        </span>
      </td>
      <td>
        <Button size="sm" disabled={!runId} onClick={() => onSelect(schedule.id, runId)}>
          View log
        </Button>
      </td>
    </tr>
  );
});

/** Of the run, or of the firing that started none. Unknown for a run that cannot be read. */
function stateOf({ occurrence, run }: HistoryLine): string | undefined {
  // A firing with a run does not fall back to its own state when that run is missing, since
  // “started” would say nothing of how it went.
  return occurrence.runId ? run?.state : occurrence.state;
}

/**
 * A state without an entry gets the neutral tone.
 */
const TONES: Record<string, BadgeTone> = {
  completed: 'green',
  failed: 'red',
  interrupted: 'red',
  skipped: 'red',
  running: 'accent',
  started: 'accent',
  pending: 'accent',
};

function stateWord(state: string): string {
  // “interrupted” becomes “Interrupted”; completed alone has a word of its own.
  return state === 'completed' ? 'Done' : state.charAt(0).toUpperCase() + state.slice(1);
}

const seconds = new Intl.NumberFormat(undefined, { maximumFractionDigits: 1 });

function tookText(run: HistoryLine['run']): string {
  // A dash stands for a run that is unknown, lacks a time or is still going, as its last update is
  // not yet its end.
  if (!run?.createdAt || !run.updatedAt || runStatus(run.state) === 'running') return '—';
  // Times are in milliseconds: 1,000 to 3,460 is 2,460, shown as 2.5s where the locale uses a
  // point. A clock set back cannot give a negative time.
  return `${seconds.format(Math.max(0, run.updatedAt - run.createdAt) / 1000)}s`;
}

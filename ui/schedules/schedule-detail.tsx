/*
 * Shows a single schedule with its facts, its run history and the result of one chosen run, and
 * lets the user remove it. Two reads feed the view: one brings the schedule, its occurrences and
 * the outcomes of their runs, the other the chosen run. Both have the change count in their keys,
 * and the reload button repeats both. A removal sends the version that was read and, once it
 * succeeds, has the schedule read again, so that the view shows what has become of it.
 */
import { useEffect, useRef, useState } from 'react';
import type { OccurrenceView, ScheduledRunView, ScheduleView } from '../../src/shared/sdk/contracts/schedules.ts';
import { PrivateText } from '../chat/private-text.tsx';
import { Badge, Button, catchLostFocus, Failure, moveFocusInto, StatusDot, useReducedMotion } from '../kit/index.ts';
import { isGone, type RunOutcomes, type ScheduleCalls } from './run-outcomes.ts';
import {
  deniedText,
  formatScheduleTime,
  occurrenceStatus,
  scheduleErrorText,
  scheduleTargetLabel,
} from './schedule-texts.ts';
import { useLoaded } from './use-loaded.ts';

/** One schedule and its runs. Another number of `changes` says that there may be something new to read. */
export function ScheduleDetail({
  calls,
  outcomes,
  scheduleId: id,
  firstRunId,
  changes,
  isEditing,
  onEdit,
  onGone,
}: {
  calls: ScheduleCalls;
  outcomes: RunOutcomes;
  scheduleId: string;
  firstRunId: string | null;
  changes: number;
  isEditing: boolean;
  onEdit(): void;
  onGone(): void;
}) {
  // Counts the pages on show, starting from the newest. A higher count reads that many pages again
  // from the top instead of adding one to the old list, so runs that came in meanwhile leave no
  // gap.
  const [pages, setPages] = useState(1);
  // The prop counts at the first render and later values of it don't move the choice, so another
  // schedule needs a newly mounted component.
  const [runId, setRunId] = useState(firstRunId);
  const past = useLoaded(`${pages} ${changes}`, async () => {
    try {
      return await readPast(calls, outcomes, id, pages);
    } catch (error) {
      // The parent hears that the schedule is gone, and the error is thrown on so that the load
      // still ends as a failure.
      if (isGone(error)) onGone();
      throw error;
    }
  });
  // While no run is chosen the key is null as well. The loader asserts that there is a run id, so
  // it relies on not being called for such a key.
  const result = useLoaded(runId && `${runId} ${changes}`, () =>
    calls.call('scheduleAdmin.getRun', { id, runId: runId! }),
  );
  const removal = useRemoval(calls, past.value?.schedule, past.loadAgain);
  const { schedule, occurrences = [], next = null } = past.value ?? {};
  // A value that belongs to another run than the chosen one is left out, and so is one whose read
  // has failed. Then no result is drawn and no row is marked as shown.
  const run = result.value?.runId === runId && !result.hasFailed ? result.value : undefined;
  // One message at a time: a failed removal comes first, then the history, then the run. With none
  // of them this is false and no failure box is drawn.
  const error =
    removal.error ??
    ((past.hasFailed && 'History could not load.') || (result.hasFailed && 'The run result is unavailable.'));

  const section = useRef<HTMLElement>(null);
  useEffect(() => catchLostFocus(section.current!), []); // some of its buttons go when they are pressed
  const isReady = schedule !== undefined;
  const behavior = useReducedMotion() ? 'auto' : 'smooth';
  // biome-ignore lint/correctness/useExhaustiveDependencies: it moves once, when the schedule is there
  useEffect(() => {
    // With 'nearest' the page stays where it is when the card is already in view.
    if (isReady) section.current!.scrollIntoView({ block: 'nearest', behavior });
  }, [isReady]);

  return (
    <section ref={section} tabIndex={-1} className="card schedule-detail" aria-label={schedule?.name ?? 'Schedule'}>
      <header>
        <div className="row-text">
          <h2>{schedule?.name ?? 'Loading schedule…'}</h2>
          {schedule && (
            <p className="small muted">
              {schedule.appName} · {schedule.source === 'manifest' ? 'Added by the app' : 'Added by you'}
              {schedule.removedAt !== null && ' · Removed'}
            </p>
          )}
        </div>
        {schedule?.removedAt === null && (
          <>
            <StateBadge schedule={schedule} />
            <Button size="sm" disabled={removal.isRemoving || isEditing} onClick={onEdit}>
              Edit schedule
            </Button>
            <Button size="sm" variant="danger-outline" disabled={removal.isRemoving} onClick={removal.ask}>
              Remove schedule
            </Button>
          </>
        )}
      </header>
      {removal.isAsking && <RemovalQuestion {...removal} />}
      {error && (
        <Failure
          onRetry={() => {
            // A removal error hides the other two messages, so it is cleared before both reads are
            // repeated. What still fails after that can then be seen.
            removal.clearError();
            past.loadAgain();
            result.loadAgain();
          }}
          retryLabel="Reload"
        >
          {error}
        </Failure>
      )}
      {schedule && (
        <>
          <Facts schedule={schedule} />
          <div className="schedule-runs">
            <div>
              <h3 className="list-label">Run history</h3>
              {occurrences.length === 0 && <p className="small muted">No runs yet.</p>}
              {occurrences.length > 0 && (
                <ul className="list">
                  {occurrences.map((it) => (
                    <Occurrence
                      key={it.id}
                      schedule={schedule}
                      occurrence={it}
                      runState={outcomes.get(it.runId)?.state}
                      isShown={run !== undefined && run.runId === it.runId}
                      onView={() => setRunId(it.runId)}
                    />
                  ))}
                </ul>
              )}
              {next !== null && (
                <Button size="sm" variant="ghost" onClick={() => setPages(pages + 1)}>
                  Older runs
                </Button>
              )}
            </div>
            {run && <RunResult run={run} />}
          </div>
        </>
      )}
    </section>
  );
}

/** The newest pages of what the schedule did, and how its runs went. */
async function readPast(calls: ScheduleCalls, outcomes: RunOutcomes, id: string, pages: number) {
  const { schedule, occurrences, nextCursor } = await calls.call('scheduleAdmin.get', { id });
  let next = nextCursor;
  // The first page is already there, so three pages take two more calls. The loop ends early when
  // the history does.
  for (let page = 1; page < pages && next !== null; page++) {
    const older = await calls.call('scheduleAdmin.get', { id, before: next });
    // Each further page holds what came before the last cursor, so appending keeps the newest
    // first.
    occurrences.push(...older.occurrences);
    next = older.nextCursor;
  }
  // Awaited before the return, because the rows look their run states up in outcomes while they
  // are drawn.
  await outcomes.read(occurrences.map(({ runId }) => ({ scheduleId: id, runId })));
  return { schedule, occurrences, next };
}

/**
 * Keeps the state of a removal from the question to the answer. A failed call leaves the question
 * open and sets the error, so the user can confirm again or keep the schedule.
 */
function useRemoval(calls: ScheduleCalls, schedule: ScheduleView | undefined, onRemoved: () => void) {
  const [isAsking, setIsAsking] = useState(false);
  const [isRemoving, setIsRemoving] = useState(false);
  const [error, setError] = useState<string | null>(null);

  async function remove() {
    // Until the schedule is loaded there is no id and no version to send.
    if (!schedule) return;
    setIsRemoving(true);
    setError(null);
    try {
      // The version is the one last read here, so the request names the state that was on screen.
      await calls.call('scheduleAdmin.remove', { id: schedule.id, expectedVersion: schedule.version });
      setIsAsking(false);
      // The caller passes its own reload. Once the schedule comes back with a removal time, the
      // header drops the badge and both buttons.
      onRemoved();
    } catch (failure) {
      setError(scheduleErrorText(failure));
    }
    // Reached after success and failure alike, as the catch throws nothing on. Without it the
    // buttons would stay disabled.
    setIsRemoving(false);
  }

  return {
    isAsking,
    isRemoving,
    error,
    remove,
    ask: () => setIsAsking(true),
    keep: () => setIsAsking(false),
    clearError: () => setError(null),
  };
}

function RemovalQuestion({ isRemoving, remove, keep }: { isRemoving: boolean; remove(): void; keep(): void }) {
  const question = useRef<HTMLElement>(null);
  // The arrow returns what moveFocusInto gives, which React runs as the cleanup when the question
  // closes.
  useEffect(() => moveFocusInto(question.current!), []);
  return (
    <section ref={question} tabIndex={-1} className="card confirm" aria-label="Confirm removal">
      <p className="row-text">Remove this schedule? Saved history and accepted runs stay.</p>
      <Button size="sm" disabled={isRemoving} onClick={keep}>
        Keep schedule
      </Button>
      <Button size="sm" variant="danger" disabled={isRemoving} onClick={remove}>
        Confirm removal
      </Button>
    </section>
  );
}

/**
 * Retired wins: such a schedule gets that badge even if its enabled flag is still set.
 */
function StateBadge({ schedule: { retired, enabled } }: { schedule: ScheduleView }) {
  if (retired) return <Badge>Retired</Badge>;
  return enabled ? <Badge tone="green">Enabled</Badge> : <Badge>Paused</Badge>;
}

function Facts({ schedule: { target, cron, timeZone, nextAt } }: { schedule: ScheduleView }) {
  return (
    <dl className="facts">
      <dt>Target</dt>
      <dd>{scheduleTargetLabel(target)}</dd>
      <dt>Cron</dt>
      <dd className="mono">{cron}</dd>
      <dt>Time zone</dt>
      <dd>{timeZone}</dd>
      <dt>Next run</dt>
      <dd>{formatScheduleTime(nextAt, timeZone)}</dd>
    </dl>
  );
}

function Occurrence({
  schedule,
  occurrence: { at, timeZone, state, reason, runId, target, cron },
  runState,
  isShown,
  onView,
}: {
  schedule: ScheduleView;
  occurrence: OccurrenceView;
  /**
   * Undefined while the run's outcome is not known.
   */
  runState: string | undefined;
  /** Whether its result is. */
  isShown: boolean;
  onView(): void;
}) {
  // A reason says more than the state and takes its place, so a denied firing is labelled "denied"
  // and gets an explaining line below.
  const outcome = reason ?? state;
  const time = formatScheduleTime(at, timeZone);
  // Target and cron are those of the occurrence, as the schedule's own may have been edited since.
  const line = `${scheduleTargetLabel(target)} · ${cron}`;
  return (
    <li className="row" aria-current={isShown || undefined}>
      <StatusDot status={occurrenceStatus(state, runState)} label={outcome} />
      <span className="row-text">
        <b className="row-title" title={time}>
          <span className="ellipsis">{time}</span> · {outcome}
        </b>
        <span className="row-line ellipsis" title={line}>
          {line}
        </span>
        {reason === 'denied' && <span className="row-line">{deniedText(schedule)}</span>}
      </span>
      {runId && (
        <Button size="sm" onClick={onView}>
          View result
        </Button>
      )}
    </li>
  );
}

function RunResult({ run }: { run: ScheduledRunView }) {
  // A script's result is printed as indented JSON, a harness run's output as it is. A null result
  // leaves nothing to print, and the block is not drawn.
  const text = run.kind === 'script' ? run.result && JSON.stringify(run.result, null, 2) : run.output;
  return (
    <div>
      <h3 className="list-label">Run result</h3>
      <section className="run-result" aria-label="Run result">
        <h4>{run.state}</h4>
        {run.error && <p className="small row-problem">{run.error}</p>}
        {run.kind === 'harness' && (
          <p className="small muted">
            Session: {run.sessionId}
            {run.partial && ' · Partial output'}
          </p>
        )}
        {text && (
          <pre>
            <PrivateText text={text} />
          </pre>
        )}
      </section>
    </div>
  );
}

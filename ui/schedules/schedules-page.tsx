/*
 * Puts the schedules page together: the list or the run history, the detail of the selected
 * schedule, and the editor. `useSchedules` supplies the list and a `changes` value that the
 * history and the detail both receive, while `useScheduleActions` runs and toggles. Selection and
 * editing are separate states, so the editor and a detail can be open at once. Choosing a schedule
 * or run, in whichever section, goes through `select`, and the detail stays open when the section
 * changes.
 */
import { Plus } from 'lucide-react';
import { useMemo, useRef, useState } from 'react';
import type { AppClient } from '../../src/shared/sdk/client/app-client.ts';
import type { ScheduleView } from '../../src/shared/sdk/contracts/schedules.ts';
import { Button, Failure, Loading, SegmentedControl } from '../kit/index.ts';
import '../styles/management.css';
import './schedules.css';
import { RunHistory } from './run-history.tsx';
import { RunOutcomes } from './run-outcomes.ts';
import { ScheduleDetail } from './schedule-detail.tsx';
import { ScheduleEditor } from './schedule-editor.tsx';
import { ScheduleHistory } from './schedule-history.ts';
import { ScheduleOverview } from './schedule-overview.tsx';
import { useScheduleActions } from './use-schedule-actions.ts';
import { useSchedules } from './use-schedules.ts';

type Section = 'schedules' | 'history';

const SECTIONS = [
  { value: 'schedules', label: 'Schedules' },
  { value: 'history', label: 'Run history' },
] as const;

interface Selection {
  id: string;
  /**
   * Null when the schedule was chosen as a whole rather than through one of its runs.
   */
  runId: string | null;
  /** Counts up, so that choosing the same again shows it again. */
  choice: number;
}

/** The schedules of all apps, what they did, and the editor for them. */
export function SchedulesPage({ client }: { client: AppClient }) {
  const calls = client.platform;
  // One object serves both the history and the detail. It must stay the same between renders,
  // because `history` is built on it and would otherwise be made anew each time.
  const outcomes = useMemo(() => new RunOutcomes(calls), [calls]);
  const history = useMemo(() => new ScheduleHistory(calls, outcomes), [calls, outcomes]);
  const [showsRemoved, setShowsRemoved] = useState(false);
  // `schedules` is falsy until the first list is there. The sections depend on it alone, so a
  // later error appears above a list that is already loaded instead of replacing it.
  const { schedules, changes, hasFailed, watchAgain } = useSchedules(calls, showsRemoved);
  const [section, setSection] = useState<Section>('schedules');
  // The detail's `onGone` clears this only while the same id is still selected, so a late call for
  // an earlier schedule does not close the one chosen since.
  const [selected, setSelected] = useState<Selection | null>(null);
  /** The schedule being edited; null for a new one. */
  const [edited, setEdited] = useState<string | null | undefined>();
  // Three cases share one state: undefined is a closed editor, null a new schedule, and a string
  // the id of an existing one. A test for truthiness would take a new schedule for a closed
  // editor.
  const isEditing = edited !== undefined;
  const actions = useScheduleActions(calls, (id) => history.hasFired(id));
  // Both kinds of failure share one line, and that of an action comes first. Retry therefore has
  // to reset both.
  const error = actions.error ?? (hasFailed ? 'Schedules could not load.' : null);

  const page = useRef<HTMLDivElement>(null);

  // `choice` is the key of the detail. Selecting the same schedule twice takes it from 1 to 2,
  // which mounts the detail afresh with the given run. The updater form counts on from the latest
  // selection even if several calls come before a render.
  const select = (id: string, runId: string | null = null) =>
    setSelected((last) => ({ id, runId, choice: (last?.choice ?? 0) + 1 }));

  // Selecting again would raise `choice` and remount a detail that is already open, so this
  // happens only when the saved schedule is not the selected one, as with a new one.
  function onSaved({ id }: ScheduleView) {
    setEdited(undefined);
    if (id !== selected?.id) select(id);
  }

  return (
    <div className="view">
      <div ref={page} tabIndex={-1} className="schedules">
        <header className="view-head view-head-row">
          <div>
            <h1>Schedules</h1>
            <p>Schedules start paused. Enable a schedule to run it while Zivra is open.</p>
          </div>
          <Button variant="primary" icon={<Plus />} disabled={isEditing} onClick={() => setEdited(null)}>
            New schedule
          </Button>
        </header>
        {!schedules && !error && <Loading role="status">Loading schedules…</Loading>}
        {error && (
          <Failure
            className="schedules-failure"
            onRetry={() => {
              // Focus has to move before the error is cleared, while the button still exists. The
              // target is the page's own container, which is there in every state and takes focus
              // from code through its `tabIndex` of -1.
              page.current!.focus(); // the button goes with its line
              actions.clearError();
              watchAgain();
            }}
            retryLabel="Retry"
          >
            {error}
          </Failure>
        )}
        {schedules?.length === 0 && !error && (
          <p className="card nothing muted none-yet">No schedules. Select New schedule to create one.</p>
        )}
        {isEditing && (
          <ScheduleEditor
            key={edited}
            calls={calls}
            scheduleId={edited}
            onSaved={onSaved}
            onClose={() => setEdited(undefined)}
          />
        )}
        {schedules && (
          <div className="section-choice">
            <SegmentedControl<Section>
              name="schedule-section"
              aria-label="Schedule section"
              options={SECTIONS}
              value={section}
              onChange={setSection}
            />
          </div>
        )}
        {schedules && section === 'schedules' && (
          <ScheduleOverview
            schedules={schedules}
            selectedId={selected?.id}
            showsRemoved={showsRemoved}
            isBusy={actions.isBusy}
            onShowRemoved={setShowsRemoved}
            onSelect={select}
            onRunNow={actions.runNow}
            onToggle={actions.toggle}
          />
        )}
        {schedules && section === 'history' && (
          <RunHistory history={history} schedules={schedules} changes={changes} onSelect={select} />
        )}
        {selected && (
          <ScheduleDetail
            key={selected.choice}
            calls={calls}
            outcomes={outcomes}
            scheduleId={selected.id}
            firstRunId={selected.runId}
            changes={changes}
            isEditing={isEditing}
            onEdit={() => setEdited(selected.id)}
            onGone={() => setSelected((last) => (last?.id === selected.id ? null : last))}
          />
        )}
        {section === 'schedules' && (
          <p className="footnote">
            Apps and the chat can add schedules. Access settings apply when a schedule uses AI or your data.
          </p>
        )}
      </div>
    </div>
  );
}

/*
 * Lists the schedules that run one function, each with a button to pause it or turn it on. The
 * schedules of the whole app are watched and narrowed to the script here. Rows are drawn from that
 * watched value and not from the outcome of a toggle.
 */
import type { ScheduleView } from '../../src/shared/sdk/contracts/schedules.ts';
import { scheduleCalls, useAppSchedules } from '../apps/use-app-schedules.ts';
import { failureText } from '../bridge/failure-text.ts';
import { Button, classNames, Failure } from '../kit/index.ts';
import { useScheduleActions } from '../schedules/use-schedule-actions.ts';

const toggleErrorText = (failure: unknown) => failureText(failure, 'The schedule could not change.');

/** The schedules that run one function. */
export function FunctionSchedules({ appId, script }: { appId: string; script: string }) {
  const { value, hasEnded } = useAppSchedules(appId);
  // Stays undefined until a first value arrives, so the text about no schedules appears only for a
  // list that was really read.
  const schedules = value?.filter(({ target }) => target.kind === 'script' && target.script === script);
  const { isBusy, error: failure, toggle } = useScheduleActions(scheduleCalls, undefined, toggleErrorText);
  // Once a value has arrived its rows stay on screen after the watch ends, so the message speaks
  // of stopped updates and not of a failed load.
  const lost = value ? 'Schedule updates stopped.' : 'Schedules could not load.';
  // A failed toggle is shown ahead of a lost watch.
  const error = failure || (hasEnded && lost);
  return (
    <section aria-label="Function schedules">
      <h3 className="list-label">Schedule</h3>
      {error && <Failure>{error}</Failure>}
      {schedules?.length === 0 && !error && <p className="small muted">No schedules use this function.</p>}
      {schedules && schedules.length > 0 && (
        <ul className="list">
          {schedules.map((it) => (
            <Schedule key={it.id} schedule={it} isBusy={isBusy} onToggle={() => toggle(it)} />
          ))}
        </ul>
      )}
    </section>
  );
}

function Schedule({
  schedule: { name, cron, timeZone, enabled, available },
  isBusy,
  onToggle,
}: {
  schedule: ScheduleView;
  isBusy: boolean;
  onToggle(): void;
}) {
  // A schedule that is enabled but not available reads Unavailable, and its button, still labelled
  // Pause, is disabled.
  const isOn = enabled && available;
  return (
    <li className="row">
      <span className="row-text">
        <b className="row-title ellipsis" title={name}>
          {name}
        </b>
        <span className="row-line mono">
          {cron} · {timeZone}
        </span>
      </span>
      <span className={classNames('small toned', isOn && 'tone-green')}>
        {isOn ? 'On' : available ? 'Paused' : 'Unavailable'}
      </span>
      <Button size="sm" disabled={!available} aria-disabled={isBusy} onClick={onToggle}>
        {enabled ? 'Pause' : 'Turn on'}
      </Button>
    </li>
  );
}

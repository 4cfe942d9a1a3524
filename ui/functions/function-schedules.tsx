import { useState } from 'react';
import type { ScheduleView } from '../../src/shared/sdk/contracts/schedules.ts';
import { useAppSchedules } from '../apps/use-app-schedules.ts';
import { callPlatform } from '../bridge/calls.ts';
import { failureText } from '../bridge/failure-text.ts';
import { Button, classNames } from '../kit/index.ts';

/** The schedules that run one function. */
export function FunctionSchedules({ appId, script }: { appId: string; script: string }) {
  const { value, hasEnded } = useAppSchedules(appId);
  const schedules = value?.filter(({ target }) => target.kind === 'script' && target.script === script);
  const { isBusy, failure, toggle } = useToggle();
  const lost = value ? 'Schedule updates stopped.' : 'Schedules could not load.';
  const error = failure || (hasEnded && lost);
  return (
    <section aria-label="Function schedules">
      <h3 className="list-label">Schedule</h3>
      {error && (
        <p className="failure" role="alert">
          {error}
        </p>
      )}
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

function useToggle() {
  const [isBusy, setIsBusy] = useState(false);
  const [failure, setFailure] = useState('');
  async function toggle({ id, version, enabled }: ScheduleView) {
    if (isBusy) return;
    setIsBusy(true);
    setFailure('');
    try {
      await callPlatform('scheduleAdmin.setEnabled', { id, expectedVersion: version, enabled: !enabled });
    } catch (error) {
      setFailure(failureText(error, 'The schedule could not change.'));
    }
    setIsBusy(false);
  }
  return { isBusy, failure, toggle };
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

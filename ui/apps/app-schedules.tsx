/*
 * Lists the schedules of an app with their timing, a button to run one now and a switch to pause
 * it. The rows hold no state: they draw what the schedule says and hand each action to the parent
 * together with that schedule, so a switch moves when new data arrives.
 */
import { Clock } from 'lucide-react';
import type { ScheduleView } from '../../src/shared/sdk/contracts/schedules.ts';
import { Badge, Button, ignoreDoubleClick, Switch } from '../kit/index.ts';
import { cronToWords, formatScheduleTime } from '../schedules/schedule-texts.ts';
import { Panel } from './panel.tsx';

/** What an app does by itself. */
export function AppSchedules({
  schedules,
  onRunNow,
  onToggle,
}: {
  schedules: ScheduleView[] | undefined;
  onRunNow(schedule: ScheduleView): void;
  onToggle(schedule: ScheduleView): void;
}) {
  // While the schedules are undefined, the panel shows just its title and link, neither a list nor
  // the empty message.
  return (
    <Panel title="Schedules" link={{ label: 'Run history', path: '/apps/schedules/main' }}>
      {schedules?.length === 0 && <p className="muted">This app has no schedules.</p>}
      {schedules && schedules.length > 0 && (
        <ul className="list">
          {schedules.map((schedule) => (
            <ScheduleRow
              key={schedule.id}
              schedule={schedule}
              onRunNow={() => onRunNow(schedule)}
              onToggle={() => onToggle(schedule)}
            />
          ))}
        </ul>
      )}
    </Panel>
  );
}

function ScheduleRow({
  schedule: { name, cron, timeZone, enabled, available, nextAt },
  onRunNow,
  onToggle,
}: {
  schedule: ScheduleView;
  onRunNow(): void;
  onToggle(): void;
}) {
  // A paused schedule gets no next run even if a time is present.
  const next = enabled && nextAt !== null ? ` · Next run ${formatScheduleTime(nextAt, timeZone, true)}` : '';
  const line = `${cronToWords(cron)} · ${timeZone}${next}`;
  // Running needs an available schedule, but pausing does not: one that is on and unavailable can
  // still be switched off, and then not on again until it is available.
  return (
    <li className="row">
      <Clock className="row-icon" />
      <span className="row-text">
        <b className="row-title ellipsis" title={name}>
          {name}
        </b>
        <span className="row-line ellipsis" title={line}>
          {line}
        </span>
      </span>
      <Badge tone={enabled ? 'green' : 'neutral'}>{enabled ? 'On' : 'Paused'}</Badge>
      <Button size="sm" disabled={!available} onClickCapture={ignoreDoubleClick} onClick={onRunNow}>
        Run now
      </Button>
      <Switch
        aria-label={`${enabled ? 'Pause' : 'Enable'} ${name}`}
        checked={enabled}
        disabled={!enabled && !available}
        onChange={onToggle}
      />
    </li>
  );
}

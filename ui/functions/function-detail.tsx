/*
 * Shows one script of an app, with its input form, and lets the user run it, schedule it and look
 * at its runs. FunctionDetail holds the input, which a run and a new schedule both use, while
 * useFunction supplies the calls, the shown run, the history and the errors. Clicking a past run
 * passes its id to show, and what useFunction returns as run is drawn by RunResult. ScheduleForm
 * only collects a cron rule and a time zone; the saving is done by its parent.
 */
import { ChevronRight, Play } from 'lucide-react';
import { useEffect, useId, useRef, useState } from 'react';
import { Link } from 'react-router';
import type { ScriptRunSummary, ScriptRunView } from '../../src/shared/sdk/index.ts';
import { ACCESS_ROUTES } from '../access/access-routes.ts';
import type { ScriptTarget } from '../apps/script-targets.ts';
import { PrivateText } from '../chat/private-text.tsx';
import {
  Button,
  catchLostFocus,
  classNames,
  Failure,
  ignoreDoubleClick,
  inputClass,
  Loading,
  labelClass,
  moveFocusInto,
} from '../kit/index.ts';
import { SCRIPT_RUN_LABELS } from '../schedules/schedule-texts.ts';
import { defaultScriptInput } from '../schedules/script-input.ts';
import { ScriptInputForm } from '../schedules/script-input-form.tsx';
import { FunctionSchedules } from './function-schedules.tsx';
import { isActive, runTone } from './script-runs.ts';
import { useFunction } from './use-function.ts';

/** One function: its input, what came of running it, when it runs by itself, and its past runs. */
export function FunctionDetail({
  app,
  script: { name, inputSchema },
  lastRun,
  onRun,
}: {
  app: ScriptTarget;
  script: ScriptTarget['scripts'][number];
  lastRun: ScriptRunSummary | undefined;
  onRun(run: ScriptRunSummary): void;
}) {
  // The defaults are worked out on mount only. A changed schema needs a new mount, which
  // FunctionsLayout brings about by a key made of app id, revision and script name.
  const [input, setInput] = useState(() => defaultScriptInput(inputSchema));
  // Closing the schedule form unmounts it, so its cron rule and time zone start from their
  // defaults when it opens again.
  const [isScheduling, setIsScheduling] = useState(false);
  // In history, missing runs mean that nothing has been read yet, while an empty list means there
  // are none, so each has its own text below. readOlder is both the callback and the flag: without
  // it the button is not drawn.
  const { isBusy, error, run, history, saved, show, start, cancel, schedule } = useFunction(app, name, lastRun, onRun);
  // Gates both running and saving a schedule. Being busy is passed as aria-disabled instead, which
  // announces the state without taking the button out of the tab order as disabled would.
  const canStart = app.state === 'ready';

  const page = useRef<HTMLElement>(null);
  useEffect(() => catchLostFocus(page.current!), []); // the button that cancels a script goes with it
  const form = useRef<HTMLFormElement>(null);
  // The Run now button sits in the header, outside the form, and submits it through this id.
  const formId = useId();
  return (
    <section ref={page} tabIndex={-1} className="function-page" aria-label={name}>
      <header onClickCapture={ignoreDoubleClick}>
        <div className="row-text">
          <p className="small muted ellipsis">{app.name}</p>
          <h2 className="mono">{name}</h2>
        </div>
        <Button size="sm" aria-expanded={isScheduling} onClick={() => setIsScheduling(!isScheduling)}>
          Save as schedule
        </Button>
        <Button
          type="submit"
          form={formId}
          size="sm"
          variant="primary"
          icon={<Play />}
          disabled={!canStart}
          aria-disabled={isBusy}
        >
          Run now
        </Button>
      </header>
      <p className="small muted">
        Runs as {app.name} and uses that app's{' '}
        <Link className="button-link small" to={ACCESS_ROUTES.app(app.id)}>
          Access settings
        </Link>
        . Chat and other apps need Run functions access to start it.
      </p>
      <form
        ref={form}
        id={formId}
        onSubmit={(event) => {
          // Keeps the browser from submitting the form itself and loading a new page. The script
          // gets the input state, not the form's fields.
          event.preventDefault();
          if (canStart) start(input);
        }}
      >
        <ScriptInputForm layout="rows" schema={inputSchema} input={input} onChange={setInput} />
      </form>
      {isScheduling && (
        <ScheduleForm
          canSave={canStart}
          isBusy={isBusy}
          onSave={async (cron, timeZone) => {
            // Submitting the schedule form does not validate the input form, so that is checked
            // here first. An invalid field ends the expression before schedule is called. The form
            // closes only on a truthy result; otherwise it stays open with what was typed.
            if (form.current!.reportValidity() && (await schedule(input, cron, timeZone))) setIsScheduling(false);
          }}
        />
      )}
      {saved && (
        <p className="small" role="status">
          Saved paused schedule: {saved.name}.{' '}
          <Link className="button-link small" to="/apps/schedules/main">
            Open Schedules
          </Link>
        </p>
      )}
      {error && <Failure>{error}</Failure>}
      {run && <RunResult key={run.runId} run={run} onCancel={cancel} />}
      <FunctionSchedules appId={app.id} script={name} />
      <div className="list-title">
        <h3 className="list-label">Run history</h3>
        <Button size="sm" variant="ghost" onClick={history.refresh}>
          Refresh
        </Button>
      </div>
      {!history.runs && history.isReading && <Loading>Loading run history…</Loading>}
      {history.runs?.length === 0 && <p className="small muted">No saved runs.</p>}
      {history.runs && history.runs.length > 0 && (
        <ul className="list">
          {history.runs.map((it) => (
            <PastRun key={it.runId} run={it} onShow={() => show(it.runId)} />
          ))}
        </ul>
      )}
      {history.readOlder && (
        <Button size="sm" variant="ghost" disabled={history.isReading} onClick={history.readOlder}>
          Older runs
        </Button>
      )}
    </section>
  );
}

/** When the function is to run with the input above. */
function ScheduleForm({
  canSave,
  isBusy,
  onSave,
}: {
  canSave: boolean;
  isBusy: boolean;
  onSave(cron: string, timeZone: string): void;
}) {
  // Starts as nine in the morning every day, read in the time zone below.
  const [cron, setCron] = useState('0 9 * * *');
  // The zone the browser runs in, as a name such as Europe/Berlin.
  const [timeZone, setTimeZone] = useState(() => new Intl.DateTimeFormat().resolvedOptions().timeZone);
  const form = useRef<HTMLFormElement>(null);
  // The form appears on a click elsewhere on the page, so focus is moved into it once, on mount.
  useEffect(() => moveFocusInto(form.current!), []);
  return (
    <form
      ref={form}
      tabIndex={-1}
      className="card function-schedule"
      onSubmit={(event) => {
        event.preventDefault();
        if (canSave) onSave(cron, timeZone);
      }}
    >
      <Field label="Cron rule" maxLength={100} className="mono" value={cron} onChange={setCron} />
      <Field label="Time zone" maxLength={128} value={timeZone} onChange={setTimeZone} />
      <p className="small muted">
        New schedules start paused. Set the app's effect permissions to Allow for automatic runs.
      </p>
      <Button type="submit" size="sm" disabled={!canSave} aria-disabled={isBusy}>
        Save paused schedule
      </Button>
    </form>
  );
}

/**
 * A labelled, controlled text input. Being required, it makes the browser hold back the submit
 * while it is empty, so onSave gets neither an empty rule nor an empty zone.
 */
function Field({
  label,
  className,
  maxLength,
  value,
  onChange,
}: {
  label: string;
  className?: string;
  maxLength: number;
  value: string;
  onChange(value: string): void;
}) {
  const id = useId();
  return (
    <div>
      <label className={labelClass} htmlFor={id}>
        {label}
      </label>
      <input
        id={id}
        className={classNames(inputClass, className)}
        maxLength={maxLength}
        required
        value={value}
        onChange={({ target }) => onChange(target.value)}
      />
    </div>
  );
}

/**
 * An active run offers only the cancel button. After that the result is printed, or the error if
 * the result is null or undefined; a result of 0 or false is still printed as a result.
 */
function RunResult({ run, onCancel }: { run: ScriptRunView; onCancel(): void }) {
  const section = useRef<HTMLElement>(null);
  // Runs on mount only. The parent keys this component by runId, so another run scrolls into view,
  // while a new state of the same run leaves the page where it is.
  useEffect(() => {
    section.current!.scrollIntoView({ block: 'nearest' }); // it may be asked for from far below
  }, []);
  return (
    <section ref={section} className="run-result" aria-label="Script result">
      <h3 aria-live="polite">Result · {SCRIPT_RUN_LABELS[run.state]}</h3>
      {isActive(run) ? (
        <Button size="sm" onClick={onCancel}>
          Cancel script
        </Button>
      ) : (
        <pre>
          <PrivateText text={JSON.stringify(run.result ?? run.error, null, 2)} />
        </pre>
      )}
    </section>
  );
}

/**
 * Made once and shared by all rows, since building a formatter costs far more than using it.
 */
const moment = new Intl.DateTimeFormat(undefined, { dateStyle: 'short', timeStyle: 'medium' });

function PastRun({ run: { createdAt, state, initiatorAppId }, onShow }: { run: ScriptRunSummary; onShow(): void }) {
  return (
    <li className="row run-row">
      <span className="row-text">
        <button type="button" className="row-title" onClick={onShow}>
          {moment.format(createdAt)}
        </button>
        <span className="row-line">
          Started by <b>{initiatorAppId ?? 'unknown'}</b>
        </span>
      </span>
      <span className={classNames('small toned', runTone(state))}>{SCRIPT_RUN_LABELS[state]}</span>
      <ChevronRight className="row-more" />
    </li>
  );
}

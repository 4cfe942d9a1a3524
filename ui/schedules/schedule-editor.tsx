/*
 * Draws the form that makes or changes a schedule. The draft and its loading and saving live in
 * useScheduleEditor; each field hands its new value up through change, and the draft comes back
 * down as props. Choosing an app or a target type replaces the whole target, while the other
 * target fields copy it with one value changed. The small field components at the end share one
 * wrapper that ties label and help text to the control.
 */
import { CircleAlert } from 'lucide-react';
import { type ReactNode, useEffect, useId, useRef } from 'react';
import type { ScheduleTarget, ScheduleView } from '../../src/shared/sdk/contracts/schedules.ts';
import {
  Button,
  classNames,
  Failure,
  focusFirstIn,
  inputClass,
  Loading,
  labelClass,
  moveFocusInto,
  Spinner,
} from '../kit/index.ts';
import type { ScheduleCalls } from './run-outcomes.ts';
import { firstTarget, harnessTarget, type ModelConnection, scriptTarget, type TargetApp } from './schedule-draft.ts';
import { ScriptInputForm } from './script-input-form.tsx';
import { useScheduleEditor } from './use-schedule-editor.ts';

/** Makes a schedule, or changes the one with this id. */
export function ScheduleEditor({
  calls,
  scheduleId,
  onSaved,
  onClose,
}: {
  calls: ScheduleCalls;
  /**
   * Null makes a new schedule. With an id, the list of apps is disabled, so the schedule stays
   * with its app.
   */
  scheduleId: string | null;
  onSaved(schedule: ScheduleView): void;
  onClose(): void;
}) {
  const editor = useScheduleEditor(calls, scheduleId, onSaved);
  const { content, draft, change, app, isLoading, isSaving } = editor;
  const title = scheduleId === null ? 'New schedule' : 'Edit schedule';

  const section = useRef<HTMLElement>(null);
  useEffect(() => {
    // The returned function is handed to React as the cleanup, so it runs when the editor closes.
    const giveBack = moveFocusInto(section.current!);
    section.current!.focus(); // its first field is still to come
    return giveBack;
  }, []);
  const isReady = draft !== undefined;
  useEffect(() => {
    // Focus moves on to the first field if it still rests on the section. Somebody who has gone to
    // Cancel while the editor was loading is not pulled away.
    if (isReady && document.activeElement === section.current) focusFirstIn(section.current!);
  }, [isReady]);

  return (
    <section ref={section} tabIndex={-1} className="card schedule-editor" aria-label={title}>
      <h2>{title}</h2>
      {isLoading && <Loading role="status">Loading editor…</Loading>}
      {editor.error && <Failure>{editor.error}</Failure>}
      <form
        onSubmit={(event) => {
          // Keeps the browser from sending the form itself and loading a new page. The event comes
          // after the browser's own check, so an empty required field stops the save before this
          // point.
          event.preventDefault();
          editor.saveSchedule();
        }}
      >
        {content && draft && (
          <fieldset disabled={isSaving}>
            <Choice
              label="App"
              value={draft.appId}
              disabled={scheduleId !== null}
              placeholder="Select app"
              missing={app || !content.schedule ? undefined : content.schedule.appName}
              onChange={(id) => {
                // The id is found because the options that can be picked are made from this same
                // list; the placeholder and the unavailable entry are disabled.
                const chosen = content.apps.find((it) => it.id === id)!;
                // The three change together, since a revision and a target belong to one app. A
                // script name kept from the app before could be one that the new app lacks.
                change({ appId: id, definitionRevision: chosen.revision, target: firstTarget(chosen) });
              }}
            >
              {content.apps.map(({ id, name, state, scripts, profiles }) => (
                <option key={id} value={id} disabled={state !== 'ready' || scripts.length + profiles.length === 0}>
                  {name}
                </option>
              ))}
            </Choice>
            <TextField label="Name" maxLength={100} value={draft.name} onChange={(name) => change({ name })} />
            <TargetFields {...editor} target={draft.target} app={app} onChange={(target) => change({ target })} />
            <TextField
              label="Cron"
              className="mono"
              maxLength={100}
              value={draft.cron}
              help="Minute, hour, day, month, weekday. Example: 0 9 * * 1 (Monday at 09:00)."
              onChange={(cron) => change({ cron })}
            />
            <TextField
              label="Time zone"
              maxLength={128}
              value={draft.timeZone}
              onChange={(timeZone) => change({ timeZone })}
            />
            {content.schedule && app && app.revision !== content.schedule.definitionRevision && (
              <p className="notice tone-amber wide">
                <CircleAlert />
                Saving uses the current app package and pauses the schedule.
              </p>
            )}
            {!editor.isComplete && <p className="small muted wide">Select an available app and target to save.</p>}
            <p className="small muted wide">
              New schedules and changed run settings are saved paused. A name change keeps the current state.
            </p>
          </fieldset>
        )}
        <footer>
          <Button variant="ghost" disabled={isSaving || isLoading} onClick={editor.reload}>
            Reload
          </Button>
          <span className="space" />
          <Button disabled={isSaving} onClick={onClose}>
            Cancel
          </Button>
          {draft && (
            <Button
              type="submit"
              variant="primary"
              icon={isSaving && <Spinner />}
              disabled={!editor.canSave || isSaving}
            >
              {isSaving ? 'Saving…' : 'Save schedule'}
            </Button>
          )}
        </footer>
      </form>
    </section>
  );
}

/** What the schedule starts: a script with its input, or an agent with a message. */
function TargetFields({
  target,
  app,
  connections,
  areModelsLoading,
  haveModelsFailed,
  onChange,
}: {
  target: ScheduleTarget;
  /**
   * Undefined when the draft's app is not among those offered; the lists of scripts and profiles
   * are then empty.
   */
  app: TargetApp | undefined;
  connections: ModelConnection[];
  areModelsLoading: boolean;
  haveModelsFailed: boolean;
  onChange(target: ScheduleTarget): void;
}) {
  // Both forms below begin with this list. A switch of type builds a fresh target, so the input or
  // message entered before is dropped from the draft.
  const kind = (
    <Choice
      label="Target type"
      value={target.kind}
      onChange={(next) => onChange(next === 'script' ? scriptTarget(app) : harnessTarget(app))}
    >
      <option value="script">Script</option>
      <option value="harness">Harness profile</option>
    </Choice>
  );
  if (target.kind === 'script') {
    const scripts = app?.scripts ?? [];
    // Without a match the stored name stays on show as unavailable, and the input form is left out
    // because there is no schema to build it from.
    const script = scripts.find(({ name }) => name === target.script);
    return (
      <>
        {kind}
        <Choice
          label="Script"
          value={target.script}
          placeholder="Select script"
          missing={script ? undefined : target.script}
          onChange={(name) => onChange(scriptTarget(app, name))}
        >
          {scripts.map(({ name }) => (
            <option key={name}>{name}</option>
          ))}
        </Choice>
        {script && (
          <div className="wide">
            <ScriptInputForm
              schema={script.inputSchema}
              input={target.input}
              onChange={(input) => onChange({ ...target, input })}
            />
          </div>
        )}
      </>
    );
  }

  const profiles = app?.profiles ?? [];
  // Profile and model are looked up separately, so each list can mark its own stored choice as
  // unavailable.
  const hasProfile = profiles.some(({ name }) => name === target.profile);
  // A model is identified by its ref, whichever connection offers it.
  const hasModel = connections.some(({ models }) => models.some(({ ref }) => ref === target.model));
  // While the models load, the list shows its placeholder and does not call the stored model
  // unavailable, since an empty list proves nothing yet. The draft keeps the stored ref meanwhile,
  // so it shows again once loading ends.
  return (
    <>
      {kind}
      <Choice
        label="Profile"
        value={target.profile}
        placeholder="Select profile"
        missing={hasProfile ? undefined : target.profile}
        onChange={(profile) => onChange({ ...target, profile })}
      >
        {profiles.map(({ name }) => (
          <option key={name}>{name}</option>
        ))}
      </Choice>
      <Choice
        label="Model"
        className="wide"
        value={areModelsLoading ? '' : target.model}
        disabled={areModelsLoading}
        placeholder={areModelsLoading ? 'Loading models…' : 'Select model'}
        missing={hasModel || areModelsLoading ? undefined : target.model}
        onChange={(model) => onChange({ ...target, model })}
      >
        {connections.map(({ connection, label, models }) => (
          <optgroup key={connection} label={label}>
            {models.map(({ ref, name }) => (
              <option key={ref} value={ref}>
                {name} · {ref}
              </option>
            ))}
          </optgroup>
        ))}
      </Choice>
      {haveModelsFailed && (
        <Failure className="wide">Models could not load. Check the app and Access settings.</Failure>
      )}
      <Named
        label="Message"
        className="wide"
        help="Each run starts a new session. Use the shell Requests button to answer approvals."
      >
        {(props) => (
          <textarea
            {...props}
            className={inputClass}
            rows={4}
            maxLength={262_144}
            required
            value={target.message}
            onChange={(event) => onChange({ ...target, message: event.target.value })}
          />
        )}
      </Named>
    </>
  );
}

function TextField({
  label,
  help,
  className,
  maxLength,
  value,
  onChange,
}: {
  label: string;
  help?: string;
  className?: string;
  /**
   * Every text field has to state its limit, such as 100 for the name and 128 for the time zone.
   */
  maxLength: number;
  value: string;
  onChange(value: string): void;
}) {
  // The class goes to the input and not to the wrapper, as "mono" does for the cron text. Choice
  // does it the other way round, so "wide" there widens the whole field.
  return (
    <Named label={label} help={help}>
      {(props) => (
        <input
          {...props}
          className={classNames(inputClass, className)}
          maxLength={maxLength}
          required
          value={value}
          onChange={({ target }) => onChange(target.value)}
        />
      )}
    </Named>
  );
}

/** A list to choose from. What is chosen but no longer offered stays on show. */
function Choice({
  label,
  className,
  placeholder,
  missing,
  value,
  disabled,
  onChange,
  children,
}: {
  label: string;
  className?: string;
  placeholder?: string;
  /**
   * The text for a value that is not among the children. It is apart from the value because an app
   * is stored by id but shown by name: the entry then reads as the name followed by
   * "(unavailable)".
   */
  missing?: string | undefined;
  value: string;
  disabled?: boolean;
  onChange(value: string): void;
  children: ReactNode;
}) {
  // React selects the first enabled option when none matches the value. The extra entry for a
  // missing value prevents that, as the user would otherwise see a choice that the draft does not
  // hold. It is disabled, so once left it can't be picked again.
  return (
    <Named label={label} className={className}>
      {(props) => (
        <select
          {...props}
          className={inputClass}
          required
          disabled={disabled}
          value={value}
          onChange={({ target }) => onChange(target.value)}
        >
          {placeholder && (
            <option value="" disabled>
              {placeholder}
            </option>
          )}
          {missing && (
            <option value={value} disabled>
              {missing} (unavailable)
            </option>
          )}
          {children}
        </select>
      )}
    </Named>
  );
}

/**
 * Leaves the control to a render function, so that one wrapper serves inputs, lists and text
 * areas.
 */
function Named({
  label,
  help,
  className,
  children,
}: {
  label: string;
  help?: string | undefined;
  className?: string | undefined;
  /**
   * The function has to spread these props on its control; without the id the label would point at
   * nothing.
   */
  children(props: { id: string; 'aria-describedby'?: string }): ReactNode;
}) {
  // Unique for each field on the page, so two fields with the same label don't share an id.
  const id = useId();
  // The reference to the help text is given when there is one, so it can't name an element that is
  // not drawn.
  return (
    <div className={classNames('named', className)}>
      <label className={labelClass} htmlFor={id}>
        {label}
      </label>
      {children({ id, ...(help && { 'aria-describedby': `${id}-help` }) })}
      {help && <small id={`${id}-help`}>{help}</small>}
    </div>
  );
}

/*
 * Lists functions as buttons under their apps, narrowed by the search text and marked with the
 * state of their last run. The list keeps no choice of its own: a click hands app id and script
 * name to onChoose, and the choice comes back as a prop. OtherApps adds links to apps that are not
 * ready.
 */
import { useId } from 'react';
import { Link } from 'react-router';
import type { AppSummary } from '../../src/shared/platform-contracts/apps.ts';
import type { ScriptRunSummary } from '../../src/shared/sdk/index.ts';
import { APP_STATE_LABELS } from '../apps/app-texts.ts';
import type { ScriptTarget } from '../apps/script-targets.ts';
import { classNames } from '../kit/index.ts';
import { SCRIPT_RUN_LABELS } from '../schedules/schedule-texts.ts';
import type { FunctionChoice } from './functions-layout.tsx';
import { functionKey, runTone } from './script-runs.ts';

/** The functions whose app and name hold the searched text, under the names of their apps. */
export function FunctionList({
  apps,
  query,
  lastRuns,
  choice,
  onChoose,
}: {
  apps: ScriptTarget[];
  query: string;
  lastRuns: ReadonlyMap<string, ScriptRunSummary>;
  choice: FunctionChoice | null;
  onChoose(choice: FunctionChoice): void;
}) {
  // App and script name are searched as one string, so "mail se" finds the script send of the app
  // Mail. An app keeps its heading even when none of its scripts match.
  const wanted = query.toLocaleLowerCase();
  return (
    <ul aria-label="Installed functions">
      {apps.map(({ id: appId, name, scripts }) => (
        <li key={appId}>
          <h2 className="list-label ellipsis">{name}</h2>
          <ul>
            {scripts
              .filter((script) => `${name} ${script.name}`.toLocaleLowerCase().includes(wanted))
              .map(({ name: script }) => (
                <li key={script}>
                  <FunctionButton
                    name={script}
                    lastRun={lastRuns.get(functionKey(appId, script))}
                    isChosen={choice?.appId === appId && choice.script === script}
                    onChoose={() => onChoose({ appId, script })}
                  />
                </li>
              ))}
          </ul>
        </li>
      ))}
    </ul>
  );
}

function FunctionButton({
  name,
  lastRun,
  isChosen,
  onChoose,
}: {
  name: string;
  lastRun: ScriptRunSummary | undefined;
  isChosen: boolean;
  onChoose(): void;
}) {
  // Ties the button to its state text. aria-hidden keeps that text out of the button's name, yet
  // aria-describedby may still point to it, so it is read as a description.
  const state = useId();
  const tone = lastRun && runTone(lastRun.state);
  return (
    <button
      type="button"
      className="function"
      aria-describedby={state}
      aria-pressed={isChosen}
      title={name}
      onClick={onChoose}
    >
      <i className={classNames('run-dot', tone)} />
      <span className="mono ellipsis">{name}</span>
      <small id={state} className={tone} aria-hidden>
        {lastRun ? SCRIPT_RUN_LABELS[lastRun.state] : 'No runs'}
      </small>
    </button>
  );
}

/** Those that can run nothing now, with a way to the reason. */
export function OtherApps({ apps }: { apps: AppSummary[] }) {
  // An app that is meant to be removed is left out even while its state is something other than
  // ready. The id is encoded because it has to stay a single segment of the path.
  return apps
    .filter(({ state, desiredState }) => state !== 'ready' && desiredState !== 'removed')
    .map(({ id, name, state }) => (
      <p key={id} className="small muted off-app">
        <Link to={`/apps/${encodeURIComponent(id)}`}>
          {name} · {APP_STATE_LABELS[state].label}
        </Link>
      </p>
    ));
}

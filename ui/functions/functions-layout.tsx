/*
 * Puts the list of functions beside the details of the chosen one. The script targets are reduced
 * to apps that have functions, and the last runs are read for those. The list and the details both
 * take runs from lastRuns.runs, and the details report theirs to lastRuns.offer.
 */
import { useState } from 'react';
import { useStore } from 'zustand';
import { type ScriptTarget, useScriptTargets } from '../apps/script-targets.ts';
import { failureText } from '../bridge/failure-text.ts';
import { Failure, Loading } from '../kit/index.ts';
import { AppsStore } from '../shell/apps-store.ts';
import '../styles/management.css';
import { FunctionDetail } from './function-detail.tsx';
import { FunctionList, OtherApps } from './function-list.tsx';
import './functions.css';
import { functionKey } from './script-runs.ts';
import { useLastRuns } from './use-last-runs.ts';

export interface FunctionChoice {
  appId: string;
  script: string;
}

/** The functions of all apps, or `only` those of the given one, beside the one that is chosen. */
export function FunctionsLayout({
  query = '',
  appId,
  only = false,
}: {
  query?: string;
  /** Of the app whose first function is chosen at the start. */
  appId?: string | undefined;
  /**
   * Also hides the apps that are not ready. Without an appId it leaves no app in the list.
   */
  only?: boolean;
}) {
  const installed = useStore(AppsStore, (it) => it.apps);
  const { targets, failure } = useScriptTargets();
  // Undefined until the targets are there, which shows the loading text unless reading failed; an
  // empty array shows that there are no functions.
  const apps = targets?.filter((it) => it.scripts.length > 0 && (!only || it.id === appId));
  const lastRuns = useLastRuns(apps);
  const [chosen, setChosen] = useState<FunctionChoice | null>(null);
  // A click wins over appId, even if appId changes later. Before a click, no matching app means no
  // choice.
  const choice = chosen ?? firstOf(apps?.find(({ id }) => id === appId));
  // The choice holds only names and is looked up again on each render, so a function that has gone
  // gives way to the prompt to select one.
  const app = apps?.find(({ id }) => id === choice?.appId);
  const script = app?.scripts.find(({ name }) => name === choice?.script);

  const error = failure ? failureText(failure, 'Cannot read scripts.') : lastRuns.error;
  return (
    <div className="functions-place">
      {error && <Failure className="failure-above">{error}</Failure>}
      {!apps && !failure && <Loading>Loading functions…</Loading>}
      {apps && (
        <div className="functions">
          <div>
            {apps.length > 0 && (
              <FunctionList apps={apps} query={query} lastRuns={lastRuns.runs} choice={choice} onChoose={setChosen} />
            )}
            {apps.length === 0 && <p className="empty">No installed functions. Add an app with a function to start.</p>}
            {!only && <OtherApps apps={installed} />}
          </div>
          {app && script && (
            <FunctionDetail
              key={`${app.id} ${app.revision} ${script.name}`}
              app={app}
              script={script}
              lastRun={lastRuns.runs.get(functionKey(app.id, script.name))}
              onRun={lastRuns.offer}
            />
          )}
          {!script && apps.length > 0 && <p className="muted">Select a function.</p>}
        </div>
      )}
    </div>
  );
}

/**
 * A missing app and an app without scripts both end as null.
 */
function firstOf(app: ScriptTarget | undefined): FunctionChoice | null {
  const [script] = app?.scripts ?? [];
  return app && script ? { appId: app.id, script: script.name } : null;
}

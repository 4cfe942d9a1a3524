/*
 * Shows the installed apps as a grid of cards, narrowed by a source filter and a search text. Apps
 * come from `AppsStore`, function and schedule counts from two separate hooks, and the three are
 * joined by app id while rendering. The cards therefore don't wait for the counts: an app without
 * a known count shows 0, and a failed count read only adds a message above the grid.
 */
import { useState } from 'react';
import { useStore } from 'zustand';
import type { AppSummary } from '../../src/shared/platform-contracts/apps.ts';
import { Failure, Loading } from '../kit/index.ts';
import { AppsStore } from '../shell/apps-store.ts';
import { isHiddenApp } from '../shell/hidden-apps.ts';
import { VirtualFileAppsCard } from '../source-reviews/virtual-file-apps-card.tsx';
import { AppCard } from './app-card.tsx';
import { scheduleCountsByApp } from './app-texts.ts';
import { AppsHeader } from './apps-header.tsx';
import { useScriptTargets } from './script-targets.ts';
import { useAppSchedules } from './use-app-schedules.ts';

/**
 * Kept outside the component because the pressed button is found by object identity. "Yours" takes
 * whatever is not bundled, so development apps count there as well as imported ones.
 */
const FILTERS = [
  { id: 'all', label: 'All', accepts: () => true },
  { id: 'yours', label: 'Yours', accepts: ({ source }: AppSummary) => source !== 'bundled' },
  { id: 'built-in', label: 'Built in', accepts: ({ source }: AppSummary) => source === 'bundled' },
];

/** The installed apps. */
export function AppsPage() {
  const { apps, hasLoaded, error: listError } = useStore(AppsStore);
  const { targets, failure } = useScriptTargets();
  const schedules = useAppSchedules();
  const scheduleCounts = scheduleCountsByApp(schedules.value ?? []);
  const [filter, setFilter] = useState(FILTERS[0]!);
  const [query, setQuery] = useState('');

  // The numbers on the filter buttons come from this list, so they leave out hidden apps but
  // ignore the search text. Only `shown` follows both filter and search.
  const visible = apps.filter(({ id }) => !isHiddenApp(id));
  const wanted = query.toLocaleLowerCase();
  const shown = visible.filter((app) => filter.accepts(app) && app.name.toLocaleLowerCase().includes(wanted));
  // One message at a time: functions before schedules, and either before the error of the list
  // itself.
  let countError: string | null = null;
  // Schedules count as failed only once reading has ended without a value; until then the cards
  // show 0 without a message.
  if (failure) countError = 'Function counts could not load.';
  else if (schedules.hasEnded && !schedules.value) countError = 'Schedule counts could not load.';
  const error = countError ?? listError;
  return (
    <div>
      <AppsHeader section="apps" query={query} onQuery={setQuery} />
      {/* biome-ignore lint/a11y/useSemanticElements: a fieldset is for fields */}
      <div className="filters" role="group" aria-label="App source">
        {FILTERS.map((it) => (
          <button key={it.id} type="button" aria-pressed={it === filter} onClick={() => setFilter(it)}>
            {it.label} {hasLoaded && <span>{visible.filter(it.accepts).length}</span>}
          </button>
        ))}
      </div>
      {error && <Failure className="failure-above">{error}</Failure>}
      {shown.length > 0 && (
        <ul className="app-grid">
          {shown.map((app) => (
            <AppCard
              key={app.id}
              app={app}
              functions={targets?.find(({ id }) => id === app.id)?.scripts.length ?? 0}
              schedules={scheduleCounts.get(app.id) ?? 0}
            />
          ))}
        </ul>
      )}
      {hasLoaded && shown.length === 0 && <p className="empty">No apps match.</p>}
      {!hasLoaded && !listError && <Loading>Loading apps…</Loading>}
      <VirtualFileAppsCard />
    </div>
  );
}

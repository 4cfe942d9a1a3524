/*
 * Lists the views of ready mini apps that match the search, one row for each view, and hands the
 * chosen one to onOpen. The rows come from AppsStore, while AccessStateStore only adds
 * descriptions to them. An error is shown above whatever apps are there, and it takes the place of
 * the message for an empty list.
 */
import { Box, ChevronRight } from 'lucide-react';
import { useEffect, useState } from 'react';
import { useStore } from 'zustand';
import { AccessStateStore, startAccessState } from '../access/access-state-store.ts';
import { Failure } from '../kit/index.ts';
import { AppsStore } from '../shell/apps-store.ts';
import { isHiddenApp } from '../shell/hidden-apps.ts';
import { PaneButton } from './pane-button.tsx';
import type { WorkspaceAppChoice } from './pane-stores.ts';
import { matchesSearch, PickerSection } from './picker-section.tsx';

/** Picks a view of a mini app that is ready. */
export function MiniAppPicker({ onOpen, onBack }: { onOpen(app: WorkspaceAppChoice): void; onBack(): void }) {
  const [search, setSearch] = useState('');
  const { apps, error } = useStore(AppsStore);
  // May still be empty: a row then shows the app's source, as it does for an app without a
  // description.
  const access = useStore(AccessStateStore, ({ state }) => state);
  // Passed directly, so a function that it returns serves as the cleanup at unmount.
  useEffect(startAccessState, []);
  // An app without views would give no row and yet count as shown, which would hide the message
  // for an empty list.
  const shown = apps.filter(
    ({ id, name, state, views }) =>
      state === 'ready' && views.length > 0 && !isHiddenApp(id) && matchesSearch(name, search),
  );
  // An app with two views gives two rows titled with app and view; with a single view the title is
  // the app's name alone.
  return (
    <PickerSection
      label="Choose a mini app"
      title="Open a mini app"
      searchName="Search your apps"
      placeholder="Search your apps"
      search={search}
      onSearch={setSearch}
      onBack={onBack}
    >
      <h3 className="list-label">Your apps</h3>
      {error && <Failure>{error}</Failure>}
      {shown.length === 0 && !error && <p className="muted">No mini apps are ready. Add an app in Apps.</p>}
      {shown.length > 0 && (
        <ul className="list">
          {shown.flatMap(({ id: appId, name, revision, source, views }) =>
            views.map(({ name: view, runtime }) => (
              <li key={`${appId}/${view}`}>
                <PaneButton
                  aria-label={`${name} · ${view}`}
                  icon={<Box />}
                  title={views.length > 1 ? `${name} · ${view}` : name}
                  line={access?.apps.find(({ id }) => id === appId)?.description || source}
                  more={<ChevronRight className="row-more" />}
                  onClick={() => onOpen({ appId, name, revision, view, runtime })}
                />
              </li>
            )),
          )}
        </ul>
      )}
      <p className="footnote">Each app only uses the resources you allowed for it in Access.</p>
    </PickerSection>
  );
}

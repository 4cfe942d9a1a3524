/*
 * Offers two ways to open a page from an empty tab: an address typed in the toolbar, or a row of
 * recent pages. Both end in closeAfter, which shows the spinner while the page opens and then
 * closes the tab, or keeps it after a failure. NewTabBody holds no state and only reports the id
 * of the row that was clicked.
 */
import { Globe } from 'lucide-react';
import { useState } from 'react';
import type { WorkspaceResource, WorkspaceSnapshot } from '../../src/shared/platform-contracts/workspace.ts';
import { Spinner, useIsMounted } from '../kit/index.ts';
import { browserNavOps } from './browser-nav-ops.ts';
import { BrowserToolbar } from './browser-toolbar.tsx';
import { PaneButton } from './pane-button.tsx';
import { closeNewTab } from './pane-stores.ts';
import { showPage } from './show-page.ts';
import { workspaceStore } from './workspace-store.ts';

const RECENT_PAGES = 4;

/** Opens a page by its address, or one of the last pages again. */
export function NewTabView({
  workspaceKey,
  job,
  snapshot,
}: {
  workspaceKey: string;
  job: WorkspaceResource | null;
  snapshot: WorkspaceSnapshot;
}) {
  const [address, setAddress] = useState('');
  // The filter makes a new array, so sorting does not reorder the snapshot. Pages without an
  // address are dropped before the cut, so they take up none of the places.
  const recent = snapshot.resources
    .filter(({ kind, url }) => kind === 'browser' && url)
    .sort((a, b) => b.updatedAt.localeCompare(a.updatedAt))
    .slice(0, RECENT_PAGES);

  // Both ways of opening pass the job's id along as context, or null without a job.
  const context = job?.id ?? null;
  const [isOpening, setOpening] = useState(false);
  // A ref, so the callback reads it when the page has opened, not when the call began. closeNewTab
  // compares only the workspace and could not tell a later new tab in the same one from this one.
  const isShown = useIsMounted();

  /** A failure leaves the tab open, for another try. */
  function closeAfter(opened: Promise<unknown>): void {
    // Only a failure sets it back, since success normally removes this view.
    setOpening(true);
    opened.then(
      // The page may have taken its place while it loaded, and the user may be typing into the next new tab.
      () => isShown.current && closeNewTab(workspaceKey),
      () => setOpening(false),
    );
  }

  return (
    <>
      <BrowserToolbar
        address={address}
        onAddressChange={setAddress}
        onSubmit={() => {
          const url = browserNavOps.resolveNavUrl(address);
          // Blanks resolve to an empty string, and submitting them starts nothing.
          if (url !== '') closeAfter(workspaceStore.openPage(workspaceKey, url, context));
        }}
        canNavigate={false}
        autoFocus
        actions={isOpening && <Spinner aria-label="Opening the page" />}
      />
      <NewTabBody
        recent={recent}
        onOpen={(id) => {
          // The body knows just a few fields of a page, and showPage takes the whole resource, so
          // it is looked up by id.
          const page = recent.find((it) => it.id === id);
          if (page) closeAfter(showPage(page, context));
        }}
      />
    </>
  );
}

export function NewTabBody({
  recent = [],
  onOpen,
}: {
  /**
   * Without recent pages, or with an empty list, the whole section is left out.
   */
  recent?: Pick<WorkspaceResource, 'id' | 'title' | 'url'>[];
  onOpen(id: string): void;
}) {
  return (
    <div className="pane-body">
      <header className="pane-empty">
        <h2>No page open yet</h2>
        <p>Enter a URL above to open a page next to your chat.</p>
      </header>
      {recent.length > 0 && (
        <section>
          <h3 className="list-label">Recent pages</h3>
          <ul className="list">
            {recent.map(({ id, title, url }) => (
              <li key={id}>
                <PaneButton icon={<Globe />} title={title || url || ''} line={url} onClick={() => onOpen(id)} />
              </li>
            ))}
          </ul>
        </section>
      )}
    </div>
  );
}

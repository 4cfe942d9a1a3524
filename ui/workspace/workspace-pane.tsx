/*
 * Draws the workspace pane: a strip of tabs, a menu to add one, and the body of the tab on show.
 * What is open comes from the resources of the snapshot and from the pseudo tabs in the pane's
 * stores; paneContent settles from both what is shown, and the strip is made to match. Choices go
 * back through showInPane, and a resource tab is also selected in the workspace store. Effects
 * bring the selection forward when it changes or its page opens again. The picked file and app are
 * drawn beside the body and stay mounted while another tab is shown.
 */
import { Maximize2, Minimize2, PanelRightClose } from 'lucide-react';
import { type ReactNode, useEffect, useRef, useState } from 'react';
import { useStore } from 'zustand';
import type { WorkspaceSnapshot } from '../../src/shared/platform-contracts/workspace.ts';
import { isChatWorkspace } from '../../src/shared/workspace-contracts.ts';
import { IconButton } from '../kit/index.ts';
import { AddMenu } from './add-menu.tsx';
import { browserNavOps } from './browser-nav-ops.ts';
import { FilePicker } from './file-picker.tsx';
import { findAgain, openFind } from './find-store.ts';
import { MiniAppPicker } from './mini-app-picker.tsx';
import {
  closeNewTab,
  closePicker,
  NewTabStore,
  type PaneChoice,
  resetPaneOverlay,
  showInPane,
  usePseudoTabs,
} from './pane-stores.ts';
import { paneContent } from './pane-view.ts';
import { stripTabs } from './strip-tabs.ts';
import { closeTab, TabStrip } from './tab-strip.tsx';
import { TasksView } from './tasks-view.tsx';
import { ToolView } from './tool-view.tsx';
import { useTabShortcuts } from './use-tab-shortcuts.ts';
import { WorkspaceAppPlace } from './workspace-app-tab.tsx';
import { WorkspaceFileView } from './workspace-file-view.tsx';
import { workspaceStore } from './workspace-store.ts';
import { WorkspaceViewSwitch } from './workspace-view-switch.tsx';

export interface WorkspacePaneProps {
  workspaceKey: string;
  snapshot: WorkspaceSnapshot;
  /** More controls for the bar of a web page. */
  actions?: ReactNode;
  /** Whether the pane is maximized. */
  focus?: boolean;
  /**
   * Without it the strip has no button to maximize the pane; likewise, without onCollapse there is
   * none to collapse it.
   */
  onFocus?: () => void;
  onCollapse?: () => void;
  /** Whether the pane is on screen. */
  visible?: boolean;
}

/** What the agent and the user work on beside the chat, each thing in a tab. */
export function WorkspacePane({
  workspaceKey,
  snapshot,
  actions,
  focus = false,
  onFocus,
  onCollapse,
  visible = true,
}: WorkspacePaneProps) {
  const pane = useRef<HTMLElement>(null);
  const newTabButton = useRef<HTMLButtonElement>(null);
  const [isMenuOpen, setMenuOpen] = useState(false);
  const pseudo = usePseudoTabs(workspaceKey);
  const { tool, fileChange, file, app } = pseudo;
  const content = paneContent(snapshot, pseudo);
  // The strip depends on the content, so it has to be worked out second.
  const tabs = stripTabs(snapshot, pseudo, content);
  const show = (choice: PaneChoice) => showInPane(workspaceKey, choice);
  const showNewTab = () => show({ view: 'new-tab' });
  const showSelection = () => show({ view: 'selection' });

  const { selectedResourceId } = snapshot.panel;
  // Starts with the present selection, so that mounting the pane does not count as a change and
  // pull the selection in front of what was open.
  const seenResourceId = useRef(selectedResourceId);
  useEffect(() => {
    const seen = seenResourceId.current;
    // Noted before the check below, so that a selection which is passed over there still counts as
    // seen and does not come forward on a later run.
    seenResourceId.current = selectedResourceId;
    // What becomes the selected resource is what the user wants to see, whatever else is open. What only takes the place
    // of one that he closes stays as far behind.
    if (seen === selectedResourceId || workspaceStore.isClosing(seen)) return;
    showInPane(workspaceKey, { view: 'selection' });
    setMenuOpen(false);
  }, [workspaceKey, selectedResourceId]);

  // biome-ignore lint/correctness/useExhaustiveDependencies: each workspace begins without them
  useEffect(
    () => () => {
      // As a cleanup this runs when the pane leaves a workspace, by a change of the key or by
      // unmounting.
      resetPaneOverlay();
      setMenuOpen(false);
    },
    [workspaceKey],
  );

  // Null when nothing is selected, or when the selected resource has no live tab.
  const tabId = snapshot.resources.find(({ id }) => id === selectedResourceId)?.live?.tabId ?? null;
  const closedId = useRef<string | null>(null);
  useEffect(() => {
    // What is selected may have been closed, also since the last start, and is opened again.
    if (tabId !== null && closedId.current === selectedResourceId) showInPane(workspaceKey, { view: 'selection' });
    // Remembers the selected resource while it has no live tab. If it then gets one under the same
    // selection, the check above brings it forward; a resource that already had its tab when it
    // was selected does not match.
    closedId.current = tabId === null ? selectedResourceId : null;
  }, [workspaceKey, selectedResourceId, tabId]);

  const newTabKey = useStore(NewTabStore, ({ key }) => key);
  // A new tab belongs to one workspace, so one left open under another key is closed here.
  useEffect(() => {
    if (newTabKey !== null && newTabKey !== workspaceKey) closeNewTab();
  }, [newTabKey, workspaceKey]);

  // The promise is returned so that a keyboard shortcut can wait for the selection before the next
  // one is taken. A pseudo tab is shown by the pane's stores alone and gives nothing to wait for.
  const onSelect = (id: string): Promise<void> | void => {
    setMenuOpen(false);
    const { choice } = tabs.find((tab) => tab.id === id)!;
    // Shown first, so that the pane turns to the selection without waiting for the workspace store
    // to answer.
    show(choice);
    if (choice.view !== 'selection') return;
    return workspaceStore.selectResource(workspaceKey, id).catch(() => {}); // the strip stays as it is
  };

  const body = () => {
    const { view } = content;
    switch (view) {
      case 'app-picker':
        return <MiniAppPicker onBack={closePicker} onOpen={(picked) => show({ view: 'app', app: picked })} />;
      case 'file-picker':
        return <FilePicker onBack={closePicker} onOpen={(path) => show({ view: 'file', path })} />;
      case 'tool':
        return (
          <ToolView workspaceKey={workspaceKey} opened={tool!} fileChange={fileChange} onSourceOpen={showSelection} />
        );
      case 'file':
      case 'app':
        return null; // it is kept below
      case 'tasks':
        return (
          <TasksView
            snapshot={snapshot}
            onApp={(picked) => {
              showSelection(); // which is what a closed app gives way to
              show({ view: 'app', app: picked });
            }}
            onSource={showSelection}
            onNewTab={showNewTab}
          />
        );
      default:
        // The view is passed again after the spread because the switch narrows this constant, but
        // not the one inside content.
        return (
          <WorkspaceViewSwitch
            {...content}
            view={view}
            workspaceKey={workspaceKey}
            snapshot={snapshot}
            actions={actions}
            onNewTab={showNewTab}
          />
        );
    }
  };

  // Looks for the page when the shortcut is used. Without a live page, nothing happens.
  const onPage = (act: (tabId: string) => void) => () => {
    if (content.page?.live) act(content.page.live.tabId);
  };
  const onStep = (by: number) => () => {
    // Wraps around at both ends. With three tabs, a step on from index 2 gives 3 % 3 = 0, the
    // first tab; a step back from index 0 gives -1, which at() takes as the last. Without tabs the
    // index is NaN and next is undefined.
    const next = tabs.at((tabs.findIndex(({ active }) => active) + by) % tabs.length);
    return next && onSelect(next.id);
  };
  // The actions are made anew on each render, and the hook calls the latest ones, so a shortcut
  // sees the tabs as they are now drawn. A hidden pane passes none, which leaves the shortcuts
  // without effect. The number for switching counts from 1, so 0 finds no tab.
  useTabShortcuts(
    visible
      ? {
          'close-tab': () => {
            const tab = tabs.find(({ active }) => active);
            return tab && closeTab(tab, newTabButton.current);
          },
          'next-tab': onStep(1),
          'previous-tab': onStep(-1),
          'switch-tab': (number) => tabs[number - 1] && onSelect(tabs[number - 1]!.id),
          'reload-tab': onPage(browserNavOps.reloadTab),
          'go-back': onPage(browserNavOps.goBack),
          'go-forward': onPage(browserNavOps.goForward),
          find: onPage(openFind),
          'find-next': onPage((tabId) => findAgain(tabId, 'next')),
          'find-previous': onPage((tabId) => findAgain(tabId, 'previous')),
          'focus-url': () => {
            // Looks only inside this pane. A view without an address field leaves the focus where
            // it is.
            const field = pane.current?.querySelector<HTMLInputElement>('.address input');
            field?.focus();
            field?.select(); // it may have had the focus all the time
          },
        }
      : {},
  );

  return (
    <section ref={pane} className="pane" aria-label="Workspace">
      <TabStrip
        label="Workspace resources"
        tabs={tabs}
        onSelect={onSelect}
        onNewTab={() => setMenuOpen(!isMenuOpen)}
        newTabButtonRef={newTabButton}
        actions={
          <>
            {onFocus && (
              <IconButton
                label={focus ? 'Restore workspace' : 'Maximize workspace'}
                icon={focus ? <Minimize2 /> : <Maximize2 />}
                onClick={onFocus}
              />
            )}
            {onCollapse && <IconButton label="Collapse workspace" icon={<PanelRightClose />} onClick={onCollapse} />}
          </>
        }
      />
      {isMenuOpen && (
        <AddMenu
          hasTasks={isChatWorkspace(workspaceKey)}
          onAdd={(view) => {
            setMenuOpen(false);
            show({ view });
            if (view === 'tasks') newTabButton.current?.focus();
          }}
          onClose={() => setMenuOpen(false)}
          onCancel={() => {
            // The focus goes back to the button that opened the menu, as the element that had it
            // goes away with the menu.
            setMenuOpen(false);
            newTabButton.current?.focus();
          }}
        />
      )}
      {body()}
      {app && <WorkspaceAppPlace active={visible && content.view === 'app'} />}
      {file && (
        <div className="pane-kept" hidden={content.view !== 'file'}>
          <WorkspaceFileView key={JSON.stringify([workspaceKey, file])} workspaceKey={workspaceKey} path={file} />
        </div>
      )}
    </section>
  );
}

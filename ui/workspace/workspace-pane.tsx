import { Maximize2, Minimize2, PanelRightClose } from 'lucide-react';
import { type ReactNode, useEffect, useRef, useState } from 'react';
import { useStore } from 'zustand';
import type { WorkspaceSnapshot } from '../../src/shared/platform-contracts/workspace.ts';
import { isChatWorkspace } from '../../src/shared/workspace-contracts.ts';
import { ToolDetailsPanel } from '../chat/tools/tool-details-panel.tsx';
import { IconButton } from '../kit/index.ts';
import { type Addition, AddMenu } from './add-menu.tsx';
import { browserNavOps } from './browser-nav-ops.ts';
import { FilePicker } from './file-picker.tsx';
import { findAgain, openFind } from './find-store.ts';
import { MiniAppPicker } from './mini-app-picker.tsx';
import {
  closeNewTab,
  closeToolInspection,
  leavePseudoTabs,
  NewTabStore,
  openNewTab,
  openWorkspaceFile,
  selectWorkspaceApp,
  setAppSelected,
  setFileSelected,
  usePseudoTabs,
  type WorkspaceAppChoice,
} from './pane-stores.ts';
import { APP_TAB_ID, FILE_TAB_ID, NEW_TAB_ID, TASKS_TAB_ID, TOOL_TAB_ID } from './pane-tabs.ts';
import { pickWorkspaceView } from './pane-view.ts';
import { stripTabs } from './strip-tabs.ts';
import { closeTab, TabStrip } from './tab-strip.tsx';
import { TasksView } from './tasks-view.tsx';
import { useTabShortcuts } from './use-tab-shortcuts.ts';
import { WorkspaceAppTab } from './workspace-app-tab.tsx';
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
  const [isTasksForced, forceTasks] = useState(false);
  const [picker, setPicker] = useState<'app' | 'file' | null>(null);
  const [isMenuOpen, setMenuOpen] = useState(false);
  const pseudo = usePseudoTabs(workspaceKey);
  const { selectedResourceId } = snapshot.panel;
  const newTabKey = useStore(NewTabStore, ({ key }) => key);

  useNewSelection(workspaceKey, selectedResourceId, () => {
    forceTasks(false);
    setPicker(null);
    setMenuOpen(false);
  });

  useEffect(() => {
    if (newTabKey !== null && newTabKey !== workspaceKey) closeNewTab();
  }, [newTabKey, workspaceKey]);

  // Whatever the chat opens meanwhile comes before a picker.
  const { tool, file, app, front } = pseudo;
  // biome-ignore lint/correctness/useExhaustiveDependencies: also the next tool, file or app
  useEffect(() => {
    if (front) setPicker(null);
  }, [front, tool, file, app]);

  const hasTasks = isChatWorkspace(workspaceKey);
  const hasLivePage = snapshot.resources.some(({ kind, live }) => kind === 'browser' && live);
  const isTasksActive = hasTasks && !front && (isTasksForced || (selectedResourceId === null && !hasLivePage));
  const view = pickWorkspaceView(snapshot, pseudo.isNewTabOpen);

  const showNewTab = () => {
    closeToolInspection();
    forceTasks(false);
    openNewTab(workspaceKey);
  };

  const onSelect = (id: string): Promise<void> | void => {
    setMenuOpen(false);
    setPicker(null);
    if (id === TOOL_TAB_ID) return;
    leavePseudoTabs();
    if (id === NEW_TAB_ID) return forceTasks(false);
    closeNewTab();
    if (id === FILE_TAB_ID) return setFileSelected(true);
    if (id === APP_TAB_ID) return setAppSelected(true);
    forceTasks(id === TASKS_TAB_ID);
    if (id === TASKS_TAB_ID) return;
    return workspaceStore.selectResource(workspaceKey, id).catch(() => {}); // the strip stays as it is
  };

  const onAdd = (addition: Addition) => {
    leavePseudoTabs();
    setMenuOpen(false);
    setPicker(addition === 'app' || addition === 'file' ? addition : null);
    if (addition === 'page') showNewTab();
    if (addition === 'tasks') {
      closeNewTab();
      forceTasks(true);
      newTabButton.current?.focus();
    }
  };

  const onPick = (open: () => void) => {
    setPicker(null);
    closeNewTab();
    open();
  };

  const onApp = (app: WorkspaceAppChoice) => {
    leavePseudoTabs();
    closeNewTab();
    forceTasks(false);
    selectWorkspaceApp(workspaceKey, app);
  };

  const body = () => {
    const onBack = () => setPicker(null);
    if (picker === 'app') {
      return <MiniAppPicker onBack={onBack} onOpen={(app) => onPick(() => selectWorkspaceApp(workspaceKey, app))} />;
    }
    if (picker === 'file') {
      return <FilePicker onBack={onBack} onOpen={(path) => onPick(() => openWorkspaceFile(workspaceKey, path))} />;
    }
    if (tool) {
      return (
        <div className="pane-body">
          <h2>{tool.summary}</h2>
          <ToolDetailsPanel
            row={tool}
            fileChange={pseudo.fileChange}
            workspaceKey={workspaceKey}
            onSourceOpen={() => forceTasks(false)}
          />
        </div>
      );
    }
    if (front === 'file' || front === 'app') return null; // it is kept below
    if (isTasksActive) {
      return <TasksView snapshot={snapshot} onApp={onApp} onSource={() => forceTasks(false)} onNewTab={showNewTab} />;
    }
    return (
      <WorkspaceViewSwitch
        {...view}
        workspaceKey={workspaceKey}
        snapshot={snapshot}
        actions={actions}
        onNewTab={showNewTab}
      />
    );
  };

  const tabs = stripTabs({ workspaceKey, snapshot, pseudo, view, isTasksActive });
  const onPage = (act: (tabId: string) => void) => () => {
    const page = front || isTasksActive || picker ? null : view.page;
    if (page?.live) act(page.live.tabId);
  };
  const onStep = (by: number) => () => {
    const next = tabs.at((tabs.findIndex(({ active }) => active) + by) % tabs.length);
    return next && onSelect(next.id);
  };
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
          hasTasks={hasTasks}
          onAdd={onAdd}
          onClose={() => setMenuOpen(false)}
          onCancel={() => {
            setMenuOpen(false);
            newTabButton.current?.focus();
          }}
        />
      )}
      {body()}
      {app && (
        <WorkspaceAppTab
          key={JSON.stringify([workspaceKey, app.appId, app.view, app.revision])}
          app={app}
          active={visible && front === 'app' && !picker}
        />
      )}
      {file && (
        <div className="pane-kept" hidden={front !== 'file' || picker !== null}>
          <WorkspaceFileView key={JSON.stringify([workspaceKey, file])} workspaceKey={workspaceKey} path={file} />
        </div>
      )}
    </section>
  );
}

/** A resource that becomes the selected one is what the user wants to see, whatever is open beside the resources. */
function useNewSelection(workspaceKey: string, selectedResourceId: string | null, onChange: () => void): void {
  const seen = useRef({ workspaceKey, selectedResourceId });
  // biome-ignore lint/correctness/useExhaustiveDependencies: only another selection counts
  useEffect(() => {
    const before = seen.current;
    seen.current = { workspaceKey, selectedResourceId };
    if (before.selectedResourceId !== selectedResourceId) {
      closeNewTab();
      leavePseudoTabs();
    } else if (before.workspaceKey === workspaceKey) return;
    onChange();
  }, [workspaceKey, selectedResourceId]);
}

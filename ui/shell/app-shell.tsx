import { useEffect, useRef } from 'react';
import { Outlet, useLocation } from 'react-router';
import { useStore } from 'zustand';
import { workspaceStore } from '../workspace/workspace-store.ts';
import { AppNavHideContext, AppNavShowButton } from './app-nav.tsx';
import { AppViewKeeper } from './app-view-keeper.tsx';
import { AppsStore } from './apps-store.ts';
import { hideBrowserViewsWhileOpen } from './browser-views-hidden.ts';
import {
  ShellLayoutStore,
  setChatFocus,
  setNavHidden,
  setPaneCollapsed,
  toggleNav,
  toggleRail,
  usePane,
} from './layout-store.ts';
import { MainSidebar } from './main-sidebar.tsx';
import { usePaneShowsNativeView } from './native-surface.ts';
import { appForPath, appNavItems, workspaceKeyForPath } from './nav-items.ts';
import { PaneDivider } from './pane-divider.tsx';
import { clampPaneWidth, isNarrowShell } from './pane-geometry.ts';
import { usePathState } from './path-state.ts';
import { ShellLayer } from './shell-layer.tsx';
import { TitleBar } from './title-bar.tsx';
import { useShellStreams } from './use-shell-streams.ts';
import { useUiCommands } from './use-ui-commands.ts';
import { useWideLayout } from './use-wide-layout.ts';
import { useWidth } from './use-width.ts';
import { WorkspaceContent } from './workspace-content.tsx';

const CONTENT_WIDTH_GUESS = 1_200;

/** What every screen of the window sits in. */
export function AppShell() {
  const { pathname } = useLocation();
  const { railCollapsed, navHidden, chatFocus } = useStore(ShellLayoutStore);
  const apps = useStore(AppsStore, (it) => it.apps);
  const content = useRef<HTMLDivElement>(null);
  const paneElement = useRef<HTMLDivElement>(null);
  const contentWidth = useWidth(content, CONTENT_WIDTH_GUESS);
  const isWide = useWideLayout();
  const isNarrow = isNarrowShell(contentWidth);
  const [isDrawerOpen, setDrawerOpen] = useLayer(pathname, !isWide);
  const [isSheetOpen, setSheetOpen] = useLayer(pathname, isNarrow);

  useShellStreams({ onToggleNav: () => (isWide ? toggleNav() : setDrawerOpen(!isDrawerOpen)) });
  useUiCommands();
  useEffect(() => (isDrawerOpen ? hideBrowserViewsWhileOpen() : undefined), [isDrawerOpen]);

  const workspaceKey = workspaceKeyForPath(pathname);
  useEffect(() => void workspaceStore.select(workspaceKey), [workspaceKey]);
  const pane = usePane(workspaceKey);
  const isWorkspaceMaximised = workspaceKey !== null && chatFocus === 'workspace';
  const isConversationMaximised = chatFocus === 'conversation';
  const isPaneVisible =
    isWorkspaceMaximised ||
    (workspaceKey !== null && !isConversationMaximised && (isNarrow ? isSheetOpen : !pane.collapsed));
  const showsNativeView = usePaneShowsNativeView(workspaceKey) && isPaneVisible;

  const app = appForPath(pathname, appNavItems(apps));
  const AppNav = app?.nav;
  const isNavInline = isWide && !navHidden;
  const usesWholePage = pathname.startsWith('/chat') || app !== null;

  const setWorkspaceOpen = (open: boolean) => {
    setChatFocus('none');
    if (isNarrow) setSheetOpen(open);
    else if (workspaceKey) setPaneCollapsed(workspaceKey, !open);
  };
  const workspace = workspaceKey && (
    <WorkspaceContent
      workspaceKey={workspaceKey}
      visible={isPaneVisible}
      focus={isWorkspaceMaximised}
      onFocus={() => setChatFocus(isWorkspaceMaximised ? 'none' : 'workspace')}
      onCollapse={() => {
        setWorkspaceOpen(false);
        setPaneCollapsed(workspaceKey, true);
      }}
    />
  );
  const isSheetShown = isNarrow && isPaneVisible && !isWorkspaceMaximised;

  return (
    <div className="window">
      <TitleBar
        drawer={isWide ? null : { isOpen: isDrawerOpen, onToggle: () => setDrawerOpen(!isDrawerOpen) }}
        workspace={
          workspaceKey === null
            ? null
            : {
                isOpen: isPaneVisible,
                onToggle: () => setWorkspaceOpen(!isPaneVisible),
                closeName: isNarrow ? 'Close workspace' : 'Collapse workspace',
              }
        }
      />
      <div className="frame" inert={isDrawerOpen || isSheetShown}>
        {isWide && <MainSidebar collapsed={railCollapsed} onToggle={toggleRail} animated={!showsNativeView} />}
        {AppNav && isNavInline && <AppNav />}
        <div className="content" ref={content}>
          <div className="page" id="toast-host" hidden={isWorkspaceMaximised}>
            {app && AppNav && !isNavInline && (
              <AppNavShowButton name={app.label} onShow={() => (isWide ? setNavHidden(false) : setDrawerOpen(true))} />
            )}
            <main className={usesWholePage ? 'whole-page' : 'view'}>
              <AppViewKeeper>
                <Outlet />
              </AppViewKeeper>
            </main>
          </div>
          {workspaceKey && isPaneVisible && !isNarrow && !isWorkspaceMaximised && (
            <PaneDivider {...{ workspaceKey, paneElement, contentWidth }} />
          )}
          {workspace && (isWorkspaceMaximised || !isNarrow) && (
            <div
              ref={paneElement}
              className="pane-place"
              hidden={!isPaneVisible}
              style={isWorkspaceMaximised ? { flexGrow: 1 } : { flexBasis: clampPaneWidth(pane.width, contentWidth) }}
            >
              {workspace}
            </div>
          )}
        </div>
      </div>
      {isSheetShown && (
        <ShellLayer side="right" closeName="Close workspace" onClose={() => setSheetOpen(false)}>
          {workspace}
        </ShellLayer>
      )}
      {isDrawerOpen && (
        <ShellLayer side="left" closeName="Close navigation" onClose={() => setDrawerOpen(false)}>
          <MainSidebar />
          {AppNav && (
            <AppNavHideContext value={() => setDrawerOpen(false)}>
              <AppNav />
            </AppNavHideContext>
          )}
        </ShellLayer>
      )}
    </div>
  );
}

/** Something that lies over the screen until the user goes elsewhere or there is room for it beside the page. */
function useLayer(pathname: string, isNeeded: boolean): [isOpen: boolean, setOpen: (open: boolean) => void] {
  const [isOpen, setOpen] = usePathState<boolean>(pathname);
  if (isOpen && !isNeeded) setOpen(false);
  return [isOpen === true && isNeeded, setOpen];
}

/*
 * Lays out the window around the routed page: title bar, sidebar, app navigation, page, workspace
 * and the layers above them. `isWide` decides whether navigation has a column or a drawer, and the
 * measured width of the content goes into the place of the workspace. That place then decides
 * whether the workspace is hidden, beside the page, instead of it or in a layer over the frame.
 * The streams must start before the workspace is read, so the order of these hooks matters.
 */
import { type ComponentType, Suspense, useEffect, useRef } from 'react';
import { flushSync } from 'react-dom';
import { Outlet, useLocation } from 'react-router';
import { useStore } from 'zustand';
import { hideBrowserViewsUnder } from '../kit/browser-views-hidden.ts';
import { showInPane } from '../workspace/pane-stores.ts';
import { useTabShortcuts } from '../workspace/use-tab-shortcuts.ts';
import { WorkspaceAppKeeper } from '../workspace/workspace-app-tab.tsx';
import { AppNavHideContext, AppNavShowButton } from './app-nav.tsx';
import { AppViewKeeper } from './app-view-keeper.tsx';
import { AppsStore } from './apps-store.ts';
import { FullDiskNotice } from './full-disk-notice.tsx';
import { ShellLayoutStore, setNavHidden, toggleNav, toggleRail } from './layout-store.ts';
import { MainSidebar } from './main-sidebar.tsx';
import { usePaneShowsNativeView } from './native-surface.ts';
import { appForPath, appNavItems } from './nav-items.ts';
import { PaneDivider } from './pane-divider.tsx';
import { clampPaneWidth, isNarrowShell } from './pane-geometry.ts';
import { useLayer } from './path-state.ts';
import { ShellLayer } from './shell-layer.tsx';
import { TitleBar } from './title-bar.tsx';
import { useKeptFocus } from './use-kept-focus.ts';
import { usePageScroll } from './use-page-scroll.ts';
import { useShellStreams } from './use-shell-streams.ts';
import { useSingleClicks } from './use-single-clicks.ts';
import { useUiCommands } from './use-ui-commands.ts';
import { useWideLayout } from './use-wide-layout.ts';
import { useWidth } from './use-width.ts';
import { WorkspaceContent } from './workspace-content.tsx';
import { useWorkspacePlace, type WorkspacePlace } from './workspace-place.ts';

/**
 * Used for the first render, when there is no element to measure yet.
 */
const CONTENT_WIDTH_GUESS = 1_200;

/** Chats and the views of apps. The other screens keep a margin. */
const WHOLE_PAGE_PATH = /^\/chat|^\/apps\/[^/]+\/./;

/** What every screen of the window sits in. */
export function AppShell() {
  const { pathname } = useLocation();
  const navHidden = useStore(ShellLayoutStore, (it) => it.navHidden);
  const apps = useStore(AppsStore, (it) => it.apps);
  const content = useRef<HTMLDivElement>(null);
  const contentWidth = useWidth(content, CONTENT_WIDTH_GUESS);
  // The measured element leaves out the sidebar and the app navigation, so this is about the room
  // left for page and workspace, not about the window.
  const isNarrow = isNarrowShell(contentWidth);
  const isWide = useWideLayout();
  const [isDrawerOpen, setDrawerOpen] = useLayer(pathname, !isWide);

  // Before the first workspace is read, or what changes in between would be missed.
  useShellStreams({ onToggleNav: () => (isWide ? toggleNav() : setDrawerOpen(!isDrawerOpen)) });
  // Null where the path has no workspace, so each use below checks for it.
  const workspace = useWorkspacePlace(pathname, isNarrow);
  const page = useRef<HTMLElement>(null);
  // "/chat/7" and "/apps/notes/main" are whole pages, "/apps/notes" is not. The others get a
  // `tabIndex`, so that `main` itself can take the focus.
  const isWholePage = WHOLE_PAGE_PATH.test(pathname);
  const onPageScroll = usePageScroll(page);
  useKeptFocus(page, !isWholePage);
  useSingleClicks(page);
  useTabShortcuts({ 'new-tab': () => workspace && showNewTab(workspace) });
  useUiCommands();

  // An app may have no navigation of its own; then neither its column nor the button to show it is
  // drawn.
  const app = appForPath(pathname, appNavItems(apps));
  const AppNav = app?.nav;
  // When this is false, the show button brings the column back in a wide layout and opens the
  // drawer in any other.
  const isNavInline = isWide && !navHidden;

  // The frame is inert under a drawer or a workspace that lies over it, so focus and clicks can't
  // reach what is covered; the title bar stays usable. With the workspace in its place the page is
  // hidden but stays mounted, and so keeps its state.
  return (
    <div className="window">
      <TitleBar
        drawer={isWide ? null : { isOpen: isDrawerOpen, setOpen: setDrawerOpen }}
        workspace={workspace}
        isNarrow={isNarrow}
      />
      <div className="frame" inert={isDrawerOpen || workspace?.place === 'over'}>
        {isWide && <Rail workspace={workspace} />}
        {AppNav && isNavInline && (
          <Suspense>
            <AppNav />
          </Suspense>
        )}
        <div className="content" ref={content}>
          <div className="page" id="toast-host" hidden={workspace?.place === 'instead'}>
            {app && AppNav && !isNavInline && (
              <AppNavShowButton name={app.label} onShow={() => (isWide ? setNavHidden(false) : setDrawerOpen(true))} />
            )}
            <main
              ref={page}
              onScroll={onPageScroll}
              {...(isWholePage ? { className: 'whole-page' } : { className: 'view', tabIndex: -1 })}
            >
              <AppViewKeeper>
                <Outlet />
              </AppViewKeeper>
            </main>
          </div>
          <FullDiskNotice isPageShown={workspace?.place !== 'instead' && workspace?.place !== 'over'} />
          {workspace && workspace.place !== 'over' && <WorkspaceColumn {...workspace} contentWidth={contentWidth} />}
        </div>
      </div>
      {workspace?.place === 'over' && (
        <ShellLayer side="right" closeName="Close workspace" onClose={() => workspace.setOpen(false)}>
          <WorkspaceContent {...workspace} />
        </ShellLayer>
      )}
      <WorkspaceAppKeeper />
      {isDrawerOpen && <NavigationDrawer AppNav={AppNav} onClose={() => setDrawerOpen(false)} />}
    </div>
  );
}

function showNewTab({ workspaceKey, place, setOpen }: WorkspacePlace): void {
  if (place === 'hidden') setOpen(true);
  // By then the opened workspace has taken the focus, and knows where to give it back.
  requestAnimationFrame(() => {
    // Drawn at once, since the next line looks for the address field in the document. With an
    // ordinary update the field of the new tab might not be there yet.
    flushSync(() => showInPane(workspaceKey, { view: 'new-tab' }));
    document.querySelector<HTMLElement>('.address input')?.focus(); // also of a new tab that was open already
  });
}

/** The sidebar where it has a place of its own. */
function Rail({ workspace }: { workspace: WorkspacePlace | null }) {
  const isCollapsed = useStore(ShellLayoutStore, (it) => it.railCollapsed);
  // Without the animation the pane reaches its new position in one step, and a native view in it
  // need not follow a moving edge.
  const isStill = usePaneShowsNativeView(workspace);
  return <MainSidebar collapsed={isCollapsed} animated={!isStill} onToggle={toggleRail} />;
}

/** A hidden workspace keeps its state, unless the window has no room for it anyway. */
function WorkspaceColumn({ contentWidth, ...workspace }: WorkspacePlace & { contentWidth: number }) {
  const { workspaceKey, place, width } = workspace;
  const element = useRef<HTMLDivElement>(null);
  // In a wider window a hidden workspace gets past this line and stays mounted under the `hidden`
  // attribute.
  if (place === 'hidden' && isNarrowShell(contentWidth)) return null;
  // Instead of the page, the workspace grows into all the room. Otherwise its width is clamped to
  // the present content width at each render, and the chosen width itself stays as it was.
  return (
    <>
      {place === 'beside' && (
        <PaneDivider workspaceKey={workspaceKey} paneElement={element} contentWidth={contentWidth} />
      )}
      <div
        ref={element}
        className="pane-place"
        hidden={place === 'hidden'}
        style={place === 'instead' ? { flexGrow: 1 } : { flexBasis: clampPaneWidth(width, contentWidth) }}
      >
        <WorkspaceContent {...workspace} />
      </div>
    </>
  );
}

function NavigationDrawer({ AppNav, onClose }: { AppNav?: ComponentType; onClose(): void }) {
  const layer = useRef<HTMLDivElement>(null);
  // The drawer is mounted just while it is open, so what this effect returns is called when it
  // closes.
  useEffect(() => hideBrowserViewsUnder(layer.current!), []);
  // Here the hide button of the app navigation closes the drawer. By its default it would set
  // `navHidden`, and the column would then be missing in a wide layout.
  return (
    <ShellLayer ref={layer} side="left" closeName="Close navigation" onClose={onClose}>
      <MainSidebar />
      {AppNav && (
        <AppNavHideContext value={onClose}>
          <Suspense>
            <AppNav />
          </Suspense>
        </AppNavHideContext>
      )}
    </ShellLayer>
  );
}

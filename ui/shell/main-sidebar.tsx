/*
 * Draws the navigation from the apps in `AppsStore`, the current path and the profile badge.
 * Visible apps become `RailItem`s between fixed entries: `schedules` directly below Chat, the
 * others inside `RailApps`. `collapsed` decides whether the items receive `labels`, whether the
 * Apps heading is there and which form `Brand` takes.
 */
import { ChevronRight, PanelLeftClose } from 'lucide-react';
import { useLocation } from 'react-router';
import { useStore } from 'zustand';
import { classNames, IconButton, Wordmark } from '../kit/index.ts';
import { AppsStore } from './apps-store.ts';
import { isHiddenApp } from './hidden-apps.ts';
import { type AppNavItem, appForPath, appNavItems } from './nav-items.ts';
import { useProfileBadge } from './profile-badge.ts';
import { RailApps } from './rail-apps.tsx';
import { RailItem } from './rail-item.tsx';
import { useRailLabels } from './rail-labels.ts';
import { SidebarBadgeStore } from './sidebar-badges.ts';

/** The window's navigation, in the rail and in the drawer. Only the rail can be collapsed. */
export function MainSidebar({
  collapsed = false,
  animated = true,
  onToggle,
}: {
  collapsed?: boolean;
  /** Whether its width grows and shrinks before the user's eyes. */
  animated?: boolean;
  /**
   * Without it there is no button to collapse or expand.
   */
  onToggle?: () => void;
}) {
  const { pathname } = useLocation();
  const apps = useStore(AppsStore, (it) => it.apps);
  const profileLacksFields = useStore(SidebarBadgeStore, (it) => it.profile);
  const labels = useRailLabels(pathname);
  // Called for its effect on the badge read above: it asks for the profile once that app is ready
  // and removes the dot while it is not.
  useProfileBadge();

  const items = appNavItems(apps).filter(({ id }) => !isHiddenApp(id));
  // Only a path with a view marks an app: `/apps/notes/main` marks `notes`, `/apps/notes` marks
  // none.
  const currentApp = appForPath(pathname, items);
  const shared = { labels: collapsed ? labels : null };
  const appItem = ({ id, label, icon, path }: AppNavItem) => (
    <RailItem key={id} {...shared} id={`app/${id}`} {...{ label, icon, path }} current={currentApp?.id === id}>
      {id === 'profile' && profileLacksFields && <span className="dot" title="Complete your profile" />}
    </RailItem>
  );
  // A prefix test, so pages further down count, too: `/chat/` with an id still marks Chat. The
  // Apps entry gets no `current`, as `/apps` also begins the path of each app's view.
  const at = (path: string) => pathname.startsWith(path);

  return (
    <nav
      className={classNames('rail', collapsed && 'rail-collapsed', animated && 'rail-animated')}
      aria-label="Main navigation"
    >
      <Brand collapsed={collapsed} onToggle={onToggle} />
      <RailItem {...shared} id="chat" label="Chat" icon="chat" path="/chat" current={at('/chat')} />
      {items.filter(({ id }) => id === 'schedules').map(appItem)}
      {!collapsed && <h2 className="rail-label">Apps</h2>}
      <RailApps collapsed={collapsed}>{items.filter(({ id }) => id !== 'schedules').map(appItem)}</RailApps>
      <RailItem {...shared} id="apps" label="Apps" icon="apps" path="/apps" />
      <RailItem {...shared} id="access" label="Access" icon="access" path="/access/resources" current={at('/access')} />
      <RailItem
        {...shared}
        id="phone"
        label="Phone"
        icon="phone"
        path="/remote-access"
        current={at('/remote-access')}
      />
      <RailItem {...shared} id="settings" label="Settings" icon="settings" path="/settings" current={at('/settings')} />
    </nav>
  );
}

/**
 * The top of the sidebar. Expanded, it shows the wordmark and a separate button; collapsed, the
 * mark itself is the button that expands. Without `onToggle` neither form can be pressed, and the
 * collapsed mark is a labelled image.
 */
function Brand({ collapsed, onToggle }: { collapsed: boolean; onToggle?: () => void }) {
  if (!collapsed) {
    return (
      <div className="rail-brand">
        <Wordmark height={22} />
        {onToggle && <IconButton label="Collapse sidebar" icon={<PanelLeftClose />} onClick={onToggle} />}
      </div>
    );
  }
  return (
    <div className="rail-brand">
      {onToggle ? (
        <button
          type="button"
          className="brand-mark"
          aria-label="Expand sidebar"
          title="Expand sidebar"
          onClick={onToggle}
        >
          <BrandMark />
          <ChevronRight aria-hidden />
        </button>
      ) : (
        <span className="brand-mark" role="img" aria-label="ZIVRA▮">
          <BrandMark />
        </span>
      )}
    </div>
  );
}

/**
 * Hidden from screen readers, because the button or the image around it carries the name.
 */
function BrandMark() {
  return (
    <svg className="wordmark" viewBox="0 0 62 40" width="31" height="20" aria-hidden>
      <text x="0" y="34" fontSize="40" fontWeight="900">
        Z
      </text>
      <rect x="33" y="7" width="27" height="27" />
    </svg>
  );
}

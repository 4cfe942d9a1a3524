import type { ComponentType } from 'react';
import type { RailOverlayIcon } from '../../src/shared/interface/rail-overlay.ts';
import type { AppSummary } from '../../src/shared/platform-contracts/apps.ts';
import { chatWorkspaceKey } from '../../src/shared/workspace-contracts.ts';
import { APP_NAV_COMPONENTS } from '../app/app-nav-components.ts';
import { isConversationId } from '../chat/open-chat.ts';
import { AppsStore } from './apps-store.ts';

/** An app as a place to go to. */
export interface AppNavItem {
  id: string;
  label: string;
  icon: RailOverlayIcon;
  path: string;
  /** The app's own navigation column. */
  nav?: ComponentType;
}

const APP_ICONS = new Map<string, RailOverlayIcon>([
  ['profile', 'user'],
  ['schedules', 'clock'],
]);

const CHAT_ROUTE_PATTERN = /^\/chat\/([^/]+)$/;
const APP_VIEW_PATTERN = /^\/apps\/([^/]+)\/[^/]+$/;

export function appNavItems(apps = AppsStore.getState().apps): AppNavItem[] {
  return apps.filter((app) => app.desiredState !== 'removed').map(navItem);
}

function navItem({ id, name, state, views: [firstView] }: AppSummary): AppNavItem {
  const isReady = state === 'ready';
  return {
    id,
    label: name,
    icon: APP_ICONS.get(id) ?? 'box',
    path: isReady && firstView ? `/apps/${id}/${firstView.name}` : `/apps/${id}`,
    nav: isReady ? APP_NAV_COMPONENTS.get(id) : undefined,
  };
}

/** The app whose view a path shows. */
export function appForPath(path: string, items = appNavItems()): AppNavItem | null {
  const id = APP_VIEW_PATTERN.exec(path)?.[1];
  return items.find((item) => item.id === id) ?? null;
}

/** Only a chat has a workspace, and a new one not before its first message. */
export function workspaceKeyForPath(path: string): string | null {
  const conversationId = CHAT_ROUTE_PATTERN.exec(path)?.[1];
  return conversationId && isConversationId(conversationId) ? chatWorkspaceKey(conversationId) : null;
}

import type { AppSummary } from '../../src/shared/platform-contracts/apps.ts';

/** A view that stays open while the user is elsewhere. */
export interface KeptAppView {
  appId: string;
  view: string;
  revision: string;
}

export const appViewKey = ({ appId, view, revision }: KeptAppView) => `${appId}/${view}/${revision}`;

/** The view of this name, if its app can show it now. */
export function readyAppView(apps: AppSummary[], appId: string, view: string): KeptAppView | null {
  const app = apps.find(({ id }) => id === appId);
  const isReady = app?.state === 'ready' && app.views.some(({ name }) => name === view);
  return isReady ? { appId, view, revision: app.revision } : null;
}

/** Drops the views of apps that have stopped or changed, and adds the one that the route shows. */
export function keepAppViews(kept: KeptAppView[], apps: AppSummary[], shown: KeptAppView | null): KeptAppView[] {
  const isCurrent = ({ appId, revision }: KeptAppView) =>
    apps.some((app) => app.id === appId && app.state === 'ready' && app.revision === revision);
  const next = kept.filter(isCurrent);
  if (shown && !next.some(({ appId, view }) => appId === shown.appId && view === shown.view)) next.push(shown);
  return next.length === kept.length && next.every((it, index) => it === kept[index]) ? kept : next;
}

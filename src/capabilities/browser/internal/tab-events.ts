import type { TabManager } from './tab-manager.ts';

export interface TabListeners {
  onClosed?: (tabId: string) => void;
  /** Its address, title or loading state may be another now, or it has crashed. */
  onChanged?: (tabId: string) => void;
  onResized?: (tabId: string) => void;
}

/** Tells of every tab from its first load on, which the user sees. */
export function wireTabEvents(tabs: TabManager, { onClosed, onChanged, onResized }: TabListeners): void {
  if (onClosed) tabs.closed.listen(onClosed);
  tabs.created.listen((tabId) => {
    const view = tabs.getTab(tabId)?.view;
    if (!view) return;
    const { page } = view;
    const change = () => onChanged?.(tabId);
    const changeOfPage = ({ isMainFrame }: { isMainFrame: boolean }) => isMainFrame && change();
    view.on('boundsChanged', () => onResized?.(tabId));
    page.on('navigationStarted', changeOfPage);
    page.on('navigationCommitted', changeOfPage);
    page.on('navigatedWithinDocument', changeOfPage);
    page.on('loadFailed', changeOfPage);
    page.on('titleChanged', change);
    page.on('rendererGone', change);
    page.on('loadingStarted', change);
    page.on('loadingStopped', change);
  });
}

import type { Page } from '../shell/types.ts';

/** For what main shows on behalf of a page's document. */
export function whenDocumentCloses(page: Page, close: () => void): void {
  page.on('navigationStarted', ({ isMainFrame }) => {
    if (isMainFrame) close();
  });
  page.on('rendererGone', close);
  page.on('destroyed', close);
}

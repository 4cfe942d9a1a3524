import { LoadError, type Page } from '../../../shell/types.ts';

/** Settles when the page has loaded, or the one to which it went on by itself meanwhile. */
export async function loadPage(page: Page, url: string): Promise<void> {
  let hasArrived = false;
  using listening = new DisposableStack();
  listening.defer(
    page.on('navigationCommitted', ({ isMainFrame }) => {
      hasArrived ||= isMainFrame;
    }),
  );
  try {
    await page.load(url);
  } catch (error) {
    if (!(error instanceof LoadError && error.aborted)) throw error;
    const { promise: ended, resolve } = Promise.withResolvers<void>();
    listening.defer(page.on('loadingStopped', resolve));
    listening.defer(page.on('destroyed', resolve));
    if (page.isLoading) await ended;
    if (!hasArrived) throw error; // there was nothing to show
  }
}

/** Settles when the page of a window that a site has opened has loaded, which it does by itself. */
export function firstLoad(page: Page): Promise<void> {
  return new Promise((resolve) => page.on('loadingStopped', resolve));
}

import type { Page } from '../../../shell/types.ts';
import { createLogger } from '../../logging/index.ts';
import { isUiUrl } from './ui-address.ts';

const log = createLogger('shell');

/**
 * Keeps a page on the user interface. It carries the bridge to every entry, so any other
 * page in its place would get that bridge. New windows go to the user's own browser.
 */
export function lockPageToUi(
  page: Page,
  label: string,
  { isDev, openExternal }: { isDev: boolean; openExternal(url: string): void },
): void {
  // Outside development the interface comes from no port, and whoever owns one must not take its place.
  const isUi = (url: string) => isUiUrl(url) && (isDev || url.startsWith('app:'));
  page.on('navigationRequested', (request) => {
    if (!request.isMainFrame || isUi(request.url)) return;
    request.refuse();
    log.warn(`${label}: blocked navigation to ${siteOf(request.url)}`);
  });
  page.on('windowRequested', ({ url }) => {
    if (/^https?:\/\//i.test(url)) openExternal(url);
    else log.warn(`${label}: blocked window.open with non-http(s) scheme`);
  });
}

/** Never the path or the query: a crafted address could carry data there. */
function siteOf(url: string): string {
  const parsed = URL.parse(url);
  return parsed ? `${parsed.protocol}//${parsed.host}` : '<unparseable>';
}

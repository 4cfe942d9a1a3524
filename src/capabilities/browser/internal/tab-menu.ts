/*
 * Builds the right-click menu of a browser page as a new list on each call. Navigation comes
 * first, then link entries if a link was hit, then the editing roles, and an inspector entry when
 * isDev is set. The handlers touch the page, clipboard or opener only once an item is clicked.
 */
import { isHttpUrl } from '../../../shared/web/web-url.ts';
import type { Clipboard, MenuItem, Page, PageEvents } from '../../../shell/types.ts';

export interface TabMenuDeps {
  clipboard: Pick<Clipboard, 'writeText'>;
  openExternal(url: string): void;
  isDev?: boolean;
}

/** What a right click on a page offers. The link is the page's word, so only web addresses leave the program. */
export function tabMenu(
  page: Page,
  { linkUrl, selectionText }: Pick<PageEvents['contextMenu'], 'linkUrl' | 'selectionText'>,
  { clipboard, openExternal, isDev }: TabMenuDeps,
): MenuItem[] {
  const separator: MenuItem = { separator: true };
  // canGoBack and canGoForward are read while the menu is built, so an open menu does not follow
  // later navigation.
  const menu: MenuItem[] = [
    { label: 'Back', disabled: !page.canGoBack, click: () => page.goBack() },
    { label: 'Forward', disabled: !page.canGoForward, click: () => page.goForward() },
    { label: 'Reload', click: () => page.reload() },
    separator,
  ];
  if (linkUrl) {
    menu.push({ label: 'Copy Link Address', click: () => void clipboard.writeText(linkUrl) });
    // A link that isHttpUrl turns down, such as a mailto: address, can still be copied but never
    // reaches openExternal.
    if (isHttpUrl(linkUrl)) menu.push({ label: 'Open in External Browser', click: () => openExternal(linkUrl) });
    menu.push(separator);
  }
  menu.push({ role: 'copy', disabled: !selectionText }, { role: 'paste' }, { role: 'selectAll' });
  if (isDev) menu.push(separator, { label: 'Inspect Element', click: () => page.inspect() });
  return menu;
}

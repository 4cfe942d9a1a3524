/*
 * Joins the address bar, the find bar, the live strip and the viewport of one web page. The
 * address field keeps its own text while the user types, tied to the page and address it was typed
 * for, and falls back to the page's address when either changes. What the bar does goes to the
 * live tab of the page; without one, it does nothing.
 */
import { type ReactNode, useLayoutEffect, useRef, useState } from 'react';
import type { WorkspaceResource } from '../../src/shared/platform-contracts/workspace.ts';
import { browserNavOps } from './browser-nav-ops.ts';
import { BrowserToolbar } from './browser-toolbar.tsx';
import { BrowserViewport } from './browser-viewport.tsx';
import { FindBar } from './find-bar.tsx';
import { LiveViewStrip } from './live-view-strip.tsx';
import { withoutScheme } from './nav-url.ts';

/** An open web page with its bar. */
export function BrowserPageView({
  owner,
  page,
  busy,
  actions,
}: {
  owner: string;
  page: WorkspaceResource;
  busy: boolean;
  actions?: ReactNode;
}) {
  const url = page.url ?? '';
  const place = `${page.id} ${url}`;
  // The empty place differs from every real one, which holds at least a space, so the first render
  // already fills in the address.
  const [field, setField] = useState({ place: '', text: '' });
  // Another page, or another address of this one, discards what was typed.
  if (field.place !== place) setField({ place, text: withoutScheme(url) });

  const input = useRef<HTMLInputElement>(null);
  // biome-ignore lint/correctness/useExhaustiveDependencies: another address in the field has lost the selection
  useLayoutEffect(() => {
    if (document.activeElement === input.current) input.current?.select(); // what the user types is to replace it
  }, [place]);

  // Looks up the tab at the moment of the click or submit, so handlers can be passed on even while
  // the page has none.
  const onTab = (act: (tabId: string) => void) => () => {
    if (page.live) act(page.live.tabId);
  };
  return (
    <>
      <BrowserToolbar
        inputRef={input}
        address={field.text}
        fullAddress={field.text === withoutScheme(url) ? url : undefined}
        onAddressChange={(text) => setField({ place, text })}
        onSubmit={onTab((tabId) => {
          const target = browserNavOps.resolveNavUrl(field.text, url);
          // An empty target means there is nowhere to go, and a busy page is not sent elsewhere.
          if (target !== '' && !busy) browserNavOps.navigateTab(tabId, target);
        })}
        disabled={busy}
        secure={url.startsWith('https://')}
        onBack={onTab(browserNavOps.goBack)}
        onForward={onTab(browserNavOps.goForward)}
        onReload={onTab(browserNavOps.reloadTab)}
        actions={actions}
      />
      {page.live && <FindBar {...page.live} />}
      <LiveViewStrip owner={owner} />
      <BrowserViewport owner={owner} resourceId={page.id} />
    </>
  );
}

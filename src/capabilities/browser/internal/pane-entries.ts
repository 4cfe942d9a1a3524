/*
 * Connects the contracts of the browser pane to the tab manager, the host registry and the live
 * view. Page actions find their page by tab id, while acquiring a host and following or ending the
 * live state go by the owner of the pane. The handlers hold no state of their own: what they
 * change lives in the objects passed in. Entries with nothing to report answer an empty object,
 * and `browser.liveState` alone stays open and keeps emitting.
 */
import { createLogger } from '../../../platform/logging/index.ts';
import { type Entry, EntryError, entryFactory } from '../../../platform/registry/index.ts';
import { browserPaneContracts } from '../../../shared/platform-contracts/browser.ts';
import { type AppWindow, LoadError, type Rectangle, type Shell } from '../../../shell/types.ts';
import { findInPage } from './find-in-page.ts';
import type { BrowserHostRegistry } from './host-registry.ts';
import type { LiveView } from './live/live-view.ts';
import { loggedHost } from './logged-host.ts';
import type { TabManager } from './tab-manager.ts';

const log = createLogger('main');
const entry = entryFactory(browserPaneContracts, { owner: 'browser' });

export interface PaneEntriesDeps {
  shell: Pick<Shell, 'popupMenu'>;
  window: AppWindow;
  tabs: TabManager;
  hosts: BrowserHostRegistry;
  liveView: LiveView;
  toWindow(bounds: Rectangle): Rectangle;
  /** What test mode answers in place of a native control. */
  testMocks: ReadonlyMap<string, { response: unknown }>;
}

/** Through these the pane of the user interface places and drives its web page. */
export function browserPlatformEntries({
  shell,
  window,
  tabs,
  hosts,
  liveView,
  toWindow,
  testMocks,
}: PaneEntriesDeps): Entry[] {
  return [
    entry('browser.hostAcquire', { run: (pane) => hosts.acquire(pane.owner) }),
    entry('browser.hostUpdate', { run: (report) => hosts.update(report) }),
    entry('browser.hostRelease', {
      run({ hostToken }) {
        hosts.release(hostToken);
        return {};
      },
    }),
    entry('browser.viewsHide', {
      run() {
        hosts.setSuppressed(true);
        return {};
      },
    }),
    entry('browser.viewsShow', {
      run() {
        hosts.setSuppressed(false);
        return {};
      },
    }),
    entry('browser.navigate', {
      // Answers once the load has ended. For an unknown tab the focus is skipped without an error,
      // and `navigateTab` then rejects.
      async run({ tabId, url }) {
        log.info(`browser navigate (${tabId}, host=${loggedHost(url)})`);
        tabs.getTabPage(tabId)?.focus(); // what the user types next is for the page
        // An aborted load also answers an empty object, so an answer does not prove that the page
        // shows `url`. Other failures reach the caller.
        await tabs.navigateTab(tabId, url).catch((error: unknown) => {
          if (!(error instanceof LoadError && error.aborted)) throw error; // the user or the page went on elsewhere
        });
        return {};
      },
    }),
    entry('browser.back', {
      // Does nothing for a closed tab, as forward and reload do; only the search below reports
      // one.
      run({ tabId }) {
        tabs.goBack(tabId);
        return {};
      },
    }),
    entry('browser.forward', {
      run({ tabId }) {
        tabs.goForward(tabId);
        return {};
      },
    }),
    entry('browser.reload', {
      run({ tabId }) {
        tabs.reload(tabId);
        return {};
      },
    }),
    entry('browser.find', {
      run({ tabId, ...request }) {
        const page = tabs.getTabPage(tabId);
        if (!page) throw new EntryError('not_found', 'This tab is closed.');
        return findInPage(page, request);
      },
    }),
    entry('browser.recaptureMenu', {
      async run({ x, y }) {
        const mock = testMocks.get('show_recapture_menu');
        if (mock) return mock.response as { action: 'recapture' | null };
        // `toWindow` maps rectangles, so the point travels as one without a size.
        const at = toWindow({ x, y, width: 0, height: 0 });
        const chosen = await shell.popupMenu(window, [{ id: 'recapture', label: 'Recapture' }], at);
        log.debug(`recapture menu closed (${chosen ?? 'none'})`);
        return { action: chosen === 'recapture' ? chosen : null };
      },
    }),
    entry('browser.liveState', {
      open(pane, _caller, emit) {
        const read = () => ({ state: liveView.ownerState(pane.owner) });
        // Listening begins before the initial state is read, so no change is lost between the two.
        // Changes of other owners are dropped here.
        const close = liveView.ownerChanged.listen((changed) => changed === pane.owner && emit(read()));
        return { initial: read(), close };
      },
    }),
    entry('browser.liveTakeBack', {
      run(pane) {
        liveView.releaseOwner(pane.owner);
        return {};
      },
    }),
  ];
}

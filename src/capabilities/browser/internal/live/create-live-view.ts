/*
 * Adapts the tab manager, the agent holds and the shell to what `LiveView` asks for. It keeps no
 * state of its own: each callback looks the tab up by its id when called, so a tab may have gone
 * in the meantime.
 */
import type { Shell } from '../../../../shell/types.ts';
import type { BridgedTabs } from '../test-mode/tab-bridge.ts';
import { debuggerLiveInput } from './live-input.ts';
import { LiveView, type LiveViewDeps } from './live-view.ts';
import { StreamHost } from './stream-host.ts';

export interface LiveTabs extends Pick<LiveViewDeps, 'currentTab' | 'tabs'> {
  /** Of the page that sends the videos. */
  hostUrl: string;
}

/** Shows the browser's tabs to phones. */
export function createLiveView(
  shell: Pick<Shell, 'createHiddenPage' | 'createChannel'>,
  { tabs, holds }: BridgedTabs,
  { hostUrl, ...owners }: LiveTabs,
): LiveView {
  // Gives back the function that cancels the timer.
  const setTimer = (ms: number, run: () => void) => {
    const timer = setTimeout(run, ms);
    return () => clearTimeout(timer);
  };
  return new LiveView({
    ...owners,
    setTimer,
    host: new StreamHost({ shell, url: hostUrl, surface: (tabId, run) => tabs.withSurface(tabId, run) }),
    isCrashed: (tabId) => tabs.isCrashed(tabId),
    tabSize: (tabId) => tabs.cssSize(tabId),
    input(tabId) {
      const page = tabs.getTabPage(tabId);
      return page && debuggerLiveInput(page);
    },
    // Without a page there is nothing to hold, but the caller still gets a function to call at the
    // end.
    hold(tabId) {
      const page = tabs.getTabPage(tabId);
      return page ? holds.hold(page) : () => {};
    },
  });
}

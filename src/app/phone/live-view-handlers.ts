import type { RemoteHandlers } from '../../platform/ingress/remote/index.ts';
import { EntryError } from '../../platform/registry/index.ts';
import { calls, shortCalls, streams } from './limits.ts';

type BrowserEntries = Extract<keyof RemoteHandlers, `browser.${string}`>;

/** From which minor version a phone can choose a tab. */
const TABS_SINCE = 10;

/** The pages of the browser, while no phone may see them. */
export function liveViewHandlers(): Pick<RemoteHandlers, BrowserEntries> {
  const refuse = () => {
    throw new EntryError('unavailable');
  };
  return {
    'browser.watch': {
      ...streams(20, 4),
      open: (_args, { minor }) => ({
        initial: {
          ...{ phase: 'ended', endReason: 'disabled', tab: null, control: 'agent', agentRunning: false },
          ice: { servers: [], expiresAt: 0 },
          ...(minor >= TABS_SINCE && { tabs: [] }),
        },
        close() {},
      }),
    },
    'browser.watch.connect': { ...calls(12, 20_480), run: refuse },
    'browser.control': { ...shortCalls(20), run: refuse },
    'browser.input': { ...shortCalls(900), run: refuse },
    'browser.watch.tab': { ...shortCalls(30), run: refuse },
  };
}

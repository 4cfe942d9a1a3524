import type { Page } from '../../../shell/types.ts';
import type { AgentHolds } from './agent-holds.ts';
import { DebuggerBridge } from './cdp/debugger-bridge.ts';
import { acquireDebugger } from './cdp/transport.ts';

export interface BridgeConfig {
  page: Page;
  holds: AgentHolds;
}

interface PageBridges {
  /** Those that are not closed, also while they are built. */
  count: number;
  /** While the last one switches off what bridges use. */
  ending: PromiseWithResolvers<void> | null;
}

const bridgesOf = new WeakMap<Page, PageBridges>();

/**
 * Rejects when the page refuses a debugger. Until the bridge is closed the page runs at full speed, so whoever builds a
 * bridge closes it on every path.
 */
export async function buildBrowserBridge({ page, holds }: BridgeConfig): Promise<DebuggerBridge> {
  const bridges = bridgesOf.get(page) ?? { count: 0, ending: null };
  bridgesOf.set(page, bridges);
  while (bridges.ending) await bridges.ending.promise; // or the new bridge would lose what is switched off
  bridges.count++;
  const transport = await acquireDebugger(page).catch((error: unknown) => {
    bridges.count--;
    throw error;
  });
  const release = holds.hold(page);
  return new DebuggerBridge(transport, () => page.url, {
    isLastBridge() {
      if (bridges.count > 1) return false;
      bridges.ending = Promise.withResolvers();
      return true;
    },
    onClose() {
      bridges.count--;
      release();
      bridges.ending?.resolve();
      bridges.ending = null;
    },
  });
}

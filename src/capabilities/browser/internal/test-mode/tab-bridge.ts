/*
 * Looks up a tab by id, lends a debugger bridge on its page to one callback, and closes that
 * bridge however the work ends.
 */
import { createLogger } from '../../../../platform/logging/index.ts';
import type { AgentHolds } from '../agent-holds.ts';
import { buildBrowserBridge } from '../browser-bridge.ts';
import type { DebuggerBridge } from '../cdp/debugger-bridge.ts';
import type { TabManager } from '../tab-manager.ts';

const log = createLogger('browser');

export interface BridgedTabs {
  tabs: TabManager;
  holds: AgentHolds;
}

/** For the channels of test mode: a bridge on a tab for one piece of work. */
export async function withTabBridge<Result>(
  { tabs, holds }: BridgedTabs,
  tabId: string,
  context: string,
  run: (bridge: DebuggerBridge) => Promise<Result>,
): Promise<Result> {
  const page = tabs.getTabPage(tabId);
  if (!page) {
    const message = `[test] ${context}: no tab found for id ${tabId}`;
    log.error(message);
    throw new Error(message);
  }
  const bridge = await buildBrowserBridge({ page, holds });
  try {
    // Runs inside the try, so that a failed init still closes the bridge.
    await bridge.init();
    // The await matters: without it, finally would close the bridge while run was still using it.
    return await run(bridge);
  } finally {
    await bridge.close();
  }
}

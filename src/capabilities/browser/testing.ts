import type { Page } from '../../shell/types.ts';
import { createAgentHolds } from './internal/agent-holds.ts';
import { buildBrowserBridge } from './internal/browser-bridge.ts';
import type { DebuggerBridge } from './internal/cdp/debugger-bridge.ts';

/** The hands and eyes of a run on a page, for tests of what works through them. Whoever builds it closes it. */
export async function openTestBridge(page: Page): Promise<DebuggerBridge> {
  const bridge = await buildBrowserBridge({ page, holds: createAgentHolds({ keepAwake: () => () => {} }) });
  await bridge.init();
  return bridge;
}

/*
 * Supplies the fixtures for browser tests: tabs on a real engine, access control for a sample app,
 * and a caller who acts as that app. The tab manager gets a mixed shell, with views from the
 * engine and the rest from memory. The access service and the caller agree on the app id `shop`,
 * so they can be used together.
 */
import type { IncomingMessage, ServerResponse } from 'node:http';
import type { AccessService } from '../../../platform/access/index.ts';
import { createTestAccess } from '../../../platform/access/testing.ts';
import type { EntryCaller } from '../../../platform/registry/index.ts';
import { startTestPages, type TestPages } from '../../../shell/chromium/testing/pages.ts';
import { createMemoryShell } from '../../../shell/memory/index.ts';
import { BROWSER_CONNECTION, BROWSER_CONNECTOR } from '../connector.ts';
import { TabManager } from './tab-manager.ts';

/** A real engine whose pages are tabs. */
export async function startTestTabs(
  answer: (request: IncomingMessage, response: ServerResponse) => void,
): Promise<{ engine: TestPages; tabs: TabManager }> {
  const engine = await startTestPages(answer);
  const memory = createMemoryShell();
  const window = memory.createWindow({ width: 1400, height: 1000, minWidth: 0, minHeight: 0, title: 'Test' });
  const { boxes, clipboard } = memory;
  const shell = {
    boxes,
    clipboard,
    createView: engine.openView,
    // Rejects, so a test that opens a popup menu by mistake gets an error instead of waiting for a
    // choice.
    popupMenu: () => Promise.reject(new Error('nobody sees a tab of an app')),
  };
  return { engine, tabs: new TabManager(shell, window, { openExternal() {} }) };
}

/** Access control with the app `shop`, which has its usual access to the browser. */
export function createBrowserAccess(): AccessService {
  const app = { id: 'shop', name: 'Shop', description: '', connectors: ['browser'] };
  const registration = { connectors: [BROWSER_CONNECTOR], apps: [app], connections: [BROWSER_CONNECTION] };
  return createTestAccess(registration).access;
}

export function appCaller({
  runId,
  isLive = () => true,
}: {
  runId?: string;
  isLive?: () => boolean;
} = {}): EntryCaller {
  // Without a runId the key is left out altogether, not set to undefined. isLive is passed on as a
  // function, so a test can let the caller expire midway.
  return { kind: 'app-view', appId: 'shop', definitionRevision: 'r1', ...(runId && { runId }), isLive };
}

export { BROWSER_CONNECTION, BROWSER_CONNECTOR } from './connector.ts';
export { buildBrowserBridge } from './internal/browser-bridge.ts';
export type { DebuggerBridge } from './internal/cdp/debugger-bridge.ts';
export type { BrowserInstallDeps, InstalledBrowser } from './internal/install.ts';
export { install } from './internal/install.ts';
export { withTabBridge } from './internal/tab-bridge.ts';
export type { TabInfo, TabManager } from './internal/tab-manager.ts';

export { BROWSER_CONNECTION, BROWSER_CONNECTOR } from './connector.ts';
export type { AgentHolds } from './internal/agent-holds.ts';
export { BrowserHostRegistry } from './internal/host-registry.ts';
export type { BrowserInstallDeps, InstalledBrowser } from './internal/install.ts';
export { install } from './internal/install.ts';
export type { OpenedTab, TabInfo, TabManager, TabOptions } from './internal/tab-manager.ts';

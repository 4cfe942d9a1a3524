export { BROWSER_CONNECTION, BROWSER_CONNECTOR } from './connector.ts';
export type { OpenedTab, TabInfo, TabManager, TabOptions } from './internal/tab-manager.ts';

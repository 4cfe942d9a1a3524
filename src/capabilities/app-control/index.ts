export { ZIVRA_CONNECTION, ZIVRA_CONNECTOR } from './connector.ts';
export type { AppControlWorkspace } from './internal/app-control-run.ts';
export { install } from './internal/install.ts';
export { APP_CONTROL_TOOLS } from './internal/tools.ts';

export { WEB_CONNECTION, WEB_CONNECTOR } from './connector.ts';
export { install } from './internal/install.ts';

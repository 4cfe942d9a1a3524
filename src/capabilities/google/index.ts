export { GOOGLE_CONNECTORS } from './connector.ts';
export { install } from './internal/install.ts';

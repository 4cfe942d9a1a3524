export { APPLE_HEALTH_CONNECTOR } from './connector.ts';
export { install } from './internal/install.ts';

export { APPLE_HEALTH_CONNECTOR } from './connector.ts';

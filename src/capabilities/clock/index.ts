export { CLOCK_CONNECTION, CLOCK_CONNECTOR } from './connector.ts';
export { install } from './internal/install.ts';

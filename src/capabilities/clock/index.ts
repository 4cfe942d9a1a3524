export { CLOCK_CONNECTION, CLOCK_CONNECTOR } from './connector.ts';

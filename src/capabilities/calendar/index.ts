export { APPLE_CALENDAR_CONNECTOR } from './connector.ts';

export { SCHEDULE_CONNECTOR, SCRIPT_CONNECTOR } from './connector.ts';

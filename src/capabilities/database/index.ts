export { DATABASE_CONNECTOR } from './connector.ts';

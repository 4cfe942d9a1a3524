export { GOOGLE_CONNECTORS } from './connector.ts';

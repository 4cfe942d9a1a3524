export { WEB_CONNECTION, WEB_CONNECTOR } from './connector.ts';

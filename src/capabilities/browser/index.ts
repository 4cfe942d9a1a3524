export { BROWSER_CONNECTION, BROWSER_CONNECTOR } from './connector.ts';

export { CLIPBOARD_CONNECTION, CLIPBOARD_CONNECTOR } from './connector.ts';

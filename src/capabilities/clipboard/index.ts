export { CLIPBOARD_CONNECTION, CLIPBOARD_CONNECTOR } from './connector.ts';
export { install } from './internal/install.ts';

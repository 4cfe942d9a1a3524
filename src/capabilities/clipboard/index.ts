export { CLIPBOARD_CONNECTION, CLIPBOARD_CONNECTOR } from './connector.ts';
export { type ClipboardPort, install } from './internal/install.ts';

export { registerAppProtocol, resolveUiPath } from './internal/app-protocol.ts';
export type { ChromeViewHost } from './internal/chrome-view-host.ts';
export { install } from './internal/install.ts';
export { NativeUi } from './internal/native-ui.ts';
export { scaledBounds } from './internal/scaled-bounds.ts';
export { applySessionPolicy, armTabCapture } from './internal/session-policy.ts';
export type { TabManager } from './internal/tab-manager.ts';
export { uiDevPort } from './internal/ui-address.ts';
export { toChromeUserAgent } from './user-agent.ts';

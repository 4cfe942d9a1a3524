import { join } from 'node:path';

export type { AccessPrompt, Confirm } from './internal/admission.ts';
export type { ViewContext } from './internal/bridge-ipc.ts';
export { setupBridgeIpc } from './internal/bridge-ipc.ts';
export { DesktopDispatcher } from './internal/desktop-dispatcher.ts';
export type { UiOrigin } from './internal/trusted-sender.ts';
export { isTrustedSender, uiOrigin } from './internal/trusted-sender.ts';

/** The script that gives the user interface its clients for entries. */
export const BRIDGE_SCRIPT_ENTRY = join(import.meta.dirname, 'internal/bridge-script.page.js');

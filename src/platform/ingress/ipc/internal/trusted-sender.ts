import type { Page, Sender } from '../../../../shell/types.ts';

export interface UiOrigin {
  protocol: string;
  host: string;
}

/** Where the user interface comes from, so that only its own pages are listened to. */
export function uiOrigin(isDev: boolean, devPort: string): UiOrigin {
  return isDev ? { protocol: 'http:', host: `localhost:${devPort}` } : { protocol: 'app:', host: 'local' };
}

/** Only the main frame of the one expected page, and only while it shows the user interface. */
export function isTrustedSender(sender: Sender, expected: Page | null, origin: UiOrigin): boolean {
  if (!expected || expected.isDestroyed || sender.page !== expected || !sender.frame.isMainFrame) return false;
  const url = URL.parse(sender.frame.url);
  return url !== null && url.protocol === origin.protocol && url.host === origin.host;
}

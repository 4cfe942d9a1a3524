import { callPlatform } from '../bridge/calls.ts';
import { resolveNavUrl } from './nav-url.ts';

/** What the bar of a web page does. A refusal leaves the page as it is, which the user sees. */
export const browserNavOps = {
  resolveNavUrl,
  navigateTab: (tabId: string, url: string) => quietly(callPlatform('browser.navigate', { tabId, url })),
  goBack: (tabId: string) => quietly(callPlatform('browser.back', { tabId })),
  goForward: (tabId: string) => quietly(callPlatform('browser.forward', { tabId })),
  reloadTab: (tabId: string) => quietly(callPlatform('browser.reload', { tabId })),
};

function quietly(call: Promise<unknown>): void {
  call.catch(() => {});
}

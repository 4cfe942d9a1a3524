import type { Protocol as Devtools } from 'devtools-protocol';
import type { Engine } from '../engine/engine.ts';

/** What the user has asked for: the tools of a page, and the preview of what is printed. */
const WANTED = /^(devtools:\/\/|chrome:\/\/print\/)/;

/**
 * The engine is a whole browser, and some of its keys and boxes open a window of it: a new tab, its settings, its help.
 * Closes each as soon as it is there and gives the keyboard back to the program's own.
 */
export function closeBrowserWindows({ protocol, hostTarget }: Engine): void {
  protocol.listen(undefined, async ({ method, params }) => {
    if (method !== 'Target.targetCreated' && method !== 'Target.targetInfoChanged') return;
    const { targetId } = params.targetInfo;
    if (!isInBrowserWindow(params.targetInfo) || targetId === hostTarget.targetId) return;
    try {
      await protocol.send('Target.closeTarget', { targetId });
      await protocol.send('Page.bringToFront', undefined, hostTarget.sessionId);
    } catch {
      // It has closed in the meantime.
    }
  });
}

/** A view is of another type, and so is a page that no window shows. Windows that a page opens have an opener. */
function isInBrowserWindow({ type, url, openerId }: Devtools.Target.TargetInfo): boolean {
  if (type === 'browser_ui') return url.startsWith('chrome://profile-picker/');
  return type === 'page' && !openerId && !WANTED.test(url);
}

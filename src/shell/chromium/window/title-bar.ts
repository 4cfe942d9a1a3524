import { readFileSync } from 'node:fs';
import { setTimeout as sleep } from 'node:timers/promises';
import type { AppWindow, View } from '../../types.ts';
import type { HostPage } from '../contract.ts';

const SCRIPT = readFileSync(new URL('./title-bar.page.js', import.meta.url), 'utf8');

const TRY_AGAIN_MS = 20;

/**
 * Makes this view's page the window's title bar: the user moves the window by its areas with `app-region: drag`, and the
 * window's buttons fit its colour. The engine looks only at the host page, also for what lies below a view, so that
 * gets the same areas and colour.
 */
export function followTitleBar(host: HostPage, window: AppWindow, { id, page }: View & { id: string }): void {
  let documents = 0;

  async function leaveRoom(): Promise<void> {
    const width = await host.call<number>('buttonsWidth');
    await page.runScript(`${SCRIPT}titleBar.leaveRoom(${width / page.zoom})`);
  }

  async function follow(document: number): Promise<void> {
    const isThere = () => document === documents && !page.isDestroyed;
    let known = '';
    while (isThere()) {
      try {
        await leaveRoom(); // it may have been zoomed
        const found = String(await page.runScript(`titleBar.next(${JSON.stringify(known)})`));
        if (isThere()) await host.call('setTitleBar', id, JSON.parse(found));
        known = found;
      } catch {
        await sleep(TRY_AGAIN_MS, null, { ref: false }); // a document may not take scripts yet when it is told of
      }
    }
  }

  page.on('navigationCommitted', ({ isMainFrame }) => {
    if (isMainFrame) void follow(++documents);
  });
  for (const event of ['enterFullScreen', 'leaveFullScreen'] as const) {
    window.on(event, () => leaveRoom().catch(() => {}));
  }
}

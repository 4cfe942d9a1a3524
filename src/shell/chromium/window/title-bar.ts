import { readFileSync } from 'node:fs';
import type { AppWindow, View } from '../../types.ts';
import type { HostPage } from '../contract.ts';

const SCRIPT = readFileSync(new URL('./title-bar.page.js', import.meta.url), 'utf8');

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
    while (document === documents) {
      await leaveRoom(); // it may have been zoomed
      const found = await page.runScript('titleBar.next()');
      if (document === documents) await host.call('setTitleBar', id, found);
    }
  }

  page.on('navigationCommitted', ({ isMainFrame }) => {
    if (isMainFrame) follow(++documents).catch(() => {}); // the page has gone on
  });
  for (const event of ['enterFullScreen', 'leaveFullScreen'] as const) {
    window.on(event, () => leaveRoom().catch(() => {}));
  }
}

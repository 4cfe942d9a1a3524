import type { TestDisplay } from '../src/shell/chromium/testing/display.ts';
import type { DrivenPage } from './driver/page.ts';

export async function openChat(ui: DrivenPage): Promise<void> {
  await ui.evaluate(`void (async () => {
    const message = { conversationId: null, text: 'Hello', model: null, requestKey: crypto.randomUUID() };
    const { result } = await platform.call('chat.send', message);
    location.href = '/chat/' + result.conversationId;
  })()`);
  await ui.waitFor('location.pathname.length > 40 && document.querySelector(".tabs")');
}

export type Point = { x: number; y: number };

/** Finds the window on the screen, with or without a frame. Gives what tells where the middle of an element lies there. */
export async function findWindow(
  ui: DrivenPage,
  display: TestDisplay,
): Promise<(selector: string, page?: DrivenPage) => Promise<Point>> {
  const corner = await cornerOf(ui, display);
  return async (selector, page = ui) => {
    const middle = await page.waitFor<Point>(`(() => {
      const box = document.querySelector('${selector}')?.getBoundingClientRect();
      return box && { x: box.x + box.width / 2, y: box.y + box.height / 2 };
    })()`);
    return { x: corner.x + middle.x, y: corner.y + middle.y };
  };
}

/** Where a page that shows in the middle of the screen begins there. */
export async function cornerOf(page: DrivenPage, display: TestDisplay): Promise<Point> {
  for (;;) {
    await page.evaluate('void (onpointermove = ({ clientX: x, clientY: y }) => (window.pointer = { x, y }))');
    await display.input('mousemove', 399, 400, 'mousemove', 400, 400); // nothing moves on a page that still opens
    const pointer = await page.evaluate<Point | undefined>('window.pointer');
    if (pointer) return { x: 400 - pointer.x, y: 400 - pointer.y };
  }
}

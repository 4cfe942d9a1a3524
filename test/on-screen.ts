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

type Point = { x: number; y: number };

/** Finds the window on the screen, with or without a frame. Gives what tells where the middle of an element lies there. */
export async function findWindow(
  ui: DrivenPage,
  display: TestDisplay,
): Promise<(selector: string, page?: DrivenPage) => Promise<Point>> {
  await ui.evaluate(`addEventListener('pointermove', ({ clientX: x, clientY: y }) => (globalThis.pointer = { x, y }))`);
  await display.input('mousemove', 399, 400, 'mousemove', 400, 400);
  const pointer = await ui.waitFor<Point>('globalThis.pointer');
  return async (selector, page = ui) => {
    const middle = await page.waitFor<Point>(`(() => {
      const box = document.querySelector('${selector}')?.getBoundingClientRect();
      return box && { x: box.x + box.width / 2, y: box.y + box.height / 2 };
    })()`);
    return { x: 400 - pointer.x + middle.x, y: 400 - pointer.y + middle.y };
  };
}

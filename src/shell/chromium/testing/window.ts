import type { IncomingMessage, ServerResponse } from 'node:http';
import type { Page } from '../../types.ts';
import type { ChromiumView } from '../window/view.ts';
import { openTestDisplay, type TestDisplay } from './display.ts';
import { until } from './engine.ts';
import { evaluate, startTestPages, type TestPages } from './pages.ts';

const VIEW_WIDTH = 300;

/** A window on a display of its own, with views side by side in which tests press and type as the user does. */
export interface TestWindow {
  readonly display: TestDisplay;
  readonly shell: TestPages;
  /** Beside the ones that are open. */
  open(path: string, partition?: string): Promise<ChromiumView>;
  /** Where a point of a view lies on the display. */
  onScreen(view: ChromiumView, x: number, y: number): [x: number, y: number];
  /** By the user, in a page that sets `isClicked` when it hears of it. */
  click(view: ChromiumView, x: number, y: number): Promise<void>;
  closeViews(): void;
  close(): Promise<void>;
}

export async function openTestWindow(
  answer: (request: IncomingMessage, response: ServerResponse) => void,
): Promise<TestWindow> {
  const display = await openTestDisplay();
  process.env.DISPLAY = display.name;
  const shell = await startTestPages(answer, { headless: false });
  const expression = '[screenX, screenY, outerWidth - innerWidth, outerHeight - innerHeight]';
  const { hostTarget, protocol } = shell.engine;
  const place = await protocol.send('Runtime.evaluate', { expression, returnByValue: true }, hostTarget.sessionId);
  const [left, top, sides, height] = place.result.value;
  const views: ChromiumView[] = [];
  const onScreen = ({ bounds }: ChromiumView, x: number, y: number): [number, number] => {
    return [left + sides / 2 + bounds.x + x, top + height - sides / 2 + bounds.y + y];
  };
  return {
    display,
    shell,
    onScreen,
    async open(path, partition) {
      const view = shell.openView({ partition });
      view.setBounds({ x: views.length * VIEW_WIDTH, y: 0, width: VIEW_WIDTH, height: 600 });
      views.push(view);
      view.setOrder(views.length);
      await view.page.load(shell.site + path);
      return view;
    },
    click: (view, x, y) =>
      untilClicked(view.page, () => display.input('mousemove', ...onScreen(view, x, y), 'click', 1)),
    closeViews() {
      for (const { page } of views.splice(0)) page.close();
    },
    async close() {
      await shell.close();
      display.end();
    },
  };
}

/** More than once if need be: the engine drops what is pressed in a page that is not drawn yet. */
export async function untilClicked(page: Page, press: () => Promise<unknown>): Promise<void> {
  await evaluate(page, 'isClicked = false');
  await until(async () => {
    await press();
    return evaluate(page, 'new Promise((resolve) => setTimeout(() => resolve(isClicked), 100))');
  });
}

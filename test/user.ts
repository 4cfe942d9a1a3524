import type { TestDisplay } from '../src/shell/chromium/testing/display.ts';
import { type DrivenPage, IS_READ } from './driver/page.ts';
import { cornerOf, type Point } from './on-screen.ts';

/** Somebody at the screen, with a mouse, a keyboard and patience. */
export class User {
  readonly #page: DrivenPage;
  readonly #display: TestDisplay;
  readonly #corner: Point;

  /** Looks at this page, which has to show in the middle of the screen. */
  static async at(page: DrivenPage, display: TestDisplay): Promise<User> {
    return new User(page, display, await cornerOf(page, display));
  }

  private constructor(page: DrivenPage, display: TestDisplay, corner: Point) {
    this.#page = page;
    this.#display = display;
    this.#corner = corner;
  }

  sees(text: string, page = this.#page): Promise<unknown> {
    return page.waitFor(`document.body.innerText.includes(${JSON.stringify(text)})`);
  }

  /** Waits until the control has come to rest, can be used and lies under nothing. */
  async click(selector: string, name?: string, page = this.#page): Promise<void> {
    const { x, y } = await page.waitFor<Point>(`(async () => {
      const name = ${JSON.stringify(name)};
      const control = [...document.querySelectorAll(${JSON.stringify(selector)})]
        .find((it) => !it.disabled && (name === undefined || (it.ariaLabel ?? it.textContent.trim()) === name));
      if (!control || !${IS_READ}(control)) return false;
      control.scrollIntoView({ block: 'nearest' });
      const middle = () => {
        const { x, y, width, height } = control.getBoundingClientRect();
        return { x: x + width / 2, y: y + height / 2 };
      };
      const before = middle();
      for (const _ of 'ab') await new Promise(requestAnimationFrame);
      const { x, y } = middle();
      return x === before.x && y === before.y && control.contains(document.elementFromPoint(x, y)) && { x, y };
    })()`);
    await this.#display.input('mousemove', Math.round(this.#corner.x + x), Math.round(this.#corner.y + y), 'click', 1);
  }

  /** Clicks a field and writes there once it has the keyboard. */
  async write(selector: string, text: string): Promise<void> {
    await this.click(selector);
    await this.#page.waitFor(`document.activeElement.matches(${JSON.stringify(selector)})`);
    await this.type(text);
  }

  async type(text: string): Promise<void> {
    await this.#display.input('type', '--delay', 10, text);
  }

  async press(...keys: string[]): Promise<void> {
    await this.#display.input('key', ...keys);
  }
}

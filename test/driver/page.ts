import { writeFile } from 'node:fs/promises';
import { setTimeout as sleep } from 'node:timers/promises';
import type { Protocol, Send } from '../../src/shell/chromium/contract.ts';
import { sessionSender } from '../../src/shell/chromium/engine/protocol.ts';

/** A busy machine can take long to show a first page; only a test that fails waits to the end. */
const WAIT_LIMIT_MS = 60_000;
const ANSWER_LIMIT_MS = 1_000;

/** A request ignores the click of somebody who cannot have read it yet. */
export const IS_READ = `((control) => {
  control.seenAt ??= performance.now();
  return !control.closest('.request, .activity-request') || performance.now() - control.seenAt > 500;
})`;

const KEY_CODES: Record<string, number> = {
  Backspace: 8,
  Tab: 9,
  Enter: 13,
  Escape: 27,
  PageUp: 33,
  PageDown: 34,
  End: 35,
  Home: 36,
  ArrowLeft: 37,
  ArrowUp: 38,
  ArrowRight: 39,
  ArrowDown: 40,
  Delete: 46,
};
const MODIFIERS: Record<string, number> = { Alt: 1, Control: 2, Meta: 4, Shift: 8 };

/** One page of the running program, used as a person would use it. */
export class DrivenPage {
  /** Anything of the engine's protocol that has no method here. */
  readonly send: Send;

  constructor(protocol: Protocol, sessionId: string) {
    this.send = sessionSender(protocol, sessionId);
  }

  /** The value of an expression in the page's own world; a promise is awaited. */
  async evaluate<Result = unknown>(expression: string): Promise<Result> {
    const { result, exceptionDetails } = await this.send('Runtime.evaluate', {
      expression,
      returnByValue: true,
      awaitPromise: true,
      userGesture: true,
    });
    if (exceptionDetails) throw new Error(exceptionDetails.exception?.description ?? exceptionDetails.text);
    return result.value;
  }

  /** Waits until the expression is true, also across navigations, and gives its value. */
  async waitFor<Result = unknown>(expression: string, limitMs = WAIT_LIMIT_MS): Promise<Result> {
    const deadline = Date.now() + limitMs;
    // An element cannot leave the page, but it is there.
    const source = `(async (value) => ((value = await value), value instanceof Node || value))(${expression})`;
    for (;;) {
      // A navigation can swallow an answer.
      const late = sleep(ANSWER_LIMIT_MS, new Error('no answer'), { ref: false });
      const outcome = await Promise.race([this.evaluate<Result>(source), late]).catch((error: Error) => error);
      if (outcome && !(outcome instanceof Error)) return outcome;
      if (Date.now() > deadline) {
        const text = await Promise.race([
          this.evaluate('[location.href, document.activeElement?.value, document.body?.innerText].join("\\n")'),
          late,
        ]).catch(String);
        throw new Error(`not true within ${limitMs} ms: ${expression}\n${outcome || ''}\nThe page shows: ${text}`);
      }
      await sleep(20);
    }
  }

  /**
   * Clicks the middle of the first element that fits the selector and, if given, has exactly this name. A thread that
   * still grows would move it away from under the pointer, so it has to rest first. The second click of a double click
   * has the count 2.
   */
  async click(selector: string, name?: string, clickCount = 1): Promise<void> {
    const { x, y } = await this.waitFor<{ x: number; y: number }>(`(async () => {
      const name = ${JSON.stringify(name)};
      const element = [...document.querySelectorAll(${JSON.stringify(selector)})]
        .find((it) => name === undefined || (it.ariaLabel ?? it.textContent.trim()) === name);
      if (element && !${IS_READ}(element)) return false;
      element?.scrollIntoView({ block: 'nearest' });
      const box = element?.getBoundingClientRect();
      if (!box?.width) return false;
      if (!document.hidden) for (const _ of 'ab') await new Promise(requestAnimationFrame);
      const { x, y } = element.getBoundingClientRect();
      return x === box.x && y === box.y && { x: x + box.width / 2, y: y + box.height / 2 };
    })()`);
    await this.clickAt(x, y, clickCount);
  }

  async clickAt(x: number, y: number, clickCount = 1): Promise<void> {
    const mouse = { x, y, button: 'left', clickCount } as const;
    await this.send('Input.dispatchMouseEvent', { type: 'mouseMoved', x, y });
    await this.send('Input.dispatchMouseEvent', { type: 'mousePressed', ...mouse });
    await this.send('Input.dispatchMouseEvent', { type: 'mouseReleased', ...mouse });
  }

  /** Types key by key. Keys go wherever the window's focus is, so click there first. */
  async type(text: string): Promise<void> {
    for (const character of text) await this.press(character);
  }

  /** For example `a`, `Enter` or `Control+Shift+E`. */
  async press(keys: string): Promise<void> {
    const names = keys.length > 1 ? keys.split('+') : [keys];
    const key = names.pop() ?? '';
    const modifiers = names.reduce((sum, name) => sum + (MODIFIERS[name] ?? 0), 0);
    const text = key === 'Enter' ? '\r' : key.length === 1 && !(modifiers & ~8) ? key : undefined;
    const code = /^[a-z]$/i.test(key) ? `Key${key.toUpperCase()}` : key.length > 1 ? key : '';
    // The codes of other characters are those of keys like Delete.
    const windowsVirtualKeyCode = KEY_CODES[key] ?? (/^[a-z\d ]$/i.test(key) ? key.toUpperCase().charCodeAt(0) : 0);
    const event = { key, code, modifiers, windowsVirtualKeyCode };
    await this.send('Input.dispatchKeyEvent', { type: text ? 'keyDown' : 'rawKeyDown', ...event, text });
    await this.send('Input.dispatchKeyEvent', { type: 'keyUp', ...event });
  }

  /** Presses Tab and waits until the focus has gone on: a page can get a key after the engine has taken it. */
  async tab(): Promise<void> {
    await this.evaluate('void (window.focusedBefore = document.activeElement)');
    await this.press('Tab');
    await this.waitFor('document.activeElement !== window.focusedBefore');
  }

  /** A PNG of what the page shows, also written to the file if one is named. */
  async picture(file?: string): Promise<Buffer> {
    const { data } = await this.send('Page.captureScreenshot');
    const picture = Buffer.from(data, 'base64');
    if (file) await writeFile(file, picture);
    return picture;
  }
}

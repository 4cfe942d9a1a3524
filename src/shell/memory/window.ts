/*
 * Plays a window and its views in memory, with sizes, order and visibility as plain fields. The
 * window owns the order of its views, the last on top, and closes their pages when it is
 * destroyed. `close` can be refused by a listener, `destroy` can't, and both end in the same
 * `closed` event.
 */
import { isDeepStrictEqual } from 'node:util';
import { Emitter } from '../emitter.ts';
import type { AppWindow, Rectangle, View, WindowEvents, WindowOptions } from '../types.ts';
import type { MemoryPage } from './page.ts';

export class MemoryWindow implements AppWindow {
  readonly options: WindowOptions;
  /** `emit` and `ask` play what happens to the window; `close()` is also what its close button does. */
  readonly events = new Emitter<WindowEvents>();
  readonly on = this.events.on.bind(this.events);
  isDestroyed = false;
  isVisible = true;
  isFullScreen = false;
  #views: MemoryView[] = [];
  #size: { width: number; height: number };

  constructor(options: WindowOptions) {
    this.options = options;
    this.#size = { width: options.width, height: options.height };
  }

  get views(): readonly MemoryView[] {
    return this.#views;
  }
  contentSize(): { width: number; height: number } {
    // A copy, so a caller can't resize the window by changing the result.
    return { ...this.#size };
  }
  /** The user drags the window's edge. */
  resize(width: number, height: number): void {
    this.#size = { width, height };
    this.events.emit('resize', undefined);
  }

  addView(view: View, index = Number.POSITIVE_INFINITY): void {
    // Taken out before it is put in, so a present view moves instead of standing there twice, and
    // `index` counts without it: with a, b, c, adding a at 1 gives b, a, c. The infinite default
    // is cut to the end of the list.
    this.#views = this.#views.filter((it) => it !== view).toSpliced(index, 0, view as MemoryView);
  }
  removeView(view: View): void {
    this.#views = this.#views.filter((it) => it !== view);
  }

  setFullScreen(on: boolean): void {
    if (on === this.isFullScreen) return;
    this.isFullScreen = on;
    this.events.emit(on ? 'enterFullScreen' : 'leaveFullScreen', undefined);
  }
  show(): void {
    this.isVisible = true;
  }
  hide(): void {
    this.isVisible = false;
  }

  close(): void {
    if (!this.isDestroyed && !this.events.ask('close', {})) this.destroy();
  }
  destroy(): void {
    if (this.isDestroyed) return;
    this.isDestroyed = true;
    this.isVisible = false;
    // Only views still in the window lose their page; one that was removed lives on. The pages are
    // gone before `closed` is raised.
    for (const view of this.#views) view.page.close();
    this.events.emit('closed', undefined);
  }
}

export class MemoryView implements View {
  readonly page: MemoryPage;
  readonly #events = new Emitter<{ boundsChanged: undefined }>();
  readonly on = this.#events.on.bind(this.#events);
  bounds: Rectangle = { x: 0, y: 0, width: 0, height: 0 };
  isVisible = true;
  cornerRadius = 0;

  constructor(page: MemoryPage) {
    this.page = page;
  }

  setBounds(bounds: Rectangle): void {
    // Compared by value, as callers may pass a new object with the same numbers; then no event
    // comes.
    if (isDeepStrictEqual(bounds, this.bounds)) return;
    // Copied, so a caller that later changes its own object moves nothing and can't spoil the next
    // comparison.
    this.bounds = { ...bounds };
    this.#events.emit('boundsChanged', undefined);
  }
  setVisible(visible: boolean): void {
    this.isVisible = visible;
  }
  setCornerRadius(pixels: number): void {
    this.cornerRadius = pixels;
  }
}

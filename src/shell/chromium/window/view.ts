/*
 * Holds the bounds, visibility and order of one view and passes them on to its element in the host
 * page, without waiting for an answer. The element is shown only while the view is visible and has
 * an order. After a change of bounds or visibility it calls `rearranged`, so that its holder can
 * ask anew with `covers` which views are hidden.
 */
import { isDeepStrictEqual } from 'node:util';
import { Emitter } from '../../emitter.ts';
import type { Page, Rectangle, View } from '../../types.ts';
import type { HostPage } from '../contract.ts';

export interface ViewPage extends Page {
  setSeen(isSeen: boolean): void;
  setCovered(isCovered: boolean): void;
}

export class ChromiumView implements View {
  /** Of its element in the host page. */
  readonly id: string;
  readonly page: ViewPage;
  readonly #host: HostPage;
  readonly #isTransparent: boolean;
  readonly #events = new Emitter<{ boundsChanged: undefined }>();
  readonly on = this.#events.on.bind(this.#events);
  #bounds: Rectangle = { x: 0, y: 0, width: 0, height: 0 };
  #isVisible = true;
  /** Its place among the views of the window, or null outside of it. */
  #order: number | null = null;
  /** For the window that holds it: other views may be covered now, or no longer. */
  rearranged: () => void = () => {};

  constructor(host: HostPage, id: string, page: ViewPage, isTransparent = false) {
    this.#host = host;
    this.id = id;
    this.page = page;
    this.#isTransparent = isTransparent;
  }

  get bounds(): Rectangle {
    // A copy, so that a caller cannot change the bounds without the host page and the listeners
    // hearing of it.
    return { ...this.#bounds };
  }

  get isVisible(): boolean {
    return this.#isVisible;
  }

  setBounds({ x, y, width, height }: Rectangle): void {
    const bounds = { x, y, width, height };
    this.#style({ left: `${x}px`, top: `${y}px`, width: `${width}px`, height: `${height}px` });
    // Equal bounds are still sent to the host page, but tell no listener.
    if (isDeepStrictEqual(bounds, this.#bounds)) return;
    this.#bounds = bounds;
    // Comes after the new bounds are stored, since `covers` reads them.
    this.rearranged();
    this.#events.emit('boundsChanged', undefined);
  }

  setVisible(visible: boolean): void {
    this.#isVisible = visible;
    this.#show();
    this.rearranged();
  }

  setCornerRadius(pixels: number): void {
    this.#style({ borderRadius: `${pixels}px` });
  }

  setOrder(order: number | null): void {
    if (order === this.#order) return;
    this.#order = order;
    this.#show();
  }

  /** Whether nothing is seen of a view below it. */
  covers(below: ChromiumView): boolean {
    // Equal edges count as covering: 100 to 300 covers 250 to 300. The order is not looked at, so
    // the caller must ask this only of a view that lies above the other.
    const [own, other] = [this.#bounds, below.#bounds];
    const isInside =
      own.x <= other.x &&
      own.y <= other.y &&
      own.x + own.width >= other.x + other.width &&
      own.y + own.height >= other.y + other.height;
    return isInside && this.#isVisible && !this.#isTransparent;
  }

  #show(): void {
    const isShown = this.#isVisible && this.#order !== null;
    this.page.setSeen(isShown);
    this.#host.call('showView', this.id, isShown, this.#order ?? 0).catch(() => {}); // the page is closed
  }

  #style(style: object): void {
    this.#host.call('styleView', this.id, style).catch(() => {});
  }
}

import { isDeepStrictEqual } from 'node:util';
import { Emitter } from '../../emitter.ts';
import type { Page, Rectangle, View } from '../../types.ts';
import type { HostPage } from '../contract.ts';

export interface ViewPage extends Page {
  setSeen(isSeen: boolean): void;
}

export class ChromiumView implements View {
  /** Of its element in the host page. */
  readonly id: string;
  readonly page: ViewPage;
  readonly #host: HostPage;
  readonly #events = new Emitter<{ boundsChanged: undefined }>();
  readonly on = this.#events.on.bind(this.#events);
  #bounds: Rectangle = { x: 0, y: 0, width: 0, height: 0 };
  #isVisible = true;
  /** Its place among the views of the window, or null outside of it. */
  #order: number | null = null;

  constructor(host: HostPage, id: string, page: ViewPage) {
    this.#host = host;
    this.id = id;
    this.page = page;
  }

  get bounds(): Rectangle {
    return { ...this.#bounds };
  }

  get isVisible(): boolean {
    return this.#isVisible;
  }

  setBounds({ x, y, width, height }: Rectangle): void {
    const bounds = { x, y, width, height };
    this.#style({ left: `${x}px`, top: `${y}px`, width: `${width}px`, height: `${height}px` });
    if (isDeepStrictEqual(bounds, this.#bounds)) return;
    this.#bounds = bounds;
    this.#events.emit('boundsChanged', undefined);
  }

  setVisible(visible: boolean): void {
    this.#isVisible = visible;
    this.#show();
  }

  setCornerRadius(pixels: number): void {
    this.#style({ borderRadius: `${pixels}px` });
  }

  setOrder(order: number | null): void {
    if (order === this.#order) return;
    this.#order = order;
    this.#show();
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

import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import type { RailOverlayEvent, RailOverlayLabel } from '../../../shared/interface/rail-overlay.ts';
import { Listeners } from '../../../shared/listeners.ts';
import type { AppWindow, Page, Sender, Shell, View } from '../../../shell/types.ts';
import { isTrustedSender, uiOrigin } from '../../ingress/ipc/index.ts';
import { createLogger } from '../../logging/index.ts';
import { scaledBounds } from './scaled-bounds.ts';
import { uiPageUrl } from './ui-address.ts';

const log = createLogger('rail-overlay');
const BRIDGE_SCRIPT = join(import.meta.dirname, 'rail-overlay-bridge.page.js');
const CLOSE_DELAY_MS = 100;

/**
 * The label beside an icon of the sidebar. It is a small view of its own above all others,
 * since browser tabs and app views cover whatever the user interface draws.
 */
export class RailOverlayHost {
  readonly #shell: Pick<Shell, 'createView' | 'ipc'>;
  readonly #window: AppWindow;
  readonly #chrome: Page;
  readonly #options: { isDev: boolean; devPort: string };
  readonly #listeners = new Listeners<RailOverlayEvent>();
  #view: View | null = null;
  #current: RailOverlayLabel | null = null;
  /** The press of an item closes its label, which may still take the release: that is a click, too. */
  #closed: RailOverlayLabel | null = null;
  /** The overlay's page has said that it listens. */
  #isReady = false;
  #isPointerInside = false;
  #closing: NodeJS.Timeout | undefined;

  constructor(
    shell: Pick<Shell, 'createView' | 'ipc'>,
    window: AppWindow,
    chrome: Page,
    options: { isDev: boolean; devPort: string },
  ) {
    this.#shell = shell;
    this.#window = window;
    this.#chrome = chrome;
    this.#options = options;

    const hide = () => this.hide();
    window.on('resize', hide);
    window.on('blur', hide);
    chrome.on('navigationStarted', ({ isMainFrame }) => {
      if (isMainFrame) hide();
    });
    chrome.on('rendererGone', hide);
    chrome.on('destroyed', hide);
    chrome.on('keyPressed', ({ type, key }) => {
      if (type === 'keyDown' && key === 'Escape') hide();
    });
    const undos = [
      shell.ipc.on('rail-overlay:ready', (sender) => {
        if (!this.#isTrusted(sender)) return;
        this.#isReady = true;
        this.#update();
      }),
      shell.ipc.on('rail-overlay:event', (sender, event) => {
        if (this.#isTrusted(sender)) this.#handle(event);
      }),
    ];
    window.on('closed', () => {
      this.cancelClose();
      for (const undo of undos) undo();
      this.#discard();
      this.#listeners.clear();
    });
  }

  listen(listener: (event: RailOverlayEvent) => void): () => void {
    return this.#listeners.listen(listener);
  }

  show(label: RailOverlayLabel): void {
    this.cancelClose();
    if (this.#current?.id !== label.id) this.#isPointerInside = false;
    this.#current = label;
    if (!this.#view) this.#createView();
    this.#update();
  }

  /** With a delay the label stays when the pointer has moved onto it, or does so in time. */
  hide(id?: string, delay = false): void {
    const label = this.#current;
    if (!label || (id !== undefined && id !== label.id)) return;
    this.cancelClose();
    if (delay) {
      if (!this.#isPointerInside) this.#closing = setTimeout(() => this.hide(label.id), CLOSE_DELAY_MS);
      return;
    }
    this.#current = null;
    this.#closed = label;
    this.#isPointerInside = false;
    this.#view?.setVisible(false);
    this.#listeners.emit({ id: label.id, action: 'closed' });
  }

  /** Back above a view that was just put on top. */
  raise(): void {
    if (this.#view?.isVisible) this.#window.addView(this.#view);
  }

  cancelClose(): void {
    clearTimeout(this.#closing);
    this.#closing = undefined;
  }

  #createView(): void {
    const view = this.#shell.createView({ bridgeScript: readFileSync(BRIDGE_SCRIPT, 'utf8'), transparent: true });
    const { page } = view;
    this.#view = view;
    view.setVisible(false);
    this.#window.addView(view);
    page.on('navigationRequested', (request) => request.refuse());
    const discard = () => {
      if (this.#view !== view) return;
      this.hide();
      this.#discard();
    };
    page.on('rendererGone', discard);
    page.load(uiPageUrl(this.#options.isDev, this.#options.devPort, 'rail-overlay.html')).catch(() => {
      if (this.#view !== view) return;
      // The next label gets a new view, so one failed load does not cost the labels of the whole run.
      discard();
      log.warn('Could not load the sidebar label.');
    });
  }

  #discard(): void {
    const view = this.#view;
    this.#view = null;
    this.#isReady = false;
    if (!view) return;
    if (!this.#window.isDestroyed) this.#window.removeView(view);
    view.page.close();
  }

  #update(): void {
    if (this.#isReady && this.#current) this.#view?.page.send('rail-overlay:update', this.#current);
  }

  #isTrusted(sender: Sender): boolean {
    const { isDev, devPort } = this.#options;
    return isTrustedSender(sender, this.#view?.page ?? null, uiOrigin(isDev, devPort));
  }

  #handle(event: unknown): void {
    if (typeof event !== 'object' || event === null) return;
    const { id, action } = event as Record<string, unknown>;
    const label = [this.#current, this.#closed].find((it) => it?.id === id);
    if (!label || (label !== this.#current && action !== 'activate')) return;
    switch (action) {
      case 'enter':
        this.#isPointerInside = true;
        this.cancelClose();
        break;
      case 'leave':
        this.#isPointerInside = false;
        this.hide(label.id, true);
        break;
      case 'dismiss':
        this.hide(label.id);
        break;
      case 'activate':
        this.#listeners.emit({ id: label.id, action: 'activate' });
        this.hide(label.id);
        this.#closed = null;
        this.#chrome.focus();
        break;
      case 'rendered':
        this.#place(label);
        break;
    }
  }

  /** Only once the label is drawn with its fonts, so it never shows at the wrong size. */
  #place(label: RailOverlayLabel): void {
    const view = this.#view;
    if (!view) return;
    view.page.setZoom(this.#chrome.zoom);
    view.setBounds(scaledBounds(label.bounds, this.#chrome.zoom, this.#window.contentSize()));
    view.setVisible(true);
    this.raise();
  }
}

import { readFileSync } from 'node:fs';
import { type AppWindow, LoadError, type Page, type Shell, type View } from '../../../shell/types.ts';
import { createLogger } from '../../logging/index.ts';
import { lockPageToUi } from './navigation-lock.ts';
import { RailOverlayHost } from './rail-overlay-host.ts';
import { uiPageUrl } from './ui-address.ts';

const log = createLogger('shell');

export interface ChromeViewHostOptions {
  isDev: boolean;
  testMode: boolean;
  devPort: string;
  bridgeScriptPath: string;
  openExternal(url: string): void;
}

/** The view that shows the user interface: as large as the window, and below every other view. */
export class ChromeViewHost {
  readonly window: AppWindow;
  readonly opts: ChromeViewHostOptions;
  readonly view: View;
  readonly railOverlay: RailOverlayHost;

  constructor(shell: Pick<Shell, 'app' | 'createView' | 'ipc'>, window: AppWindow, opts: ChromeViewHostOptions) {
    this.window = window;
    this.opts = opts;
    this.view = shell.createView({
      bridgeScript: readFileSync(opts.bridgeScriptPath, 'utf8'),
      bridgeArguments: opts.testMode && !shell.app.isPackaged ? ['--zivra-test-mode'] : [],
    });
    lockPageToUi(this.page, 'chrome-view', opts);
    this.page.on('rendererGone', () => this.page.reload()); // the user has no other way back to it
    // Menus of the interface close when the user goes on in a web page beside them.
    this.page.on('left', () => {
      this.page.runScript(`dispatchEvent(new Event('blur'))`, { isOnlyLook: true }).catch(() => {}); // it is gone
    });
    window.addView(this.view);
    this.railOverlay = new RailOverlayHost(shell, window, this.page, opts);
    this.applyBoundsFromWindow();
    window.on('resize', () => this.applyBoundsFromWindow());
  }

  get page(): Page {
    return this.view.page;
  }

  /** Only starts the load. A failure ends in the process-wide handler, which logs it. */
  load(): void {
    const { isDev, devPort } = this.opts;
    log.info(`chrome view host created (dev=${isDev})`);
    log.info(isDev ? `loading UI from dev server (port=${devPort})` : 'loading UI from app:// protocol');
    void this.page.load(uiPageUrl(isDev, devPort)).catch((error) => {
      const wentOn = error instanceof LoadError && error.aborted; // to another of its pages
      if (!wentOn && !this.page.isDestroyed) throw error; // otherwise the program quits before its page is there
    });
  }

  applyBoundsFromWindow(): void {
    const { width, height } = this.window.contentSize();
    log.trace(`applying view bounds (${width}x${height})`);
    this.view.setBounds({ x: 0, y: 0, width, height });
  }
}

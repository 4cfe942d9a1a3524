import type { AppDefinition } from '../../../shared/sdk/index.ts';
import type { AppWindow, Page, Rectangle, Shell } from '../../../shell/types.ts';
import type { AppHostService, AppServiceHandle, PackageSnapshot } from '../../app-host/index.ts';
import { EntryError } from '../../registry/index.ts';
import { readGuestCode } from './bootstrap.ts';
import type { SandboxHandle, SandboxOptions } from './contract.ts';
import { Partitions } from './partitions.ts';
import { type GuestCode, Sandbox, type SandboxParts } from './sandbox.ts';

const LOAD_LIMIT_MS = 10_000;

export interface SandboxDeps extends Pick<SandboxParts, 'dispatcher'> {
  shell: Pick<Shell, 'session' | 'createView' | 'createChannel'>;
  /** Whether access control lets the app work now. */
  available(appId: string): boolean;
  /** The window that shows the views, and the page of the user interface in it. */
  host: { window: AppWindow; page: Pick<Page, 'zoom'> };
  /** A view with this page lies on top of the window now. */
  onViewAttached?(page: Page): void;
  /** For tests that play the page themselves. */
  readGuest?(): GuestCode;
  /** How long an app may take until it is ready. */
  loadLimitMs?: number;
}

/** Every sandbox of the program: each view and each script run of an app has one of its own. */
export class SandboxService implements AppHostService {
  readonly #deps: SandboxDeps;
  readonly #partitions: Partitions;
  readonly #packages = new Map<string, PackageSnapshot>();
  readonly #sandboxes = new Map<string, { appId: string; sandbox: Sandbox }>();
  /** Those in the window. */
  readonly #views = new Map<string, Sandbox>();
  readonly #allRequests = new Set<Promise<void>>();
  #guest: GuestCode | undefined;

  constructor(deps: SandboxDeps) {
    this.#deps = deps;
    this.#partitions = new Partitions(deps.shell);
    deps.host.window.on('closed', () => void this.closeViews());
  }

  // ---- For the host of the apps

  validate(definition: AppDefinition, snapshot?: PackageSnapshot): void {
    if (definition.formatVersion === 2 && snapshot?.definition.id !== definition.id)
      throw new EntryError('invalid_args');
  }

  register({ id }: AppDefinition, _revision: string, snapshot?: PackageSnapshot): AppServiceHandle {
    if (snapshot) this.#packages.set(id, snapshot);
    return {
      stop: () => this.#closeAll([...this.#sandboxes.values()].filter((it) => it.appId === id).map((it) => it.sandbox)),
      unregister: () => void this.#packages.delete(id),
    };
  }

  busy(appId: string): boolean {
    return [...this.#sandboxes.values()].some((it) => it.appId === appId);
  }

  // ---- Scripts and views

  /** It is not ready yet, and whoever asked for it closes it. */
  create(appId: string, options: SandboxOptions): SandboxHandle {
    return this.#create(appId, options);
  }

  /** Settles once the view is ready. It is in the window, and hidden. */
  async open(appId: string, viewName: string): Promise<{ viewId: string }> {
    const { host, onViewAttached } = this.#deps;
    const view = this.#packages.get(appId)?.definition.views.find((it) => it.name === viewName);
    if (!view || host.window.isDestroyed) throw new EntryError('not_found');
    const sandbox = this.#create(appId, { kind: 'view', entry: view.entry, isLive: () => !host.window.isDestroyed });
    this.#views.set(sandbox.id, sandbox);
    sandbox.view.setVisible(false);
    sandbox.view.setBounds({ x: 0, y: 0, width: 800, height: 600 });
    host.window.addView(sandbox.view);
    onViewAttached?.(sandbox.view.page);
    try {
      await sandbox.ready;
    } catch (error) {
      await sandbox.close();
      throw error;
    }
    return { viewId: sandbox.id };
  }

  /** The bounds are in pixels of the user interface. The window shows one view at a time. */
  layout(viewId: string, bounds: Rectangle, visible: boolean): void {
    const { window, page } = this.#deps.host;
    const shown = this.#views.get(viewId);
    if (!shown || window.isDestroyed) throw new EntryError('not_found');
    if (visible) {
      for (const { view } of this.#views.values()) if (view !== shown.view) view.setVisible(false);
      shown.view.setBounds(boundsWithin(window.contentSize(), bounds, page.zoom));
    }
    shown.view.setVisible(visible);
  }

  async closeView(viewId: string): Promise<void> {
    await this.#views.get(viewId)?.close();
  }

  /** The page of an open view. */
  contents(viewId: string): Page | null {
    return this.#views.get(viewId)?.view.page ?? null;
  }

  /** Also those that are not ready yet. Scripts go on. */
  closeViews(): Promise<void> {
    return this.#closeAll([...this.#views.values()]);
  }

  close(): Promise<void> {
    return this.#closeAll([...this.#sandboxes.values()].map((it) => it.sandbox));
  }

  #create(appId: string, options: SandboxOptions): Sandbox {
    const { available, host, shell, dispatcher, readGuest = readGuestCode, loadLimitMs = LOAD_LIMIT_MS } = this.#deps;
    const snapshot = this.#packages.get(appId);
    if (!snapshot || !available(appId) || !options.isLive()) throw new EntryError('unavailable');
    this.#guest ??= readGuest();
    const sandbox = new Sandbox({
      appId,
      snapshot,
      options,
      shell,
      dispatcher,
      loadLimitMs,
      guest: this.#guest,
      partitions: this.#partitions,
      allRequests: this.#allRequests,
      isAvailable: () => available(appId),
      ended: () => {
        this.#sandboxes.delete(sandbox.id);
        if (this.#views.delete(sandbox.id) && !host.window.isDestroyed) host.window.removeView(sandbox.view);
      },
    });
    this.#sandboxes.set(sandbox.id, { appId, sandbox });
    return sandbox;
  }

  async #closeAll(sandboxes: Sandbox[]): Promise<void> {
    await Promise.all(sandboxes.map((it) => it.close()));
  }
}

function boundsWithin(content: { width: number; height: number }, bounds: Rectangle, zoom: number): Rectangle {
  const scaled = (length: number, limit: number) => Math.min(limit, Math.max(0, Math.round(length * zoom)));
  const x = scaled(bounds.x, content.width);
  const y = scaled(bounds.y, content.height);
  return { x, y, width: scaled(bounds.width, content.width - x), height: scaled(bounds.height, content.height - y) };
}

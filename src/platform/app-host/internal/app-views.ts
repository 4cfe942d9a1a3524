import { randomUUID } from 'node:crypto';
import type { ViewDescriptor } from '../../../shared/platform-contracts/apps.ts';
import type { Rectangle } from '../../../shell/types.ts';
import type { ViewContext } from '../../ingress/ipc/index.ts';
import { EntryError } from '../../registry/index.ts';
import type { AppCatalog } from './app-catalog.ts';
import type { ViewSandboxes } from './contract.ts';

interface OpenView {
  /** Until a sandbox has opened, its view id stands for no sandbox. */
  descriptor: ViewDescriptor;
  closing: AbortController;
  /** Of a view that a page of the user interface shows. */
  context?: ViewContext;
}

/** The views of installed apps that the user interface has open or opens now. */
export class AppViews {
  readonly #catalog: Pick<AppCatalog, 'get' | 'installedRevision' | 'trusted' | 'documentClosed'>;
  readonly #sandboxes: ViewSandboxes;
  readonly #closeOwner: (owner: number) => void;
  readonly #closeReviews: () => Promise<void>;
  readonly #views = new Set<OpenView>();
  #nextOwner = -1; // pages own their streams under positive numbers

  /** `closeOwner` ends the streams of one view, `closeReviews` whatever else ends with the document. */
  constructor(
    catalog: Pick<AppCatalog, 'get' | 'installedRevision' | 'trusted' | 'documentClosed'>,
    sandboxes: ViewSandboxes,
    closeOwner: (owner: number) => void,
    closeReviews = async () => {},
  ) {
    this.#catalog = catalog;
    this.#sandboxes = sandboxes;
    this.#closeOwner = closeOwner;
    this.#closeReviews = closeReviews;
  }

  /** Only an app of the program itself gets a page of the user interface. All others run in sandboxes. */
  async open(appId: string, view: string): Promise<ViewDescriptor> {
    const { revision, views } = this.#catalog.get(appId);
    const runtime = views.find(({ name }) => name === view)?.runtime;
    if (!runtime) throw new EntryError('unavailable'); // nor has an app that is not ready any views
    const module = this.#catalog.trusted(appId, revision)?.trustedViews[view] ?? null;
    const opened: OpenView = {
      descriptor: { viewId: randomUUID(), appId, revision, view, runtime, module },
      closing: new AbortController(),
    };
    if (runtime === 'trusted-ui') opened.context = this.#trustedContext(opened);
    this.#views.add(opened);
    if (runtime === 'sandbox') await this.#openSandbox(opened);
    return opened.descriptor;
  }

  /** Whom a page of the user interface calls for when it shows the view. Nothing once the view or its app has ended. */
  context(viewId: string): ViewContext | null {
    const opened = this.#find(viewId);
    return opened?.context && this.#isLive(opened) ? opened.context : null;
  }

  layout(viewId: string, bounds: Rectangle, visible: boolean): void {
    const opened = this.#find(viewId);
    if (!opened) throw new EntryError('not_found');
    if (!opened.context) this.#sandboxes.layout(viewId, bounds, visible);
  }

  async close(viewId: string): Promise<void> {
    const opened = this.#find(viewId);
    if (opened) await this.#end(opened);
  }

  async closeApp(appId: string): Promise<void> {
    await this.#endAll([...this.#views].filter(({ descriptor }) => descriptor.appId === appId));
  }

  /** The document that showed the views is gone, and with it all that was open in it. */
  async documentClosed(): Promise<void> {
    this.#catalog.documentClosed();
    await Promise.all([this.#closeReviews(), this.#sandboxes.closeViews(), this.#endAll([...this.#views])]);
  }

  #trustedContext(opened: OpenView): ViewContext {
    const { appId, revision } = opened.descriptor;
    const platformScope = this.#catalog.trusted(appId, revision)?.platformScope ?? [];
    const isLive = () => this.#isLive(opened);
    return {
      owner: this.#nextOwner--,
      signal: opened.closing.signal,
      caller: { kind: 'app-view', appId, definitionRevision: revision, platformScope, isLive },
    };
  }

  async #openSandbox(opened: OpenView): Promise<void> {
    const { descriptor } = opened;
    try {
      const { viewId } = await this.#sandboxes.open(descriptor.appId, descriptor.view);
      opened.descriptor = { ...descriptor, viewId };
      if (this.#isLive(opened)) return;
    } catch (error) {
      this.#views.delete(opened);
      throw error;
    }
    await this.#end(opened);
    throw new EntryError('unavailable');
  }

  #find(viewId: string): OpenView | undefined {
    return [...this.#views].find(({ descriptor }) => descriptor.viewId === viewId);
  }

  #isLive({ closing, descriptor: { appId, revision } }: OpenView): boolean {
    if (closing.signal.aborted || this.#catalog.installedRevision(appId) !== revision) return false;
    return this.#catalog.get(appId).state === 'ready';
  }

  async #endAll(views: OpenView[]): Promise<void> {
    await Promise.all(views.map((opened) => this.#end(opened)));
  }

  async #end(opened: OpenView): Promise<void> {
    this.#views.delete(opened);
    opened.closing.abort();
    if (opened.context) this.#closeOwner(opened.context.owner);
    else await this.#sandboxes.closeView(opened.descriptor.viewId);
  }
}

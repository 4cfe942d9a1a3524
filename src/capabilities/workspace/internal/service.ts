import { endsWithin } from '../../../shared/ends-within.ts';
import type {
  WorkspaceEvent,
  WorkspaceResource,
  WorkspaceSnapshot,
} from '../../../shared/platform-contracts/workspace.ts';
import { shownAddress } from '../../../shared/web/parse-url.ts';
import { isHttpUrl, isMadeBySite } from '../../../shared/web/web-url.ts';
import { RECORD_DETAIL_BYTES, RECORD_DETAIL_CUT } from '../../../shared/workspace-contracts.ts';
import type { WindowRequest } from '../../../shell/types.ts';
import type { WorkspaceStore } from './store.ts';
import type { TabPort } from './tab-port.ts';

/** A page that still loads after this time counts as open. */
export const PAGE_LOAD_LIMIT_MS = 30_000;
/** As much as a browser shows. An address may have two million characters, and drawing them would stop the interface. */
const SHOWN_LENGTH = 32_768;

export interface WorkspaceServiceDeps {
  store: WorkspaceStore;
  tabs: TabPort;
  publish(event: WorkspaceEvent): void;
  newId(): string;
  epoch: string;
  newEpoch(): string;
}

export interface OpenPageInput {
  key: string;
  url: string;
  /** The resource from which the page is opened. */
  contextResourceId?: string | null;
  /** The stored page to open again; without it, the one with this address. */
  resourceId?: string;
  /** A call with the same id opens nothing more. */
  requestId?: string | null;
  /** Whose next keys are for the page, and who wants none that has gone elsewhere. */
  isForUser?: boolean;
  /** That a site has opened, to be taken while it is told. It gets a tab of its own. */
  window?: WindowRequest;
}

export interface RecordCard {
  entityKey: string;
  title: string;
  detail: string;
  requestId: string | null;
}

type Preview = NonNullable<WorkspaceResource['preview']>;
type Change = WorkspaceEvent['change'];

/** Owns what each workspace holds, and publishes every change of it once it is stored. */
export class WorkspaceService {
  readonly #deps: WorkspaceServiceDeps;
  /** By resource id, as the maps below. */
  readonly #liveTabs = new Map<string, { key: string; tabId: string }>();
  readonly #previews = new Map<string, { key: string; preview: Preview; close: () => void }>();
  readonly #opening = new Map<string, Promise<WorkspaceResource>>();
  /** What the transaction in progress will publish. */
  #pendingEvents: WorkspaceEvent[] | null = null;
  #epoch: string;

  constructor(deps: WorkspaceServiceDeps) {
    this.#deps = deps;
    this.#epoch = deps.epoch;
  }

  /** Also makes the workspace. */
  snapshot(key: string): WorkspaceSnapshot {
    const { store } = this.#deps;
    store.ensureWorkspace(key);
    return {
      workspaceKey: key,
      epoch: this.#epoch,
      revision: store.getRevision(key),
      panel: store.getPanel(key),
      resources: store
        .listResources(key)
        .filter((resource) => !this.#isStale(resource))
        .map((resource) => this.#withLive(resource)),
      resumeReady: false,
    };
  }

  attachAppPreview(key: string, title: string, preview: Preview, close: () => void): WorkspaceResource {
    const { store, newId } = this.#deps;
    return this.#transaction(() => {
      store.ensureWorkspace(key);
      const stale = store.listResources(key).filter((resource) => this.#isStale(resource));
      for (const { id } of stale) store.deleteResource(key, id);
      const resource =
        store.findResourceByEntity(key, 'app-preview', preview.viewId) ??
        store.insertResource({
          id: newId(),
          workspaceKey: key,
          kind: 'app-preview',
          entityKey: preview.viewId,
          url: null,
          title,
          requestKey: null,
          contextResourceId: null,
        });
      this.#previews.set(resource.id, { key, preview: { ...preview }, close });
      return this.#show(resource);
    });
  }

  attachJob(_key: string, _jobId: string, _requestId: string | null): never {
    throw new Error('Job resources are unavailable');
  }

  /** Adds the card of a record, or renews the detail of the one that is there. */
  attachRecord(key: string, { entityKey, title, detail, requestId }: RecordCard): WorkspaceResource {
    const { store, newId } = this.#deps;
    const bounded = boundedDetail(detail);
    return this.#transaction(() => {
      store.ensureWorkspace(key);
      const known = store.findResourceByEntity(key, 'record', entityKey);
      if (known) store.updateDetail(key, known.id, bounded);
      const card = known
        ? this.#expectResource(key, known.id)
        : store.insertResource({
            id: newId(),
            workspaceKey: key,
            kind: 'record',
            entityKey,
            url: null,
            title,
            requestKey: requestId,
            contextResourceId: null,
            detail: bounded,
          });
      return this.#show(card);
    });
  }

  /** Opens a page in a tab and selects it. One that is open already is not loaded again. */
  async openPage(input: OpenPageInput): Promise<WorkspaceResource> {
    const { key, url, contextResourceId = null, resourceId, requestId = null, isForUser = false, window } = input;
    const { store, newId } = this.#deps;
    const isSiteDocument = window !== undefined && isMadeBySite(url);
    if (!isHttpUrl(url) && !isSiteDocument) throw new Error('unsupported-url');
    const address = isSiteDocument ? null : shownAddress(url); // what is stored is shown, and leads back to the page
    store.ensureWorkspace(key);

    const repeated = requestId === null ? null : store.findResourceByRequestKey(key, requestId);
    if (repeated) return this.#opening.get(repeated.id) ?? this.#withLive(repeated);

    if (contextResourceId !== null) this.#expectResource(key, contextResourceId);
    let known = resourceId === undefined ? this.#find(key, address, isForUser) : this.#expectResource(key, resourceId);
    if (window && known && (this.#opening.has(known.id) || this.#liveTabs.has(known.id))) known = null;
    if (known && known.kind !== 'browser') throw new Error('not-found');
    if (known) {
      const opening = this.#opening.get(known.id);
      if (this.#liveTabs.has(known.id)) this.select({ key, resourceId: known.id });
      if (opening) return opening;
      const current = this.#withLive(known);
      if (current.live) {
        if (isForUser) this.#deps.tabs.focus(current.live.tabId);
        await this.#deps.tabs.revive(current.live.tabId);
        return this.#withLive(known);
      }
    }
    if (known && window) store.setContext(key, known.id, contextResourceId); // its end leads back there
    const page =
      known ??
      store.insertResource({
        id: newId(),
        workspaceKey: key,
        kind: 'browser',
        entityKey: null,
        url: address,
        title: '',
        requestKey: requestId,
        contextResourceId,
      });
    const goal = resourceId === undefined ? url : (page.url ?? url);
    const opening = this.#openTab(page, goal, isForUser, window).finally(() => {
      if (this.#opening.get(page.id) === opening) this.#opening.delete(page.id);
    });
    this.#opening.set(page.id, opening);
    return opening;
  }

  select({ key, resourceId }: { key: string; resourceId: string | null }): void {
    this.#showChange(key, () => {
      this.#deps.store.ensureWorkspace(key);
      if (resourceId !== null) this.#expectResource(key, resourceId);
      this.#select(key, resourceId);
    });
  }

  /** As the user wants it, who may change his mind when he hears what his page would lose. */
  async closeForUser(key: string, resourceId: string): Promise<void> {
    const tabId = this.tabForResource(key, resourceId);
    if (tabId === null || (await this.#deps.tabs.mayClose(tabId))) this.closeResource(key, resourceId);
  }

  /** Without `remove`, a page loses its tab and a card stays; a preview always goes. */
  closeResource(key: string, resourceId: string, { remove = false } = {}): void {
    const { store } = this.#deps;
    const { kind } = this.#expectResource(key, resourceId);
    this.#closePreview(resourceId);
    this.#closeTab(resourceId);
    if (!remove && kind !== 'app-preview') {
      this.#publishStored({ key, resourceId });
      return;
    }
    this.#transaction(() => {
      this.#returnFrom({ key, resourceId });
      store.deleteResource(key, resourceId);
      this.#publishSnapshot(key);
    });
  }

  delete(key: string): void {
    const { store } = this.#deps;
    for (const id of idsOf(this.#previews, key)) this.#closePreview(id);
    for (const id of idsOf(this.#liveTabs, key)) this.#closeTab(id);
    this.#transaction(() => {
      const revision = store.getRevision(key) + 1;
      store.deleteWorkspace(key);
      this.#emit(key, revision, { type: 'deleted' });
    });
  }

  /** Also the cards that other workspaces have of its records. */
  deleteApp(app: string): void {
    const { store } = this.#deps;
    for (const key of store.appKeys(app)) this.delete(key);
    for (const { key, id } of store.recordCards(app)) this.closeResource(key, id, { remove: true });
  }

  /** Publishes nothing of its own: the new epoch tells readers that all they hold is gone. */
  deleteAll(): void {
    for (const id of [...this.#previews.keys()]) this.#closePreview(id);
    for (const id of [...this.#liveTabs.keys()]) this.#closeTab(id);
    this.#deps.store.transaction(() => this.#deps.store.deleteAll());
    this.#epoch = this.#deps.newEpoch();
  }

  /** The workspaces that hold such a resource, the last one touched first. */
  keysWithResource(kind: WorkspaceResource['kind'], entityKey: string, app: string | null = null): string[] {
    return this.#deps.store.findKeysByResource(kind, entityKey, app);
  }

  /** Only for the workspace that owns the tab, so that no pane shows the page of another. */
  tabForResource(key: string, resourceId: string): string | null {
    const tab = this.#liveTabs.get(resourceId);
    return tab?.key === key ? tab.tabId : null;
  }

  resourceForTab(tabId: string): { key: string; resourceId: string } | null {
    for (const [resourceId, tab] of this.#liveTabs) {
      if (tab.tabId === tabId) return { key: tab.key, resourceId };
    }
    return null;
  }

  onTabClosed(tabId: string): void {
    const owner = this.resourceForTab(tabId);
    if (!owner) return;
    this.#forgetTab(owner.resourceId);
    this.#publishStored(owner);
    this.#returnFrom(owner);
  }

  onTabChanged(tabId: string): void {
    const owner = this.resourceForTab(tabId);
    if (owner) this.#publishStored(owner);
  }

  async #openTab(
    { id, workspaceKey: key }: WorkspaceResource,
    url: string,
    isForUser: boolean,
    window?: WindowRequest,
  ): Promise<WorkspaceResource> {
    const { store, tabs } = this.#deps;
    const { tabId, loaded } = await tabs.create(url, key, id, window).catch((error: unknown) => {
      store.clearRequestKey(key, id); // or a repeat of the call would report a page that never opened
      throw error;
    });
    this.#liveTabs.set(id, { key, tabId });
    if (isForUser) tabs.focus(tabId);
    if (!store.getResource(key, id)) {
      this.#closeTab(id);
      throw new Error('not-found');
    }
    // Not only once it has loaded: what a page shows first is often all that the user wants, and a slow site would seem
    // to ignore a click on its link.
    this.#transaction(() => {
      store.touchResource(key, id);
      const opened = this.#expectResource(key, id);
      if (window?.disposition === 'background') this.#publishResource(opened);
      else this.#show(opened);
    });
    await endsWithin(PAGE_LOAD_LIMIT_MS, loaded);
    return this.#withLive(this.#expectResource(key, id));
  }

  /** The page that was opened at this address. The user wants none that has gone elsewhere since. */
  #find(key: string, url: string | null, isForUser: boolean): WorkspaceResource | null {
    const { store, tabs } = this.#deps;
    if (url === null) return null;
    if (!isForUser) return store.findResourceByUrl(key, url);
    const isThere = ({ id }: WorkspaceResource) => {
      const tab = this.#liveTabs.get(id);
      const info = tab && tabs.info(tab.tabId);
      return !info?.firstUrl || withoutFragment(info.url) === withoutFragment(info.firstUrl);
    };
    return store.listResources(key).find((it) => it.kind === 'browser' && it.url === url && isThere(it)) ?? null;
  }

  #closeTab(resourceId: string): void {
    const tab = this.#liveTabs.get(resourceId);
    if (!tab) return;
    this.#deps.tabs.close(tab.tabId); // `onTabClosed` still finds the entry and reports the page
    this.#forgetTab(resourceId);
  }

  /** Also ends the opening of a page that still loads, so that it can be opened again at once. */
  #forgetTab(resourceId: string): void {
    this.#liveTabs.delete(resourceId);
    this.#opening.delete(resourceId);
  }

  #closePreview(resourceId: string): void {
    const open = this.#previews.get(resourceId);
    this.#previews.delete(resourceId);
    open?.close();
  }

  /** The row of a preview whose view is gone, or of a page that no address leads back to. */
  #isStale({ kind, id, url }: WorkspaceResource): boolean {
    if (kind === 'browser') return url === null && !this.#liveTabs.has(id) && !this.#opening.has(id);
    return kind === 'app-preview' && !this.#previews.has(id);
  }

  #expectResource(key: string, id: string): WorkspaceResource {
    const resource = this.#deps.store.getResource(key, id);
    if (!resource) throw new Error('not-found');
    return resource;
  }

  #withLive(resource: WorkspaceResource): WorkspaceResource {
    const open = this.#previews.get(resource.id);
    if (open) return { ...resource, preview: { ...open.preview } };
    const tab = this.#liveTabs.get(resource.id);
    if (!tab) return resource;
    const info = this.#deps.tabs.info(tab.tabId);
    if (!info) {
      this.#forgetTab(resource.id);
      return resource;
    }
    return {
      ...resource,
      url: shown(info.url) || resource.url,
      title: shown(info.title) || resource.title,
      live: { tabId: tab.tabId, loading: info.loading },
    };
  }

  /** Runs `change` in one transaction and then publishes what it emitted; nothing when it failed. */
  #transaction<Result>(change: () => Result, run = this.#deps.store.transaction<Result>): Result {
    if (this.#pendingEvents) return change();
    let events: WorkspaceEvent[] = [];
    let result: Result;
    try {
      result = run(() => {
        events = []; // it may run twice
        this.#pendingEvents = events;
        return change();
      });
    } finally {
      this.#pendingEvents = null;
    }
    for (const event of events) this.#deps.publish(event);
    return result;
  }

  /** The same for a change only of what is shown, which holds on a full disk too. */
  #showChange(key: string, change: () => void): void {
    this.#transaction(change, (run) => this.#deps.store.show(key, run));
  }

  #emit(workspaceKey: string, revision: number, change: Change): void {
    this.#pendingEvents?.push({ workspaceKey, epoch: this.#epoch, revision, change });
  }

  #show(resource: WorkspaceResource): WorkspaceResource {
    const shown = this.#publishResource(resource);
    this.#select(resource.workspaceKey, resource.id);
    return shown;
  }

  #select(key: string, selectedResourceId: string | null): void {
    const { store } = this.#deps;
    store.setPanel(key, { selectedResourceId });
    this.#emit(key, store.bumpRevision(key), { type: 'selection', panel: { selectedResourceId } });
  }

  #publishResource(stored: WorkspaceResource): WorkspaceResource {
    const resource = this.#withLive(stored);
    const key = resource.workspaceKey;
    this.#emit(key, this.#deps.store.bumpRevision(key), { type: 'resource', resource });
    return resource;
  }

  /**
   * Past a page that is closed, such as the sign-in of a site, the user is back at the one that has opened it, else at the
   * next one, or the last. It is selected, or the agent would go on in another.
   */
  #returnFrom({ key, resourceId }: { key: string; resourceId: string }): void {
    const { store } = this.#deps;
    if (store.getPanel(key).selectedResourceId !== resourceId) return;
    const opener = store.getResource(key, resourceId)?.contextResourceId;
    const all = store.listResources(key);
    const isOpen = ({ id }: WorkspaceResource) => id !== resourceId && this.#liveTabs.has(id);
    const behind = all.slice(all.findIndex(({ id }) => id === resourceId));
    const next = all.find((it) => it.id === opener && isOpen(it)) ?? behind.find(isOpen) ?? all.findLast(isOpen);
    if (next) this.select({ key, resourceId: next.id });
  }

  #publishStored({ key, resourceId }: { key: string; resourceId: string }): void {
    const resource = this.#deps.store.getResource(key, resourceId);
    if (!resource) return;
    this.#showChange(key, () => {
      if (this.#isStale(resource)) this.#publishSnapshot(key);
      else this.#publishResource(resource);
    });
  }

  #publishSnapshot(key: string): void {
    const revision = this.#deps.store.bumpRevision(key); // first, as the snapshot holds it too
    this.#emit(key, revision, { type: 'snapshot', snapshot: this.snapshot(key) });
  }
}

function idsOf(open: ReadonlyMap<string, { key: string }>, key: string): string[] {
  return [...open].filter(([, entry]) => entry.key === key).map(([id]) => id);
}

function boundedDetail(detail: string): string {
  const bytes = Buffer.from(detail);
  if (bytes.length <= RECORD_DETAIL_BYTES) return detail;
  const kept = bytes.subarray(0, RECORD_DETAIL_BYTES - Buffer.byteLength(RECORD_DETAIL_CUT));
  return kept.toString().replace(/\uFFFD+$/, '') + RECORD_DETAIL_CUT; // the cut may have split a character
}

function withoutFragment(url: string): string {
  return url.replace(/#.*/s, '');
}

/** Also for a title, which is the address where the page has none. */
function shown(text: string): string {
  return shownAddress(text).slice(0, SHOWN_LENGTH);
}

import { createLogger } from '../../../platform/logging/index.ts';
import { endsWithin } from '../../../shared/ends-within.ts';
import { errorMessage } from '../../../shared/error-message.ts';
import { SCROLLBAR_CSS } from '../../../shared/interface/scrollbar-style.ts';
import { LEAVE_QUESTION } from '../../../shared/leave-question.ts';
import { Listeners } from '../../../shared/listeners.ts';
import { shownAddress } from '../../../shared/web/parse-url.ts';
import { isHttpUrl, isMadeBySite } from '../../../shared/web/web-url.ts';
import type {
  AppWindow,
  Download,
  Page,
  Rectangle,
  Shell,
  Undo,
  View,
  ViewOptions,
  WindowRequest,
} from '../../../shell/types.ts';
import { firstLoad, loadPage } from './load-page.ts';
import { LocalGuard } from './local-guard.ts';
import { loggedHost } from './logged-host.ts';
import { tabMenu } from './tab-menu.ts';

const log = createLogger('shell');

/** Sites have a storage of their own, and no way to the program: there is no bridge script. */
export const TAB_WEB_PREFERENCES = { partition: 'persist:browse' } satisfies ViewOptions;
/** Just under that of the card around the page, so that the page follows it. */
const PANE_PAGE_RADIUS = 11;
/** For a tab that is read, used or pictured before any pane has shown one. */
const CAPTURE_BOUNDS: Rectangle = { x: 0, y: 0, width: 1280, height: 900 };
/** A page that loads longer than this counts as open. */
const FIRST_LOAD_LIMIT_MS = 30_000;

/** As much of a title as tells one tab from another. */
const ASKED_TITLE_LENGTH = 200;

/** One tab. The manager keeps it up to date; everyone else only reads it. */
export interface TabInfo {
  readonly id: string;
  readonly view: View;
  readonly url: string;
  /** Where it was when it had first loaded: sites lead on from the address that was asked for, or write it anew. */
  readonly firstUrl: string | null;
  readonly title: string;
  /** A workspace key, or what else the tab was opened for. */
  readonly owner: string;
  /** The workspace resource that the tab shows. */
  readonly resourceId: string | null;
}

export interface TabOptions {
  owner?: string;
  resourceId?: string | null;
  visible?: boolean;
  /** Whether the pages that it wants to open in new windows are opened. */
  opensPages?: boolean;
  /** That a site has opened, and whose page the tab holds. */
  window?: WindowRequest;
}

export interface OpenedTab {
  tabId: string;
  /** Settles when the first load has ended, well or not, with the tab, or after 30 seconds. */
  loaded: Promise<void>;
}

export interface TabManagerOptions {
  /** Its fixture pages are files, or come from this computer. */
  isTestMode?: boolean;
  /** Offers developers the inspector. */
  isDev?: boolean;
  /** Takes a window that a page opens into a tab. False when it does not know the tab of that page. */
  openWorkspacePage?: (sourceTabId: string, window: WindowRequest) => boolean;
  /** Brings the page of a tab to the front of its workspace. False when it does not know the tab. */
  selectWorkspacePage?: (tabId: string) => boolean;
  openExternal(url: string): void;
}

type TabShell = Pick<Shell, 'boxes' | 'createView' | 'popupMenu' | 'clipboard'>;

type Tab = { -readonly [Field in keyof TabInfo]: TabInfo[Field] };

export function isBrowsableUrl(url: string, allowFileUrls = false): boolean {
  return isHttpUrl(url) || url === 'about:blank' || (allowFileUrls && /^file:\/\//i.test(url));
}

/** Owns every tab, and alone decides which one is seen. */
export class TabManager {
  readonly created = new Listeners<string>();
  readonly closed = new Listeners<string>();
  readonly resized = new Listeners<string>();
  /** A tab now lies above all other views. */
  readonly restacked = new Listeners();
  /** Files that the page of a tab saves. */
  readonly downloads = new Listeners<{ owner: string; download: Download }>();
  readonly #shell: TabShell;
  readonly #window: AppWindow;
  readonly #options: TabManagerOptions;
  /** In the order of their creation. */
  readonly #tabs = new Map<string, Tab>();
  #nextId = 1;
  #activeTabId: string | null = null;
  #contentBounds: Rectangle = { x: 0, y: 0, width: 0, height: 0 };
  /** Tabs that are visible only below all other views. */
  readonly #surfaced = new Set<string>();
  /** Whether the user lets a tab go, by its id, while it is found out. */
  readonly #asked = new Map<string, Promise<boolean>>();
  /** Tabs whose page has lost its process and is not loaded again yet. */
  readonly #crashed = new Set<string>();
  readonly #localGuard = new LocalGuard();
  /** Set by `hideAllViews` until somebody asks to see a tab again. */
  #viewsHidden = false;

  constructor(shell: TabShell, window: AppWindow, options: TabManagerOptions) {
    this.#shell = shell;
    this.#window = window;
    this.#options = options;
  }

  /** Settles once the page has loaded, well or not, or after 30 seconds. */
  async createTab(url = '', options: TabOptions = {}): Promise<string> {
    const { tabId, loaded } = this.openTab(url, options);
    await loaded;
    return tabId;
  }

  /** For a caller that needs the tab before its page has loaded. */
  openTab(url = '', options: TabOptions = {}): OpenedTab {
    const { owner = 'browse', resourceId = null, visible = true, opensPages = true, window } = options;
    const id = `tab_${this.#nextId++}`;
    // A window is prepared when it makes its first request, and for such a document there is none.
    const taken = window && !isMadeBySite(url) ? window.take() : null;
    const view = taken ?? this.#shell.createView(TAB_WEB_PREFERENCES);
    const tab: Tab = { id, view, url: url || 'about:blank', firstUrl: null, title: 'New Tab', owner, resourceId };
    this.#tabs.set(id, tab);
    view.setVisible(false);
    view.setCornerRadius(PANE_PAGE_RADIUS);
    view.setBounds(this.#tabBounds);
    this.#window.addView(view);
    this.#follow(tab);
    if (opensPages) view.page.on('windowRequested', (request) => this.#openFrom(tab, request));
    log.info(`tab created (${id}, host=${loggedHost(tab.url)})`);
    this.created.emit(id);

    const loaded = this.#loadFirst(tab, taken !== null).then(() => {
      if (!this.#tabs.has(id)) return;
      const isBehind = window?.disposition === 'background';
      if (!isBehind && (owner === 'browse' || visible)) this.showTab(id, { visible: visible && !this.#viewsHidden });
    });
    return { tabId: id, loaded };
  }

  showTab(tabId: string, { visible = true }: { visible?: boolean } = {}): void {
    const tab = this.#tabs.get(tabId);
    if (!tab) return; // before anything is hidden
    if (visible) this.#viewsHidden = false;
    const isShown = this.#activeTabId === tabId && tab.view.isVisible && !this.#surfaced.has(tabId);
    tab.view.setBounds(this.#tabBounds);
    if (isShown && visible) return; // the pane reports all the time while it is dragged
    const former = this.#activeTabId === tabId ? undefined : this.#active();
    if (former) tab.view.page.succeed(former.view.page);
    const hasPane = hasArea(this.#contentBounds);
    if (hasPane) this.#surfaced.delete(tabId);
    else this.#surfaced.add(tabId); // or it would lie over the user interface
    tab.view.setVisible(visible);
    this.#window.addView(tab.view, hasPane ? undefined : 0);
    former?.view.setVisible(false); // only now, or the keyboard would be elsewhere for a moment
    this.#activeTabId = tabId;
    this.restacked.emit();
  }

  /** Until it is loaded again. */
  isCrashed(tabId: string): boolean {
    return this.#crashed.has(tabId);
  }

  /** Loads a page again that has crashed. Settles as `createTab` does. */
  async reviveTab(tabId: string): Promise<void> {
    const tab = this.#tabs.get(tabId);
    if (tab && this.#crashed.has(tabId)) await this.#loadFirst(tab);
  }

  /**
   * Before the user's own closing: a page that would lose something is closed only if he says so. False too if somebody
   * else closes it meanwhile.
   */
  mayClose(tabId: string): Promise<boolean> {
    const asked = this.#asked.get(tabId) ?? this.#askToClose(tabId).finally(() => this.#asked.delete(tabId));
    this.#asked.set(tabId, asked);
    return asked;
  }

  /** False for a tab that is closed already. */
  closeTab(tabId: string): boolean {
    const tab = this.#tabs.get(tabId);
    if (!tab) {
      log.debug(`no tab ${tabId} to close`);
      return false;
    }
    this.#tabs.delete(tabId); // first, as the end of its page closes the tab too
    this.#surfaced.delete(tabId);
    this.#crashed.delete(tabId);
    this.#window.removeView(tab.view);
    tab.view.page.close();
    log.info(`tab closed (${tabId}, ${this.#tabs.size} left)`);
    this.closed.emit(tabId);
    if (this.#activeTabId === tabId) {
      this.#activeTabId = null;
      const next = this.getAllTabs().findLast(({ owner }) => owner === tab.owner);
      if (next) this.showTab(next.id, { visible: !this.#viewsHidden });
    }
    return true;
  }

  closeAllTabs(): void {
    for (const { id } of this.getAllTabs()) this.closeTab(id);
  }

  /** Settles when the load ends; rejects when it fails. */
  async navigateTab(tabId: string, url: string): Promise<void> {
    const { page } = this.#expectTab(tabId).view;
    if (!this.#isBrowsable(url)) {
      log.warn(`refusing tab navigation to non-web scheme (host=${loggedHost(url)})`);
      throw new Error('Only http(s) URLs can be opened in a browse tab');
    }
    await page.load(url);
  }

  goBack(tabId: string): void {
    this.getTabPage(tabId)?.goBack();
  }
  goForward(tabId: string): void {
    this.getTabPage(tabId)?.goForward();
  }
  reload(tabId: string): void {
    this.getTabPage(tabId)?.reload();
  }

  /** While an agent works in the tabs of the owner, until undone: no site leads it to a local address. */
  keepFromLocal(owner: string, onRefused: () => void): Undo {
    if (this.#options.isTestMode) return () => {};
    return this.#localGuard.keepFromLocal(owner, onRefused);
  }

  /** Where the pane lies in the window. */
  setContentBounds(bounds: Rectangle): void {
    this.#contentBounds = { ...bounds };
    this.#active()?.view.setBounds(bounds);
  }

  hideAllViews(): void {
    this.#viewsHidden = true;
    for (const { view } of this.#tabs.values()) view.setVisible(false);
  }

  /**
   * Runs what can only begin on a view that is shown, such as the capture of its picture. A hidden tab is shown for
   * that time below all other views, where nobody sees it.
   */
  async withSurface<Result>(tabId: string, run: (page: Page) => Promise<Result>): Promise<Result> {
    const { view } = this.#expectTab(tabId);
    if (view.isVisible) return run(view.page);
    if (!hasArea(view.bounds)) view.setBounds(CAPTURE_BOUNDS);
    this.#surfaced.add(tabId);
    this.#window.addView(view, 0);
    view.setVisible(true);
    try {
      return await run(view.page);
    } finally {
      if (this.#surfaced.delete(tabId)) view.setVisible(false); // otherwise somebody wants to see it by now
    }
  }

  /** How large the page believes to be, or null while it has no size. */
  cssSize(tabId: string): { width: number; height: number } | null {
    const view = this.#tabs.get(tabId)?.view;
    if (!view || !hasArea(view.bounds)) return null;
    const { bounds, page } = view;
    return { width: Math.round(bounds.width / page.zoom), height: Math.round(bounds.height / page.zoom) };
  }

  getTab(tabId: string): TabInfo | undefined {
    return this.#tabs.get(tabId);
  }
  getAllTabs(): TabInfo[] {
    return [...this.#tabs.values()];
  }
  getActiveTabId(): string | null {
    return this.#activeTabId;
  }
  getTabPage(tabId: string): Page | null {
    return this.#tabs.get(tabId)?.view.page ?? null;
  }
  getBounds(tabId: string): Rectangle | null {
    return this.#tabs.get(tabId)?.view.bounds ?? null;
  }
  isVisible(tabId: string): boolean {
    return this.#tabs.get(tabId)?.view.isVisible ?? false;
  }

  /** Whether the page of any tab does. */
  async holdsUnsaved(): Promise<boolean> {
    const answers = await Promise.all(Array.from(this.#tabs.values(), ({ view }) => view.page.holdsUnsaved()));
    return answers.includes(true);
  }

  async #askToClose(tabId: string): Promise<boolean> {
    const tab = this.#tabs.get(tabId);
    if (!tab) return true;
    const { page } = tab.view;
    const closed = new AbortController();
    using undo = new DisposableStack();
    undo.defer(page.on('destroyed', () => closed.abort()));
    if (!(await page.holdsUnsaved())) return !page.isDestroyed;
    const answer = await this.#shell.boxes.ask(this.#window, {
      kind: 'warning',
      ...LEAVE_QUESTION,
      detail: shownAddress(tab.title || tab.url).slice(0, ASKED_TITLE_LENGTH), // it may be another than the one that is shown
      defaultId: 1,
      cancelId: 0,
      signal: closed.signal,
    });
    if (answer === 1) return true;
    if (this.isVisible(tabId)) page.focus(); // to go on with what he has not saved
    return false;
  }

  /** Keeps the record as the page is, and answers what the page asks of its browser. */
  #follow(tab: Tab): void {
    const { id, view } = tab;
    const { page } = view;
    view.on('boundsChanged', () => this.resized.emit(id));
    const moveTo = ({ url, isMainFrame }: { url: string; isMainFrame: boolean }) => {
      if (!isMainFrame) return;
      tab.url = url;
      log.debug(`tab navigated (${id}, host=${loggedHost(url)})`);
    };
    page.on('rendererGone', () => this.#crashed.add(id));
    this.#localGuard.follow(tab);
    page.on('sentOn', () => void this.#followLink(tab).catch(() => {})); // the page that the user sees is gone
    page.on('navigationStarted', ({ isMainFrame }) => isMainFrame && this.#crashed.delete(id));
    page.on('navigationCommitted', moveTo);
    page.on('navigatedWithinDocument', moveTo);
    page.on('download', (download) => this.downloads.emit({ owner: tab.owner, download }));
    page.on('loadFailed', moveTo); // the page now tells what went wrong there
    page.on('titleChanged', (title) => {
      tab.title = title;
    });
    page.on('loadingStopped', () => {
      tab.firstUrl ??= tab.url;
      tab.title = page.title || tab.url;
    });
    page.on('documentReady', () => {
      page.insertCss(SCROLLBAR_CSS).catch(() => {}); // not worth a page
    });
    page.on('contextMenu', (request) => {
      if (!view.isVisible) return; // a program has clicked there
      const menu = tabMenu(page, request, { ...this.#options, clipboard: this.#shell.clipboard });
      void this.#shell.popupMenu(this.#window, menu);
    });
    page.on('destroyed', () => {
      if (this.#tabs.has(id)) this.closeTab(id); // the page has closed itself
    });
  }

  /** Never as a window: the workspace of the tab takes the page, or a tab of the same owner. */
  #openFrom(tab: Tab, window: WindowRequest): void {
    const { id, owner } = tab;
    const { url } = window;
    if (url === '' || url === 'about:blank') return;
    if (!this.#mayOpen(url)) {
      log.warn(`blocked window.open to non-web scheme (host=${loggedHost(url)})`);
      return;
    }
    if (this.#localGuard.refuses(tab, window)) return;
    if (this.#options.openWorkspacePage?.(id, window)) return;
    this.openTab(url, { owner, visible: owner === 'browse', window });
  }

  /** A link with a named target leads to the tab that it has opened before, which the user then wants to see. */
  async #followLink({ id, owner, firstUrl }: Tab): Promise<void> {
    if (firstUrl === null) return; // it opens, maybe behind the page
    const seen = this.#active();
    if (!seen?.view.isVisible || seen.id === id || seen.owner !== owner) return;
    // Otherwise the hidden page goes on by itself, after a touch of its own.
    if (!(await seen.view.page.runScript('navigator.userActivation.isActive', { isOnlyLook: true }))) return;
    if (!this.#options.selectWorkspacePage?.(id)) this.showTab(id);
  }

  async #loadFirst({ id, url, view: { page } }: Tab, loadsItself = false): Promise<void> {
    if (url === 'about:blank') return;
    if (!this.#mayOpen(url)) {
      log.warn(`refusing to open tab on non-web scheme (host=${loggedHost(url)})`);
      return;
    }
    const load = (loadsItself ? firstLoad(page) : loadPage(page, url)).catch((error) => {
      if (!this.#tabs.has(id)) return; // closed while it loaded
      log.warn(`tab initial load failed (${id}, host=${loggedHost(url)}):`, errorMessage(error));
    });
    const closed = new Promise<void>((resolve) => page.on('destroyed', resolve));
    await endsWithin(FIRST_LOAD_LIMIT_MS, Promise.race([load, closed]));
  }

  get #tabBounds(): Rectangle {
    return hasArea(this.#contentBounds) ? this.#contentBounds : CAPTURE_BOUNDS;
  }

  #active(): Tab | undefined {
    return this.#activeTabId === null ? undefined : this.#tabs.get(this.#activeTabId);
  }

  #expectTab(tabId: string): Tab {
    const tab = this.#tabs.get(tabId);
    if (!tab) throw new Error(`Tab ${tabId} not found`);
    return tab;
  }

  #isBrowsable(url: string): boolean {
    return isBrowsableUrl(url, this.#options.isTestMode);
  }

  /** In a new tab, which may also show what a site has made. */
  #mayOpen(url: string): boolean {
    return this.#isBrowsable(url) || isMadeBySite(url);
  }
}

function hasArea({ width, height }: Rectangle): boolean {
  return width > 0 && height > 0;
}

import { createLogger } from '../../../platform/logging/index.ts';
import { parseUrl } from '../../../shared/web/parse-url.ts';
import { isLocalUrl } from '../../../shared/web/web-url.ts';
import type { Navigation, Undo } from '../../../shell/types.ts';
import type { TabInfo } from './tab-manager.ts';

const log = createLogger('shell');

/**
 * Lets no site lead an agent to the user's router or to a service on this computer. Local hosts at which the tabs of the
 * agent have been stay open, as a sign-in returns there.
 */
export class LocalGuard {
  /** By the owner of the tabs in which an agent works: tells it that a site was kept from a local address. */
  readonly #agents = new Map<string, () => void>();
  /** Where the pages of each open tab were. */
  readonly #hosts = new Map<TabInfo, Set<string | undefined>>();

  /** Until undone, for all tabs of the owner. */
  keepFromLocal(owner: string, onRefused: () => void): Undo {
    this.#agents.set(owner, onRefused);
    return () => {
      if (this.#agents.get(owner) === onRefused) this.#agents.delete(owner);
    };
  }

  follow(tab: TabInfo): void {
    const { page } = tab.view;
    const hosts = new Set<string | undefined>();
    this.#hosts.set(tab, hosts);
    page.on('destroyed', () => this.#hosts.delete(tab));
    page.on('navigationRequested', (request) => {
      if (request.isMainFrame && this.refuses(tab, request)) request.refuse();
    });
    const addHost = ({ url, isMainFrame }: Navigation) => isMainFrame && hosts.add(hostOf(url));
    page.on('navigationStarted', addHost); // it may be sent on before it arrives
    page.on('navigationCommitted', addHost);
  }

  /** Whether the page of the tab may not lead there. The agent is told. */
  refuses({ url: from, owner }: TabInfo, { url, isRedirect = false }: { url: string; isRedirect?: boolean }): boolean {
    const tellAgent = this.#agents.get(owner);
    if (!tellAgent || !isLocalUrl(url) || (isLocalUrl(from) && !isRedirect)) return false;
    const isKnown = [...this.#hosts].some(([tab, hosts]) => tab.owner === owner && hosts.has(hostOf(url)));
    if (isKnown) return false;
    log.warn('kept a site from leading an agent to a local address');
    tellAgent();
    return true;
  }
}

function hostOf(url: string): string | undefined {
  return parseUrl(url)?.hostname;
}

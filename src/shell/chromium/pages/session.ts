import { setTimeout as sleep } from 'node:timers/promises';
import type { Protocol as Devtools } from 'devtools-protocol';
import type {
  Page,
  PasskeyRequest,
  PermissionRequest,
  SchemeRequest,
  SchemeResponse,
  Session,
  Undo,
} from '../../types.ts';
import type { PagePlace, Protocol, Target } from '../contract.ts';
import { fromEngine, PRIVATE_PATTERNS, privateOrigin, privateScheme, toEngine } from './schemes.ts';

type SchemeHandler = (request: SchemeRequest) => SchemeResponse | Promise<SchemeResponse>;
type Filter = (request: { url: string; resourceType: string }) => boolean;

/** A body goes to the engine in one message, and it takes none of more than 100 MB. */
const BODY_LIMIT_BYTES = 64 * 1024 * 1024;
/** How often it is looked whether the process of a closed page still runs. */
const LOOK_MS = 10;

/**
 * What a page that is cut off may do at most, whatever its own policy says. The first header also stops name look-ups,
 * peer connections and connections opened ahead of a request, which never pass the layer.
 */
const CUT_OFF_HEADERS = {
  'Connection-Allowlist': '(response-origin)',
  'Content-Security-Policy': [
    "connect-src 'self' data: blob:",
    "child-src 'none'", // no frames and no workers: not all of their requests pass the layer
    "webrtc 'block'",
    'sandbox allow-scripts allow-same-origin allow-forms allow-modals', // no new window, no other program
  ].join('; '),
  'Permissions-Policy': 'fullscreen=()', // the others are refused before anything is seen of them
  'X-DNS-Prefetch-Control': 'off',
};

/** The share of a page in its session. */
export interface SessionPage {
  readonly page: Page;
  /** The session asks to see other requests than before, or cuts the page off. */
  applyRules(): void;
  /** The engine is gone. */
  end(): void;
}

export interface HeldRequest {
  url: string;
  method: string;
  headers: Record<string, string>;
  resourceType: string;
  /** Of the page's main document, where it is a private one. */
  pageOrigin: string;
}

export interface SessionOptions {
  partition: string;
  protocol: Protocol;
  /** A place for a page of this partition, for work that needs one while the program has none open. */
  openPlace: () => PagePlace;
}

export class ChromiumSession implements Session {
  readonly partition: string;
  readonly #protocol: Protocol;
  readonly #openPlace: () => PagePlace;
  readonly #pages = new Map<SessionPage, Target>();
  /** Of closed pages. Each settles once no script of its page can run any more, which is later than it is closed. */
  readonly #endings = new Set<Promise<void>>();
  readonly #handlers = new Map<string, SchemeHandler>();
  #filter: Filter | null = null;
  #isCutOff = false;
  #grantRequest: (request: PermissionRequest) => boolean = () => false;
  #hasPasskeys = false;

  constructor({ partition, protocol, openPlace }: SessionOptions) {
    this.partition = partition;
    this.#protocol = protocol;
    this.#openPlace = openPlace;
    protocol.onClose(() => {
      for (const page of [...this.#pages.keys()]) page.end();
    });
  }

  handleScheme(scheme: string, handler: SchemeHandler): Undo {
    if (this.#handlers.has(scheme)) throw new Error(`scheme ${scheme} already has a handler`);
    this.#handlers.set(scheme, handler);
    return () => {
      if (this.#handlers.get(scheme) === handler) this.#handlers.delete(scheme);
    };
  }

  onPermissionRequest(handler: (request: PermissionRequest) => boolean): void {
    this.#grantRequest = handler;
  }

  /** The engine answers a check itself, and its answer to a page is never yes. */
  onPermissionCheck(_handler: (request: PermissionRequest) => boolean): void {}

  /**
   * The engine talks to the security key itself and lets the user choose among several accounts in a dialog of its own,
   * so the handler is never called. Without one, requests of sites are refused.
   */
  onPasskeyRequest(_handler: (request: PasskeyRequest) => Promise<string | null>): void {
    this.#hasPasskeys = true;
    this.#applyRules();
  }

  filterRequests(filter: Filter | null): void {
    this.#filter = filter;
    this.#applyRules();
  }

  cutOff(): void {
    this.#isCutOff = true;
    this.#applyRules();
  }

  async clearStorage(): Promise<void> {
    const open = this.#pages.values().next().value;
    if (open) await this.#clearThrough(open);
    else await this.#withPlace((_place, target) => this.#clearThrough(target));
  }

  async renew(): Promise<void> {
    for (const { page } of [...this.#pages.keys()]) page.close();
    await Promise.all(this.#endings); // until then, they could store something
    await this.#withPlace(async (place, target) => {
      await this.#endWorkers(target);
      // Cookies of their last moment may still be on their way, and other origins could read them.
      do await this.#clearThrough(target);
      while (await this.#hasCookies(target));
      await place.clearCache();
    });
  }

  // ---- For the pages of the session

  get isCutOff(): boolean {
    return this.#isCutOff;
  }

  get hasPasskeys(): boolean {
    return this.#hasPasskeys;
  }

  /** Which requests the engine holds until main has decided. Ordinary pages load everything but documents freely. */
  get patterns(): Devtools.Fetch.RequestPattern[] {
    if (this.#filter || this.#isCutOff) return [{ urlPattern: '*' }];
    return [{ urlPattern: '*', resourceType: 'Document' }, ...PRIVATE_PATTERNS];
  }

  /** With any protocol session of the page. */
  add(page: SessionPage, target: Target): Undo {
    this.#pages.set(page, target);
    const dropped = this.#dropped(target);
    return () => {
      this.#pages.delete(page);
      const ending = this.#ending(dropped);
      this.#endings.add(ending);
      void ending.then(() => this.#endings.delete(ending));
    };
  }

  allows({ url, resourceType, pageOrigin }: HeldRequest): boolean {
    if (this.#isCutOff && (!privateScheme(url) || privateOrigin(url) !== pageOrigin)) return false;
    return this.#filter?.({ url, resourceType }) ?? true;
  }

  grants(request: PermissionRequest): boolean {
    return this.#grantRequest(request);
  }

  /** What the program answers under a private scheme, ready for the engine; null when it has nothing there. */
  async serve({
    url,
    method,
    headers,
  }: HeldRequest): Promise<Omit<Devtools.Fetch.FulfillRequestRequest, 'requestId'> | null> {
    const handler = this.#handlers.get(privateScheme(url) ?? '');
    if (!handler) return null;
    const answer = await handler({ url, method, headers: mapValues(headers, fromEngine) });
    const body = await collect(answer.body ?? '');
    const own = mapValues(answer.headers ?? {}, toEngine);
    return {
      responseCode: answer.status,
      responseHeaders: [...Object.entries(own), ...(this.#isCutOff ? Object.entries(CUT_OFF_HEADERS) : [])]
        .filter(([name], index, all) => !isSecondAllowlist(name, all.slice(0, index)))
        .map(([name, value]) => ({ name, value })),
      body: body.toString('base64'),
    };
  }

  #applyRules(): void {
    for (const page of this.#pages.keys()) page.applyRules();
  }

  /**
   * The engine drops a page before the page's process has ended, and a script that is busy goes on until then. It does not
   * say which process that is, but lists it no longer.
   */
  async #ending(dropped: Promise<unknown>): Promise<void> {
    const before = this.#renderers(); // the engine hears this before it hears of the close
    await dropped;
    const after = await this.#renderers();
    const ending = (await before).filter((id) => !after.includes(id));
    while (ending.some(isRunning)) await sleep(LOOK_MS);
  }

  /** A service worker may keep the process of a closed page, and with it the page's busy script. */
  async #endWorkers({ sessionId }: Target): Promise<void> {
    await this.#protocol.send('ServiceWorker.enable', undefined, sessionId);
    await this.#ending(this.#protocol.send('ServiceWorker.stopAllWorkers', undefined, sessionId));
  }

  /** Ids of the processes that pages run in. */
  async #renderers(): Promise<number[]> {
    try {
      const { processInfo } = await this.#protocol.send('SystemInfo.getProcessInfo');
      return processInfo.filter(({ type }) => type === 'renderer').map(({ id }) => id);
    } catch {
      return []; // the engine is gone
    }
  }

  #dropped({ targetId }: Target): Promise<void> {
    const { promise, resolve } = Promise.withResolvers<void>();
    const undo = [
      this.#protocol.listen(undefined, ({ method, params }) => {
        if (method === 'Target.targetDestroyed' && params.targetId === targetId) resolve();
      }),
      this.#protocol.onClose(resolve),
    ];
    return promise.then(() => {
      for (const it of undo) it();
    });
  }

  async #withPlace(work: (place: PagePlace, target: Target) => Promise<void>): Promise<void> {
    const place = this.#openPlace();
    try {
      await work(place, await place.open());
    } finally {
      await place.close();
    }
  }

  async #hasCookies({ sessionId }: Target): Promise<boolean> {
    const { cookies } = await this.#protocol.send('Network.getAllCookies', undefined, sessionId);
    return cookies.length > 0;
  }

  async #clearThrough({ sessionId }: Target): Promise<void> {
    // The asterisk means every origin of the page's own partition and of no other.
    await this.#protocol.send('Storage.clearDataForOrigin', { origin: '*', storageTypes: 'all' }, sessionId);
  }
}

function isRunning(processId: number): boolean {
  try {
    return process.kill(processId, 0); // only asks
  } catch {
    return false;
  }
}

/** Policies add up, but of this header the engine takes one. */
function isSecondAllowlist(name: string, before: [string, string][]): boolean {
  return /^connection-allowlist$/i.test(name) && before.some(([earlier]) => /^connection-allowlist$/i.test(earlier));
}

function mapValues(record: Record<string, string>, change: (value: string) => string): Record<string, string> {
  return Object.fromEntries(Object.entries(record).map(([name, value]) => [name, change(value)]));
}

async function collect(body: NonNullable<SchemeResponse['body']>): Promise<Buffer> {
  const parts: Uint8Array[] = [];
  let size = 0;
  for await (const part of typeof body === 'string' || body instanceof Uint8Array ? [Buffer.from(body)] : body) {
    size += part.length;
    if (size > BODY_LIMIT_BYTES) throw new RangeError('the body is too long');
    parts.push(part);
  }
  return Buffer.concat(parts);
}

/*
 * Keeps the handlers that the program sets for a partition and lets a test play the requests that
 * pages would make. `handleScheme`, the `on...` methods and `filterRequests` store a function;
 * `fetch`, `allows` and the permission and passkey methods call it. Before anything is set,
 * permissions are refused and passkey requests cancelled, but requests pass. Being cut off is a
 * flag here, which `MemoryPage.navigate` reads.
 */
import type {
  Page,
  PasskeyRequest,
  PermissionRequest,
  SchemeRequest,
  SchemeResponse,
  Session,
  Undo,
} from '../types.ts';

export class MemorySession implements Session {
  readonly partition: string;
  isCutOff = false;
  /** How often the storage was cleared. */
  clearings = 0;
  /** How often it was made as new. */
  renewals = 0;
  /** What making it as new waits for. Assign what a test needs. */
  renewing: () => Promise<void> = async () => {};
  readonly pages: Page[] = [];
  readonly #schemes = new Map<string, (request: SchemeRequest) => SchemeResponse | Promise<SchemeResponse>>();
  #filter: ((request: { url: string; resourceType: string }) => boolean) | null = null;
  #grantRequest: (request: PermissionRequest) => boolean = () => false;
  #grantCheck: (request: PermissionRequest) => boolean = () => false;
  #choosePasskey: (request: PasskeyRequest) => Promise<string | null> = async () => null;

  constructor(partition: string) {
    this.partition = partition;
  }

  handleScheme(scheme: string, handler: (request: SchemeRequest) => SchemeResponse | Promise<SchemeResponse>): Undo {
    // Unlike the other handlers, which a later call replaces, a scheme must be undone before it
    // can be given away again.
    if (this.#schemes.has(scheme)) throw new Error(`scheme ${scheme} already has a handler`);
    this.#schemes.set(scheme, handler);
    return () => {
      // An undo called a second time must not remove a different handler that has been set for the
      // scheme since.
      if (this.#schemes.get(scheme) === handler) this.#schemes.delete(scheme);
    };
  }
  onPermissionRequest(handler: (request: PermissionRequest) => boolean): void {
    this.#grantRequest = handler;
  }
  onPermissionCheck(handler: (request: PermissionRequest) => boolean): void {
    this.#grantCheck = handler;
  }
  onPasskeyRequest(handler: (request: PasskeyRequest) => Promise<string | null>): void {
    this.#choosePasskey = handler;
  }
  filterRequests(filter: ((request: { url: string; resourceType: string }) => boolean) | null): void {
    this.#filter = filter;
  }
  cutOff(): void {
    this.isCutOff = true;
  }
  async clearStorage(): Promise<void> {
    this.clearings++;
  }
  async renew(): Promise<void> {
    // `splice(0)` empties the list first and the loop runs over what was taken out, so listeners
    // that change `pages` during a `close` don't disturb it.
    for (const page of this.pages.splice(0)) page.close();
    await this.renewing();
    // Counted only when `renewing` has resolved. If it rejects, so does `renew`, with the pages
    // already closed.
    this.renewals++;
  }

  // ---- What a page of the session can try

  /** Asks the handler of a private scheme, the body collected. */
  async fetch(url: string, { method = 'GET', headers = {} }: Partial<SchemeRequest> = {}) {
    // `protocol` ends with a colon, the registered names don't: `app:` is looked up as `app`. A
    // text that is no address throws here.
    const handler = this.#schemes.get(new URL(url).protocol.slice(0, -1));
    if (!handler) throw new Error('no handler for this scheme');
    const { status, headers: answered = {}, body = '' } = await handler({ url, method, headers });
    const parts: Uint8Array[] = [];
    // Text and bytes become one part, a stream is read to its end, and an absent body gives an
    // empty buffer.
    if (typeof body === 'string' || body instanceof Uint8Array) parts.push(Buffer.from(body));
    else for await (const part of body) parts.push(part);
    return { status, headers: answered, body: Buffer.concat(parts) };
  }
  allows(url: string, resourceType = 'Document'): boolean {
    // The default applies only without a filter: a filter's false isn't null or undefined, so `??`
    // keeps it.
    return this.#filter?.({ url, resourceType }) ?? true;
  }
  requestPermission(request: PermissionRequest): boolean {
    return this.#grantRequest(request);
  }
  checkPermission(request: PermissionRequest): boolean {
    return this.#grantCheck(request);
  }
  requestPasskey(request: PasskeyRequest): Promise<string | null> {
    return this.#choosePasskey(request);
  }
}

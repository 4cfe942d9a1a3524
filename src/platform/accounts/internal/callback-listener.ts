import { timingSafeEqual } from 'node:crypto';
import { once } from 'node:events';
import { createServer, type IncomingMessage, type ServerResponse } from 'node:http';
import type { AddressInfo } from 'node:net';
import { EntryError } from '../../registry/index.ts';
import { MAX_URL_LENGTH } from './authorization-url.ts';

const PATH = '/oauth/callback';
export const LONGEST_REDIRECT_URI = `http://127.0.0.1:65535${PATH}`;
const MAX_PARAMETERS = 20;
const MAX_CODE_LENGTH = 4096;
/** For the browser to receive the answer. */
const LINGER_MS = 100;

/**
 * Waits on this computer for the browser to come back from a provider. Whatever else arrives is turned away and
 * changes nothing, so that no other page or program can end a sign-in.
 */
export class CallbackListener {
  readonly #state: Buffer;
  readonly #code = Promise.withResolvers<string>();
  readonly #server = createServer(
    {
      maxHeaderSize: MAX_URL_LENGTH, // bounds the request's target as well
      headersTimeout: 5_000,
      requestTimeout: 5_000,
      connectionsCheckingInterval: 1_000, // both limits are only looked at this often
      keepAliveTimeout: 1_000,
    },
    (request, response) => reply(response, this.#receive(request)),
  );

  constructor(state: string) {
    this.#state = Buffer.from(state);
    this.#code.promise.catch(() => {}); // it can fail before anyone waits for it
    this.#server.maxConnections = 4;
    this.#server.on('clientError', (_error, socket) => socket.destroy());
  }

  get code(): Promise<string> {
    return this.#code.promise;
  }

  /** Gives the URI to which the provider has to send the browser. */
  async open(): Promise<string> {
    try {
      await this.#listen('127.0.0.1');
    } catch (error) {
      const { code } = error as NodeJS.ErrnoException;
      if (code !== 'EAFNOSUPPORT' && code !== 'EADDRNOTAVAIL') throw error;
      await this.#listen('::1'); // a computer without IPv4
    }
    this.#server.on('error', this.#code.reject);
    return `http://${this.#host()}${PATH}`;
  }

  fail(error: Error): void {
    this.#code.reject(error);
  }

  [Symbol.dispose](): void {
    this.#server.close();
    setTimeout(() => this.#server.closeAllConnections(), LINGER_MS).unref();
  }

  async #listen(host: string): Promise<void> {
    this.#server.listen(0, host);
    await once(this.#server, 'listening');
  }

  #host(): string {
    const { address, family, port } = this.#server.address() as AddressInfo;
    return `${family === 'IPv6' ? `[${address}]` : address}:${port}`;
  }

  /** Gives what the browser shows. */
  #receive(request: IncomingMessage): { status: number; text: string } {
    if (!this.#isCallback(request)) return { status: 400, text: 'This request is not a Zivra sign-in response.' };
    const query = new URLSearchParams(request.url!.slice(PATH.length));
    if (!this.#isValid(query)) return { status: 400, text: 'Invalid sign-in response.' };
    this.#server.close(); // what still comes over an open connection is too late
    const code = query.get('code');
    if (code === null) this.fail(new EntryError('denied', 'Sign-in was refused'));
    else this.#code.resolve(code);
    return { status: 200, text: 'Zivra received the sign-in response. Return to Zivra.' };
  }

  /** The host is compared too: a page could lead a name of its own to this address. */
  #isCallback({ method, url, headers, socket }: IncomingMessage): boolean {
    return (
      this.#server.listening &&
      socket.remoteAddress === (this.#server.address() as AddressInfo).address &&
      method === 'GET' &&
      url?.split('?', 1)[0] === PATH &&
      headers.host === this.#host()
    );
  }

  #isValid(query: URLSearchParams): boolean {
    if (query.size > MAX_PARAMETERS || new Set(query.keys()).size < query.size) return false;
    const state = Buffer.from(query.get('state') ?? '');
    if (state.length !== this.#state.length || !timingSafeEqual(state, this.#state)) return false;
    const code = query.get('code');
    const error = query.get('error');
    return code === null ? Boolean(error) : error === null && isCode(code);
  }
}

function isCode(text: string): boolean {
  return text.length >= 1 && text.length <= MAX_CODE_LENGTH && !/[\0\r\n]/.test(text);
}

function reply(response: ServerResponse, { status, text }: { status: number; text: string }): void {
  response
    .writeHead(status, {
      'Content-Type': 'text/plain; charset=utf-8',
      'Cache-Control': 'no-store',
      'Referrer-Policy': 'no-referrer',
      'Content-Security-Policy': "default-src 'none'; frame-ancestors 'none'",
      'X-Content-Type-Options': 'nosniff',
      Connection: 'close',
    })
    .end(text);
}

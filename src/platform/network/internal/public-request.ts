import type { LookupAddress } from 'node:dns';
import { lookup } from 'node:dns/promises';
import type { ClientRequest, IncomingMessage, OutgoingHttpHeaders } from 'node:http';
import { Agent, type RequestOptions, request } from 'node:https';
import { isPublicAddress } from './public-url.ts';

/** The two ways out of this computer, for whoever must lead them elsewhere. */
export interface Internet {
  /** Every address of the name, in the resolver's own order. */
  resolve(host: string): Promise<LookupAddress[]>;
  request(url: URL, options: RequestOptions): ClientRequest;
}

export const internet: Internet = {
  resolve: (host) => lookup(host, { all: true, order: 'verbatim' }),
  request,
};

export interface PublicRequest {
  method?: string;
  headers: OutgoingHttpHeaders;
  body?: string;
  signal: AbortSignal;
  maxHeaderSize?: number;
}

/** Stands for an address that only the machine's proxy can find. No connection without the proxy can use it. */
const UNKNOWN: LookupAddress = { address: '', family: 0 };

/** The address to connect to. Null when the URL's host has none, or when a single one of its addresses is not public. */
export async function checkedAddress(
  { hostname }: URL,
  { resolve }: Pick<Internet, 'resolve'>,
): Promise<LookupAddress | null> {
  const addresses = await resolve(hostname.replace(/^\[|\]$/g, '')).catch((error) => {
    if (hasProxy()) return null; // company networks often know no names but their own
    throw error;
  });
  if (!addresses) return UNKNOWN;
  return addresses.every(({ address }) => isPublicAddress(address)) ? (addresses[0] ?? null) : null;
}

/**
 * Sends one request over a connection of its own and gives the head of the answer, whatever its status. The connection
 * goes to the address that was checked, since a second lookup could answer otherwise; the certificate must still be
 * that of the URL's host. Only the machine's proxy gets the host's name, and looks it up itself. Abort the signal in the
 * end: that closes the connection of an answer not read to its end.
 */
export function requestFrom(
  { address, family }: LookupAddress,
  url: URL,
  { body, ...options }: PublicRequest,
  { request }: Pick<Internet, 'request'>,
): Promise<IncomingMessage> {
  const { promise, resolve, reject } = Promise.withResolvers<IncomingMessage>();
  request(url, {
    ...options,
    agent: hasProxy() && new Agent({ proxyEnv: process.env }), // asks for no lookup where it uses the proxy
    // Later, as a real lookup: without a way to the address, the socket fails before anyone could hear of it.
    lookup: (_host, { all }, found) =>
      setImmediate(() => (all ? found(null, [{ address, family }]) : found(null, address, family))),
  })
    .on('response', resolve)
    .on('error', reject)
    .on('close', () => reject(new Error('closed without an answer'))) // a switch of protocols ends without an error
    .end(body);
  return promise;
}

/** One that Node can use. It may still be unused for some hosts. */
function hasProxy(): boolean {
  const { https_proxy, HTTPS_PROXY } = process.env;
  return /^https?:$/.test(URL.parse(https_proxy || HTTPS_PROXY || '')?.protocol ?? '');
}

/** What an answer says of its body. */
export function bodyKind({ headers }: IncomingMessage): { mediaType: string; isUtf8: boolean; isCompressed: boolean } {
  const type = headers['content-type'] ?? '';
  const charset = /;\s*charset\s*=\s*["']?([^\s;"']*)/i.exec(type)?.[1];
  return {
    mediaType: type.split(';', 1)[0]!.trim().toLowerCase(),
    isUtf8: charset === undefined || /^(?:utf-?8|us-ascii)$/i.test(charset),
    isCompressed: (headers['content-encoding'] ?? 'identity').toLowerCase() !== 'identity',
  };
}

/** Null as soon as the body proves longer than allowed. */
export async function readBody(response: IncomingMessage, maxBytes: number): Promise<Buffer | null> {
  if (Number(response.headers['content-length']) > maxBytes) return null;
  const body = Buffer.allocUnsafe(maxBytes); // one piece: a body can arrive byte by byte
  let size = 0;
  for await (const piece of response) {
    if (size + piece.length > maxBytes) return null;
    size += piece.copy(body, size);
  }
  return body.subarray(0, size);
}

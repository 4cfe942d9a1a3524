/*
 * Sends the HTTP requests of account providers and returns their answers as text. A scope's port
 * first runs `checked`, which needs no network; `#request` then takes one of the shared slots and
 * joins the abort signals, and `#send` looks up the address, sends and reads. The caller, the
 * scope, the transport and the time limit can each end a request. Network errors and aborts come
 * out as the same general `EntryError`.
 */
import type { OutgoingHttpHeaders } from 'node:http';
import {
  bodyKind,
  checkedAddress,
  type Internet,
  internet,
  publicUrl,
  readBody,
  requestFrom,
  untilAborted,
} from '../../network/index.ts';
import { EntryError } from '../../registry/index.ts';
import type { OriginScope, ProviderRequest, ProviderResponse } from './provider.ts';

const MAX_ORIGINS = 16;
const MAX_ACTIVE = 8;
const TIMEOUT_MS = 15_000;
const MAX_REQUEST_BYTES = 65_536;
const MAX_RESPONSE_BYTES = 1_048_576;
const MAX_HEADER_BYTES = 8192;
const MAX_TOKEN_LENGTH = 16_384;

const METHODS = ['GET', 'POST', 'PUT', 'PATCH', 'DELETE'];
const CONTENT_TYPES = ['application/json', 'application/x-www-form-urlencoded'];
/** URLs end up in the logs of every server on the way. */
const SECRET_PARAMETERS = ['access_token', 'refresh_token', 'client_secret', 'code', 'code_verifier'];

interface CheckedRequest {
  url: URL;
  method: string;
  headers: OutgoingHttpHeaders;
  body: string | undefined;
}

/** Carries the requests of all account providers, each of which reaches only the origins that it declared. */
export class ProviderHttpTransport {
  readonly #internet: Internet;
  readonly #timeoutMs: number;
  readonly #work = new Cancellation();
  /**
   * Counts the requests of all scopes together, so eight slow ones of one provider make the others
   * busy too.
   */
  #active = 0;

  constructor(options: { internet?: Internet; timeoutMs?: number } = {}) {
    this.#internet = options.internet ?? internet;
    this.#timeoutMs = options.timeoutMs ?? TIMEOUT_MS;
  }

  scope(origins: readonly string[]): OriginScope {
    if (this.#work.signal.aborted || origins.length > MAX_ORIGINS) {
      throw new EntryError('invalid_args', 'Invalid provider HTTP origins');
    }
    // `checked` compares `url.origin` with these strings, so an origin in another spelling, such
    // as one with a trailing slash, would never match.
    if (origins.some((origin) => publicUrl(origin).origin !== origin)) {
      throw new EntryError('invalid_args', 'Use exact provider HTTPS origins');
    }
    const allowed = [...origins];
    const work = new Cancellation();
    // `work.signal` is read anew for each request, because `cancel` replaces the controller behind
    // it. The `async` turns what `checked` throws into a rejection.
    return {
      port: { request: async (input, signal) => this.#request(checked(input, allowed), [signal, work.signal]) },
      cancel: () => work.cancel(),
      close: () => work.close(),
    };
  }

  /** Ends the requests under way. */
  cancelRequests(): void {
    this.#work.cancel();
  }

  /** Ends them and refuses every later one. */
  close(): void {
    this.#work.close();
  }

  async #request(request: CheckedRequest, signals: AbortSignal[]): Promise<ProviderResponse> {
    const own = new AbortController();
    const signal = AbortSignal.any([...signals, this.#work.signal, own.signal]);
    if (signal.aborted) throw failed();
    // Nothing is awaited between this check and the increment, so two requests cannot take the
    // same last slot.
    if (this.#active >= MAX_ACTIVE) throw new EntryError('unavailable', 'Provider requests are busy');
    this.#active += 1;
    const timer = setTimeout(() => own.abort(), this.#timeoutMs);
    try {
      // The await matters: without it `finally` would run at once, abort the request and free its
      // slot. `untilAborted` ends the wait even when the lookup does not react to the signal.
      return await untilAborted(signal, () => this.#send(request, signal));
    } catch (error) {
      // After an abort the error may be the caller's own reason for it.
      throw error instanceof EntryError && !signal.aborted ? error : failed();
    } finally {
      clearTimeout(timer);
      own.abort(); // closes the connection of an answer that was not read to its end
      this.#active -= 1;
    }
  }

  async #send({ url, ...request }: CheckedRequest, signal: AbortSignal): Promise<ProviderResponse> {
    const address = await checkedAddress(url, this.#internet);
    // The signal may have aborted during the lookup, and then nothing should be sent any more.
    signal.throwIfAborted();
    if (!address) throw new EntryError('invalid_args', 'Provider DNS must contain only public addresses');
    const options = { ...request, signal, maxHeaderSize: MAX_HEADER_BYTES };
    const response = await requestFrom(address, url, options, this.#internet);
    const { statusCode: status = 502 } = response;
    const { mediaType, isUtf8, isCompressed } = bodyKind(response);
    // A redirect is not followed, since its target has not been through `checked`.
    if ((status >= 300 && status <= 399) || isCompressed) throw failed();
    const isReadable = isUtf8 && /^(?:text\/.*|application\/(?:json|[\w.-]+\+json))$/.test(mediaType);
    // Other types get a limit of 0 bytes, so an empty answer such as a 204 passes while a single
    // byte of an image fails. An empty body is still an object and passes the check below.
    const body = await readBody(response, isReadable ? MAX_RESPONSE_BYTES : 0);
    if (!body) throw failed();
    // `fatal` makes invalid UTF-8 throw instead of yielding replacement characters. The decoder
    // drops a leading byte order mark, which `bytes` still counts.
    const text = new TextDecoder('utf-8', { fatal: true }).decode(body);
    return { status, contentType: mediaType, body: text, bytes: body.length };
  }
}

/** Ends what runs under its signal: `cancel` what runs now, `close` also what comes later. */
class Cancellation {
  #current = new AbortController();
  #isClosed = false;

  get signal(): AbortSignal {
    return this.#current.signal;
  }

  cancel(): void {
    this.#current.abort();
    // A fresh controller lets later requests run. After `close` the aborted one stays, so they
    // fail at the start.
    if (!this.#isClosed) this.#current = new AbortController();
  }

  close(): void {
    // Must come before `cancel`, which would otherwise install a fresh controller.
    this.#isClosed = true;
    this.cancel();
  }
}

function checked(
  { url: address, method = 'GET', body, contentType, bearerToken }: ProviderRequest,
  origins: readonly string[],
): CheckedRequest {
  const url = publicUrl(address);
  const isSecret = (name: string) => SECRET_PARAMETERS.includes(name.toLowerCase());
  // The text is searched for `#` because `url.hash` is empty for a bare one at the end.
  if (address.includes('#') || !origins.includes(url.origin) || [...url.searchParams.keys()].some(isSecret)) {
    throw new EntryError('invalid_args', 'Use a registered provider origin without URL credentials');
  }
  // Body and content type come together or not at all, and GET takes neither. An empty string
  // still counts as a body.
  const isSendable =
    METHODS.includes(method) &&
    (body === undefined ? contentType === undefined : method !== 'GET' && isBody(body, contentType)) &&
    (bearerToken === undefined || isToken(bearerToken));
  if (!isSendable) throw new EntryError('invalid_args', 'Invalid provider request');
  const headers = {
    Accept: 'application/json, text/*;q=0.5',
    'Accept-Encoding': 'identity',
    'User-Agent': 'Zivra-Provider/1',
    ...(bearerToken !== undefined && { Authorization: `Bearer ${bearerToken}` }),
    ...(body !== undefined && { 'Content-Type': contentType, 'Content-Length': Buffer.byteLength(body) }),
  };
  return { url, method, headers, body };
}

function isBody(body: string, contentType: string | undefined): boolean {
  return (
    contentType !== undefined &&
    CONTENT_TYPES.includes(contentType) &&
    !body.includes('\0') &&
    Buffer.byteLength(body) <= MAX_REQUEST_BYTES
  );
}

function isToken(text: string): boolean {
  // The pattern admits no spaces or line breaks, so a token cannot add a header of its own.
  return text.length <= MAX_TOKEN_LENGTH && /^[-A-Za-z0-9._~+/]+=*$/.test(text);
}

function failed(): EntryError {
  return new EntryError('unavailable', 'Provider request failed');
}

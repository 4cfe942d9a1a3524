import { once } from 'node:events';
import { createServer, type IncomingMessage } from 'node:http';
import type { AddressInfo } from 'node:net';
import { type ApiAnswer, createApi, refusal } from './api.ts';
import { openDatabase } from './database.ts';
import type { SignInMail } from './mail.ts';
import { hashOf, isSame } from './secrets.ts';
import { Sessions } from './sessions.ts';
import { SignIns } from './sign-ins.ts';

const MAX_BODY_BYTES = 16 * 1024;
const REQUEST_TIMEOUT_MS = 15_000;

export interface AccountServiceOptions {
  file: string;
  /** Encrypts the file: 64 hex characters. */
  keyHex?: string | null;
  host?: string;
  /** Any free one when absent. */
  port?: number;
  /** What every request must bring in its header `apikey`. */
  publishableKey: string;
  codeMinutes: number;
  /** Settles once the message is on its way. */
  send(mail: SignInMail): unknown;
  /** Hears of faults. No line names a person or holds a secret. */
  log(line: string): void;
}

export interface AccountService {
  port: number;
  close(): void;
}

/** Signs people in by e-mail: a code or a link for tokens. */
export async function startAccountService(options: AccountServiceOptions): Promise<AccountService> {
  using opened = new DisposableStack();
  const database = opened.adopt(openDatabase(options.file, options.keyHex ?? null), (it) => it.close());
  const { codeMinutes, send, log } = options;
  const api = createApi({
    signIns: new SignIns(database, codeMinutes),
    sessions: new Sessions(database),
    codeMinutes,
    send,
  });
  const keyHash = hashOf(options.publishableKey);

  async function answer(request: IncomingMessage): Promise<ApiAnswer> {
    const url = URL.parse(request.url ?? '', 'http://service');
    const operation = request.method === 'POST' && url && api.get(url.pathname);
    if (!operation) return refusal(404, 'not_found');
    if (!isSame(hashOf(String(request.headers.apikey)), keyHash)) return refusal(401, 'invalid_key');
    const accessToken = request.headers.authorization?.replace(/^Bearer /, '') ?? '';
    try {
      return await operation({ query: url.searchParams, body: await readJson(request), accessToken });
    } catch (error) {
      log(`${url.pathname} failed: ${kindOf(error)}`);
      return refusal(500, 'failed');
    }
  }

  const server = createServer({ requestTimeout: REQUEST_TIMEOUT_MS, headersTimeout: REQUEST_TIMEOUT_MS });
  server.on('request', async (request, response) => {
    const { status, body } = await answer(request);
    response.writeHead(status, { 'content-type': 'application/json', 'cache-control': 'no-store' });
    response.end(body && JSON.stringify(body));
  });
  opened.defer(() => {
    server.close();
    server.closeAllConnections();
  });
  server.listen(options.port ?? 0, options.host ?? '127.0.0.1');
  await once(server, 'listening');
  const owned = opened.move();
  return { port: (server.address() as AddressInfo).port, close: () => owned.dispose() };
}

async function readJson(request: IncomingMessage): Promise<unknown> {
  const chunks: Buffer[] = [];
  let size = 0;
  try {
    for await (const chunk of request) {
      size += chunk.length;
      if (size <= MAX_BODY_BYTES) chunks.push(chunk); // the rest is read too, or the caller would get no answer
    }
    return size <= MAX_BODY_BYTES ? JSON.parse(Buffer.concat(chunks).toString()) : null;
  } catch {
    return null;
  }
}

/** Messages may quote an address: that of a mail server does. */
function kindOf(error: unknown): string {
  if (!(error instanceof Error)) return typeof error;
  return 'code' in error ? `${error.name} ${error.code}` : error.name;
}

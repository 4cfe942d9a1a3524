import { once } from 'node:events';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';

const LINK_CODE = /^[A-Za-z0-9-]{8,128}$/;

/** Where the link of one sign-in e-mail leads: a page on this computer. */
export interface CallbackListener {
  url: string;
  /** What the first visit brought; null when it was no link code. Settles once the visitor has its page. */
  code: Promise<string | null>;
  /** Also ends every open connection. */
  close(): void;
}

export async function listenForCallback(path: string): Promise<CallbackListener> {
  const first = Promise.withResolvers<string | null>();
  const server = createServer((request, response) => {
    const url = URL.parse(request.url ?? '', 'http://127.0.0.1');
    if (request.method !== 'GET' || url?.pathname !== path) {
      response.writeHead(404).end();
      return;
    }
    const code = url.searchParams.get('code') ?? '';
    const isValid = LINK_CODE.test(code);
    response.once('close', () => first.resolve(isValid ? code : null));
    response.writeHead(200, { 'content-type': 'text/html; charset=utf-8', 'cache-control': 'no-store' });
    response.end(page(isValid));
  });
  server.listen(0, '127.0.0.1');
  await once(server, 'listening');
  return {
    url: `http://127.0.0.1:${(server.address() as AddressInfo).port}${path}`,
    code: first.promise,
    close() {
      server.close();
      server.closeAllConnections();
    },
  };
}

function page(isValid: boolean): string {
  const text = isValid
    ? 'You can close this tab and return to Zivra.'
    : 'Sign-in did not finish. Return to Zivra and try again.';
  return `<!doctype html><html lang="en"><head><meta charset="utf-8"><title>Zivra</title></head><body><p>${text}</p></body></html>`;
}

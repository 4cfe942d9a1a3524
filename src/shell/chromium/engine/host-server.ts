import { readFile } from 'node:fs/promises';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';

/** The host page's identity hangs on this name, and on that the stored data of every view. Never change it. */
export const HOST_NAME = 'zivra-host.localhost';

/** An installed host page keeps the manifest that it came with, so a changed one gets a new version. */
export const HOST_VERSION = '1.2.0';

/** An empty page of the same site as the user interface, whose views start there: the next page needs no new process. */
export const START_HOST = 'start.app.localhost';
/** The same for pages that are cut off. */
export const CUT_OFF_START_HOST = 'start.zivra-app.localhost';

const FOLDER = new URL('../host/', import.meta.url);
const FONT = new URL(import.meta.resolve('@fontsource-variable/dm-sans/files/dm-sans-latin-wght-normal.woff2'));
const TYPES: Record<string, string> = {
  '.html': 'text/html; charset=utf-8',
  '.js': 'text/javascript; charset=utf-8',
  '.css': 'text/css; charset=utf-8',
  '.png': 'image/png',
  '.woff2': 'font/woff2',
};
const POLICY = [
  "default-src 'none'",
  "script-src 'self'",
  "style-src 'self'",
  "img-src 'self' data:",
  "font-src 'self'",
  "manifest-src 'self'",
  "require-trusted-types-for 'script'",
  "trusted-types 'none'",
  "base-uri 'none'",
  "form-action 'none'",
].join('; ');

export interface HostServer {
  readonly port: number;
  close(): void;
}

/** Serves the host page to the engine, on the loopback interface only. */
export async function serveHostPage(name: string, version = HOST_VERSION): Promise<HostServer> {
  const manifest = JSON.stringify({
    name,
    short_name: name,
    version,
    id: '/',
    start_url: '/',
    scope: '/',
    display: 'standalone',
    // Elsewhere the system's own frame stays. An engine that does not know the word keeps it, too.
    ...(process.platform === 'linux' && { display_override: ['unframed'] }),
    icons: [{ src: '/icon.png', sizes: '256x256', type: 'image/png' }],
    permissions_policy: {
      'controlled-frame': ['self'],
      'cross-origin-isolated': ['self'],
      'clipboard-write': ['self'],
      'screen-wake-lock': ['self'],
      // What is allowed to every page here is still refused, but asks the host page first.
      'clipboard-read': ['*'],
      fullscreen: ['*'],
      camera: ['*'],
      microphone: ['*'],
      geolocation: ['*'],
      hid: ['*'],
    },
  });
  const server = createServer(async (request, response) => {
    if ([START_HOST, CUT_OFF_START_HOST].includes(request.headers.host ?? '')) {
      return response.writeHead(200, { 'content-type': 'text/html' }).end();
    }
    const path = request.url === '/' ? '/index.html' : (request.url ?? '');
    const isManifest = path === '/.well-known/manifest.webmanifest';
    const type = isManifest ? 'application/manifest+json' : TYPES[/^\/[a-z-]+(\.[a-z2]+)$/.exec(path)?.[1] ?? ''];
    const file = path === '/dm-sans.woff2' ? FONT : new URL(`.${path}`, FOLDER);
    const body = isManifest ? manifest : type && (await readFile(file).catch(() => null));
    if (body)
      response
        .writeHead(200, { 'content-type': type, 'content-security-policy': POLICY, 'cache-control': 'no-cache' })
        .end(body);
    else response.writeHead(404).end();
  });
  await new Promise<void>((resolve, reject) => {
    server.once('error', reject);
    server.listen(0, '127.0.0.1', resolve);
  });
  server.unref();
  return {
    port: (server.address() as AddressInfo).port,
    close() {
      server.close();
      server.closeAllConnections();
    },
  };
}

import { createReadStream } from 'node:fs';
import { stat } from 'node:fs/promises';
import { extname, isAbsolute, join, relative } from 'node:path';
import type { SchemeRequest, SchemeResponse, Session } from '../../../shell/types.ts';

/** The inline allowances serve the theme script of the main page and style attributes; no page may connect anywhere. */
const CSP = [
  "default-src 'self'",
  "script-src 'self' 'unsafe-inline'",
  "style-src 'self' 'unsafe-inline'",
  "font-src 'self' data:",
  "img-src 'self' data: blob: https:",
  "connect-src 'self'",
  "object-src 'none'",
  "base-uri 'self'",
  "frame-ancestors 'none'",
].join('; ');

const CONTENT_TYPES: Record<string, string> = {
  '.css': 'text/css; charset=utf-8',
  '.gif': 'image/gif',
  '.html': 'text/html; charset=utf-8',
  '.ico': 'image/x-icon',
  '.jpg': 'image/jpeg',
  '.js': 'text/javascript; charset=utf-8',
  '.json': 'application/json; charset=utf-8',
  '.map': 'application/json; charset=utf-8',
  '.mjs': 'text/javascript; charset=utf-8',
  '.png': 'image/png',
  '.svg': 'image/svg+xml',
  '.txt': 'text/plain; charset=utf-8',
  '.wasm': 'application/wasm',
  '.webp': 'image/webp',
  '.woff': 'font/woff',
  '.woff2': 'font/woff2',
};

/** Serves the built user interface at `app://local/`, so that its absolute asset paths stay inside the build. */
export function registerAppProtocol(session: Session, uiRoot: string): void {
  session.handleScheme('app', (request) => serve(uiRoot, request));
}

/** The file that a decoded request path names, or null when the path leaves the root. */
export function resolveUiPath(uiRoot: string, pathname: string): string | null {
  const path = join(uiRoot, pathname);
  // Judged by the relative path: a sibling folder's name may begin with the root's.
  const inside = relative(uiRoot, path);
  return inside.startsWith('..') || isAbsolute(inside) ? null : path;
}

async function serve(uiRoot: string, { url }: SchemeRequest): Promise<SchemeResponse> {
  let pathname: string;
  try {
    pathname = decodeURIComponent(new URL(url).pathname);
  } catch {
    return { status: 400, body: 'Bad Request' };
  }
  const path = resolveUiPath(uiRoot, pathname);
  if (path === null || pathname.includes('\0')) return { status: 403, body: 'Forbidden' };
  // Every route of the single-page interface loads its main page.
  const file = (await isFile(path)) ? path : join(uiRoot, 'index.html');
  return {
    status: 200,
    headers: {
      'content-type': CONTENT_TYPES[extname(file).toLowerCase()] ?? 'application/octet-stream',
      'content-security-policy': CSP,
    },
    body: contentOf(file),
  };
}

/** Opens the file only once somebody reads: an answer that is never read must not hold it, nor fail unheard. */
async function* contentOf(file: string): AsyncGenerator<Uint8Array> {
  yield* createReadStream(file);
}

async function isFile(path: string): Promise<boolean> {
  return stat(path).then(
    (found) => found.isFile(),
    () => false,
  );
}

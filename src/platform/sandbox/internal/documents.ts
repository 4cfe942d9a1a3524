import type { SchemeRequest, SchemeResponse } from '../../../shell/types.ts';
import type { PackageSnapshot } from '../../app-host/index.ts';

/** No asset key begins like these two. */
const DOCUMENT_KEY = '__host_document__';
const BOOTSTRAP_KEY = '__host_bootstrap__.js';

/** The only page that a sandbox shows. A view draws into its `main`. */
export const DOCUMENT = [
  '<!doctype html>',
  '<meta charset="utf-8">',
  '<meta name="viewport" content="width=device-width">',
  '<main id="root"></main>',
  `<script type="module" src="/${BOOTSTRAP_KEY}"></script>`,
].join('');

export const SANDBOX_CSP = [
  "default-src 'none'",
  "script-src 'self'",
  "style-src 'self'",
  "img-src 'self'",
  "font-src 'self'",
  "connect-src 'none'",
  "worker-src 'none'",
  "frame-src 'none'",
  "object-src 'none'",
  "base-uri 'none'",
  "form-action 'none'",
  "frame-ancestors 'none'",
].join('; ');

/** Stops also what no policy covers, such as looking up the servers of a peer connection. */
export const SANDBOX_CONNECTION_ALLOWLIST = '(response-origin)';

export function originOf(binding: string): string {
  return `zivra-app://${binding}`;
}

export function documentUrl(binding: string): string {
  return `${originOf(binding)}/${DOCUMENT_KEY}`;
}

/** What a sandbox finds under its own origin: its page, the loader and the files of its package. */
export function serveDocuments(
  binding: string,
  snapshot: Pick<PackageSnapshot, 'asset'>,
  bootstrap: string,
): (request: SchemeRequest) => SchemeResponse {
  const start = `${originOf(binding)}/`;
  return ({ url, method }) => {
    // Exactly one address leads to each file.
    if (method !== 'GET' || !url.startsWith(start) || /[?#%]/.test(url)) return { status: 403 };
    const key = url.slice(start.length);
    if (key === DOCUMENT_KEY) return respond('text/html', DOCUMENT);
    if (key === BOOTSTRAP_KEY) return respond('text/javascript', bootstrap);
    const asset = snapshot.asset(key);
    return asset ? respond(asset.mime, asset.body) : { status: 404 };
  };
}

function respond(type: string, body: string | Uint8Array): SchemeResponse {
  const headers = {
    'Content-Type': type,
    'Content-Security-Policy': SANDBOX_CSP,
    'Connection-Allowlist': SANDBOX_CONNECTION_ALLOWLIST,
    'X-Content-Type-Options': 'nosniff',
    'X-DNS-Prefetch-Control': 'off',
    'Cache-Control': 'no-store',
  };
  return { status: 200, headers, body };
}

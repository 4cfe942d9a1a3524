/*
 * Serves the live view's page and its scripts to a session of their own through the app scheme,
 * straight from the built interface. A request path is decoded, matched against the page or the
 * script pattern, resolved inside the root and then streamed; whatever fails on the way gets the
 * same 404.
 */
import { createReadStream } from 'node:fs';
import type { SchemeResponse, Session } from '../../../shell/types.ts';
import { resolveUiPath } from './app-protocol.ts';
import { uiDevPort, uiPageUrl } from './ui-address.ts';

const PAGE = '/live-view-host.html';
/**
 * One file directly in the folder: '/assets/host-1.js' matches, '/assets/a/b.js' does not.
 */
const SCRIPT = /^\/assets\/[\w.-]+\.js$/;
const CSP = [
  "default-src 'none'",
  "script-src 'self'",
  "base-uri 'none'",
  "form-action 'none'",
  "frame-ancestors 'none'",
].join('; ');
const NOT_FOUND: SchemeResponse = { status: 404, body: 'Not found' };

/** Of the page that sends videos to phones. */
export function liveViewHostUrl(isDev: boolean): string {
  // The leading slash belongs to request paths; the address is built from the bare file name.
  return uiPageUrl(isDev, uiDevPort(), PAGE.slice(1));
}

/** It gets its scripts and nothing else. In development its files come from the server of the user interface. */
export function prepareLiveViewSession(session: Session, uiRoot: string | null): void {
  if (uiRoot === null) return;
  session.handleScheme('app', ({ url }) => {
    let pathname: string;
    try {
      pathname = decodeURIComponent(new URL(url).pathname);
    } catch {
      return NOT_FOUND;
    }
    const isPage = pathname === PAGE;
    const path = isPage || SCRIPT.test(pathname) ? resolveUiPath(uiRoot, pathname) : null;
    if (path === null) return NOT_FOUND;
    // Waits for the file to open, so a missing one can still be answered with 404 instead of a
    // broken body.
    return new Promise((resolve) => {
      const file = createReadStream(path);
      file.once('error', () => resolve(NOT_FOUND));
      file.once('open', () =>
        resolve({
          status: 200,
          headers: { 'content-type': isPage ? 'text/html' : 'text/javascript', 'content-security-policy': CSP },
          body: file,
        }),
      );
    });
  });
}

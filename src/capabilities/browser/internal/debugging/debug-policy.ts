/*
 * Decides whether a raw protocol command may be sent at all, by throwing when it may not. The
 * domain before the dot must be on the allowed list, the full name must not be on the blocked one,
 * and a few commands have their parameters looked at. It keeps no state and sends nothing itself.
 */
import { EntryError } from '../../../../platform/registry/index.ts';
import { websiteUrl } from '../websites/website-recipe.ts';

const MAX_PARAMS_BYTES = 64_000;

const ALLOWED_DOMAINS = new Set([
  'DOM',
  'DOMSnapshot',
  'Accessibility',
  'Runtime',
  'Debugger',
  'Network',
  'Page',
  'Input',
  'CSS',
  'Emulation',
  'Log',
  'Performance',
  'Schema',
  'Fetch',
  'Animation',
  'Audits',
  'Overlay',
  'Profiler',
  'HeapProfiler',
]);

/** They reach the computer's files, or what all tabs share. */
const BLOCKED_METHODS = new Set([
  'DOM.setFileInputFiles',
  'Page.setDownloadBehavior',
  'Network.getAllCookies',
  'Network.getCookies',
  'Network.setCookie',
  'Network.setCookies',
  'Network.deleteCookies',
  'Network.clearBrowserCookies',
  'Network.clearBrowserCache',
]);

/** Refuses a raw command that would reach past the page of its session. */
export function debugCommand(method: string, params: Record<string, unknown>): void {
  const domain = method.slice(0, method.indexOf('.'));
  if (!ALLOWED_DOMAINS.has(domain) || BLOCKED_METHODS.has(method) || dropsFiles(method, params)) {
    throw new EntryError('unauthorized', 'This CDP command is outside the owned browser target.');
  }
  if (method === 'Page.navigate') {
    if (typeof params.url !== 'string') throw new EntryError('invalid_args');
    websiteUrl(params.url);
  }
  if (Buffer.byteLength(JSON.stringify(params)) > MAX_PARAMS_BYTES) {
    throw new EntryError('invalid_args', 'CDP parameters exceed 64 KB.');
  }
}

/**
 * The mere presence of `files` counts, even with an empty list. Null is ruled out first because
 * `in` would throw on it.
 */
function dropsFiles(method: string, { data }: Record<string, unknown>): boolean {
  return method === 'Input.dispatchDragEvent' && typeof data === 'object' && data !== null && 'files' in data;
}

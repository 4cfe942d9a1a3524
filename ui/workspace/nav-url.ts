import { parseUrl } from '../../src/shared/web/parse-url.ts';
import { WEB_SEARCH_URL } from '../../src/shared/web/web-search-url.ts';
import { UiLogger } from '../app/ui-logger.ts';

const log = UiLogger('nav-url');

/** An address of the web as the user reads it. */
export function withoutScheme(url: string): string {
  return url.replace(/^https?:\/\//i, '');
}

/**
 * The address that a user means with what he typed: itself, or the web search for it. Empty for blanks. What he changed
 * in the address of the page that he is on keeps its scheme, which he does not see.
 */
export function resolveNavUrl(typed: string, currentUrl = ''): string {
  const text = typed.trim();
  if (text === '') return '';
  const scheme = /^https?:\/\//.exec(currentUrl)?.[0];
  if (scheme && !hasScheme(text) && parseUrl(scheme + text)?.hostname === parseUrl(currentUrl)?.hostname) {
    log.debug('nav input resolved as: url of the same host');
    return scheme + text;
  }
  if (isSearchText(text)) {
    log.debug('nav input resolved as: search');
    return WEB_SEARCH_URL.replace('{query}', () => encodeURIComponent(text));
  }
  if (!hasScheme(text)) {
    log.debug('nav input resolved as: scheme-prefixed url');
    return `https://${text}`;
  }
  log.debug('nav input resolved as: qualified url');
  return text;
}

/** Words, also when a dot is among them, as in "what is node.js" and "and/or vs. xor". */
function isSearchText(text: string): boolean {
  if (hasScheme(text)) return false;
  const host = /\s/.test(text) ? text.split('/', 1)[0]! : text; // in an address, blanks come only after the host
  const looksLikeAddress = host.startsWith('localhost') || host.includes('.');
  return !looksLikeAddress || !parseUrl(`https://${text}`);
}

function hasScheme(text: string): boolean {
  return /^https?:\/\//i.test(text);
}

/*
 * Tells from an address alone whether a page belongs to an applicant-tracking system or is a job
 * listing. The address is parsed, and its host and path are tried against a fixed list whose first
 * match decides. What cannot be parsed or matches no row is `unknown`, so the caller gets an
 * answer and no exception.
 */
import { createLogger } from '../../../../platform/logging/index.ts';
import { errorMessage } from '../../../../shared/error-message.ts';

/** `ats-form`: the platform is an applicant-tracking system, whose pages hold the form itself. */
export type PageType = { type: 'ats-form' | 'job-listing'; platform: string } | { type: 'unknown' };

interface Platform {
  type: 'ats-form' | 'job-listing';
  platform: string;
  /**
   * Tested against the parsed host name, which the URL parser has put in lower case for http and
   * https, so the patterns need no `i` flag.
   */
  host: RegExp;
  /**
   * Where it is missing, every path of the host counts.
   */
  path?: RegExp;
}

// Each host is matched to its end: another domain can begin like a platform's.
const PLATFORMS: Platform[] = [
  { type: 'ats-form', platform: 'Greenhouse', host: /boards\.greenhouse\.io$/ },
  { type: 'ats-form', platform: 'Lever', host: /jobs\.lever\.co$/ },
  { type: 'ats-form', platform: 'Ashby', host: /jobs\.ashbyhq\.com$/ },
  { type: 'ats-form', platform: 'SmartRecruiters', host: /jobs\.smartrecruiters\.com$/ },
  { type: 'ats-form', platform: 'Workday', host: /(^|\.)myworkdayjobs\.com$/ },
  { type: 'ats-form', platform: 'iCIMS', host: /\.icims\.com$/ },
  { type: 'ats-form', platform: 'Taleo', host: /\.taleo\.net$/ },
  {
    type: 'job-listing',
    platform: 'LinkedIn',
    host: /(^|\.)linkedin\.com$/,
    path: /\/jobs\/(view|search|collections)/i,
  },
  { type: 'job-listing', platform: 'Indeed', host: /(^|\.)indeed\.com$/, path: /\/viewjob|\/jobs/i },
  { type: 'job-listing', platform: 'Glassdoor', host: /(^|\.)glassdoor\.com$/, path: /\/job-listing/i },
];

const log = createLogger('shell');

export function detectPageType(url: string): PageType {
  let parsed: URL;
  try {
    parsed = new URL(url);
  } catch (error) {
    log.warn('page-type detect: unparseable URL, treating as unknown:', errorMessage(error));
    return { type: 'unknown' };
  }
  const { hostname, pathname } = parsed;
  const found = PLATFORMS.find(({ host, path }) => host.test(hostname) && (path?.test(pathname) ?? true));
  log.debug(`page-type detect: ${found?.platform ?? 'unknown'} (${hostname})`);
  // Picks the two public fields, so the patterns stay in here.
  return found ? { type: found.type, platform: found.platform } : { type: 'unknown' };
}

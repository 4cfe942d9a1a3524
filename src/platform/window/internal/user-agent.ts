/**
 * Outside pages see a plain Chrome: sites behind bot defences refuse every other product name.
 * The engine names itself differently only while no window shows it.
 */
export function toChromeUserAgent(userAgent: string): string {
  return userAgent
    .replace(/(\(KHTML, like Gecko\) )[^\s/]+\/\S+ (?=(Headless)?Chrome\/)/, '$1')
    .replace('HeadlessChrome/', 'Chrome/');
}

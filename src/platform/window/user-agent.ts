/** Outside pages see a plain Chrome: sites behind bot defences refuse every other product name. */
export function toChromeUserAgent(userAgent: string): string {
  return userAgent.replace(/(\(KHTML, like Gecko\) )[^\s/]+\/\S+ (?=Chrome\/)/, '$1');
}

/** All that a log may hold of an address: its path and query can carry personal data. */
export function loggedHost(url: string): string {
  return URL.parse(url)?.hostname ?? '<unparseable>';
}

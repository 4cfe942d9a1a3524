/** One export may take this long, or a dead receiver would hold up the quit. */
export const EXPORT_LIMIT_MS = 3_000;

/** A receiver's address as a log may show it: without the name, password and query that can hold keys. */
export function withoutSecrets(url: string): string {
  return url.replace(/\/\/[^/?#]*@/, '//').replace(/[?#].*/, '');
}

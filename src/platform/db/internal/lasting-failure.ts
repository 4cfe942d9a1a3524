/** The key of the files is there, but nothing can be read from it. */
export class UnreadableKeyError extends Error {}

/** Why a start failed on a file of the data, if the next one will fail on it as well. */
export function lastingFailure(error: unknown): 'damaged' | 'protected' | null {
  if (!(error instanceof Error)) return null;
  const code = 'code' in error ? String(error.code) : '';
  if (error instanceof UnreadableKeyError || /^SQLITE_(CORRUPT|NOTADB)/.test(code)) return 'damaged';
  if (/^(SQLITE_(READONLY|CANTOPEN)|EACCES|EPERM|EROFS)/.test(code)) return 'protected';
  return lastingFailure(error.cause);
}

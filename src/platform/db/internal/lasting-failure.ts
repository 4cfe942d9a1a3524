/** The key of the files is there, but nothing can be read from it. */
export class UnreadableKeyError extends Error {}

/** A later version of the program has written the file. */
export class NewerFileError extends Error {}

/** Why a start failed on a file of the data, if the next one will fail on it as well. */
export function lastingFailure(error: unknown): 'damaged' | 'protected' | 'newer' | null {
  if (!(error instanceof Error)) return null;
  if (error instanceof NewerFileError) return 'newer';
  const code = 'code' in error ? String(error.code) : '';
  if (error instanceof UnreadableKeyError || /^SQLITE_(CORRUPT|NOTADB)/.test(code)) return 'damaged';
  if (/^(SQLITE_(READONLY|CANTOPEN)|EACCES|EPERM|EROFS)/.test(code)) return 'protected';
  return lastingFailure(error.cause);
}

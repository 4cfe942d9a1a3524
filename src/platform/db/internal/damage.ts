/** The key of the files is there, but nothing can be read from it. */
export class UnreadableKeyError extends Error {}

/** Whether a file of the data has failed that no further start will read either. */
export function isDamageError(error: unknown): boolean {
  if (!(error instanceof Error)) return false;
  const isDamage = 'code' in error && /^SQLITE_(CORRUPT|NOTADB)/.test(String(error.code));
  return isDamage || error instanceof UnreadableKeyError || isDamageError(error.cause);
}

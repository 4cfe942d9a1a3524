/** What a log may tell of an error: its text can quote a secret. */
export function kindOf(error: unknown): string {
  return error instanceof Error ? error.constructor.name : typeof error;
}

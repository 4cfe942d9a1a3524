export type EntryErrorCode = 'unavailable' | 'invalid_args' | 'unauthorized' | 'not_found' | 'rate_limited' | 'denied';

/** A handler's refusal of a call. Its text goes to the user, so it holds no user values, keys or paths. */
export class EntryError extends Error {
  override readonly name = 'EntryError';
  readonly code: EntryErrorCode;
  readonly userMessage: string | undefined;

  constructor(code: EntryErrorCode, userMessage?: string) {
    super(code);
    this.code = code;
    this.userMessage = userMessage;
  }
}

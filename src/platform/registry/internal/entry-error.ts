export type EntryErrorCode = 'unavailable' | 'invalid_args' | 'unauthorized' | 'not_found' | 'rate_limited' | 'denied';

/** A handler's refusal of a call. Its text goes to the user, so it holds no user values, keys or paths. */
export class EntryError extends Error {
  override readonly name = 'EntryError';
  readonly code: EntryErrorCode;
  readonly userMessage: string | undefined;
  /** Where the fault lies and what it is, for whoever wrote what is refused. */
  readonly detail: string | undefined;

  constructor(code: EntryErrorCode, userMessage?: string, detail?: string) {
    super(code);
    this.code = code;
    this.userMessage = userMessage;
    this.detail = detail;
  }
}

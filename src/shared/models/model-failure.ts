/** Why a model gives no whole answer, where the user can do something about it. */
export type ModelFailureKind = 'limit' | 'busy' | 'sign-in' | 'not-allowed' | 'refusal' | 'connection' | 'silence';

export class ModelFailure extends Error {
  override readonly name = 'ModelFailure';
  readonly kind: ModelFailureKind;

  constructor(kind: ModelFailureKind, message: string, options?: ErrorOptions) {
    super(message, options);
    this.kind = kind;
  }
}

/** Of what the models threw before they sent a request, if the user can mend it. */
export function thrownFailureKind(error: unknown): ModelFailureKind | undefined {
  if (error instanceof ModelFailure) return error.kind;
  const isSignInFailure = error instanceof Error && 'code' in error && error.code === 'oauth';
  return isSignInFailure ? refreshFailureKind(error) : undefined;
}

/** Of a sign-in that could not be refreshed: the provider refused it, or nobody was reached. */
export function refreshFailureKind(error: unknown): ModelFailureKind {
  return isUnreached(error) ? 'connection' : 'sign-in';
}

/** What gives up in time is "cancelled", and a proxy or the sign-in of a network answers with a page. */
const UNREACHED = /fetch failed|aborted due to timeout|Login cancelled|(not valid|invalid) JSON|<!doctype|<html/i;

/** Some sign-ins of the provider library only quote what `fetch` failed with, or the status of the answer. */
function isUnreached(error: unknown): boolean {
  if (!(error instanceof Error)) return false;
  if (error instanceof TypeError && error.cause) return true;
  if (error.cause) return isUnreached(error.cause); // the text around it only repeats it
  if (error.name === 'TimeoutError' || UNREACHED.test(error.message)) return true;
  // The answer itself comes after its status, and may hold other numbers.
  const status = Number('status' in error ? error.status : /\b[45]\d\d\b/.exec(error.message)?.[0]);
  return status === 429 || status >= 500;
}

/** The codes that a client passes on as they are. */
export const KNOWN_ERROR_CODES: ReadonlySet<string> = new Set([
  'unauthorized',
  'denied',
  'invalid_args',
  'not_found',
  'rate_limited',
  'internal',
  'invalid_result',
  'offline',
  'disposed',
  'update_required',
]);

export function knownErrorCode(code: string): string {
  return KNOWN_ERROR_CODES.has(code) ? code : 'unavailable';
}

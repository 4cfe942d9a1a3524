import type { ModelFailureKind } from '../../../../shared/models/model-failure.ts';
import { isUsedUp } from './usage-limits.ts';

/** What providers call their failures. The library keeps these codes somewhere in the text of its error. */
const CODES: readonly [code: RegExp, kind: ModelFailureKind][] = [
  [/\b(insufficient_quota|usage_limit_reached|usage_not_included|billing_error|billing_not_active)\b/, 'limit'],
  [/\b(authentication_error|invalid_api_key|API_KEY_INVALID|UNAUTHENTICATED|token_expired)\b/, 'sign-in'],
  [/\b(content_filter|PROHIBITED_CONTENT|SAFETY|BLOCKLIST|stopped with: sensitive)\b/, 'refusal'],
  [/\bmodel_not_(found|supported)\b|(model|location) is not supported/, 'not-allowed'],
  [/\b(overloaded_error|server_is_overloaded|slow_down|rate_limit_error|rate_limit_exceeded)\b/, 'busy'],
];

/** What is left where a provider or the library gives nothing but words. */
const SIGNS: readonly [sign: RegExp, kind: ModelFailureKind][] = [
  [/refused to complete|input was flagged/i, 'refusal'],
  [/usage limit|quota|insufficient_quota|billing|credit balance|\bcredits\b|key limit exceeded/i, 'limit'],
  [/rate limit|too many requests|\b429\b|overloaded|high demand/i, 'busy'],
  [
    /\b401\b|unauthori[sz]ed|invalid api key|authentication|expired token|token has been revoked|re-?authenticate/i,
    'sign-in',
  ],
  // The last ones are answers that broke off.
  [/^connection error|fetch failed|^terminated$|socket|stream (ended|closed)/i, 'connection'],
];

/** The kind of a provider's failure, by the codes in it, then by its HTTP status, and by its words only at last. */
export function failureKind(error = '', http?: number | 'unreached'): ModelFailureKind | undefined {
  if (http === 'unreached') return 'connection';
  if (isUsedUp(error)) return 'limit';
  const byWords = firstMatch(SIGNS, error);
  const status = http ?? Number(/"code":\s*(\d{3})\b/.exec(error)?.[1]);
  return firstMatch(CODES, error) ?? byStatus(status, byWords, error) ?? byWords;
}

function byStatus(status: number, byWords: ModelFailureKind | undefined, error: string): ModelFailureKind | undefined {
  if (status === 401) return 'sign-in';
  if (status === 402) return 'limit';
  if (status === 403 || status === 404) {
    const isOther = byWords === 'limit' || byWords === 'refusal' || error.includes('revoked');
    return isOther ? byWords : 'not-allowed';
  }
  // Some providers send 429 also for a quota that is used up.
  if (status === 429 || status >= 500) return byWords === 'limit' ? 'limit' : 'busy';
  return undefined;
}

function firstMatch(table: readonly [RegExp, ModelFailureKind][], text: string): ModelFailureKind | undefined {
  return table.find(([sign]) => sign.test(text))?.[1];
}

const FAILED = 'The workload failed.';

const FAILURES: readonly [sign: RegExp, text: string][] = [
  [
    /usage limit|quota|insufficient_quota|billing/i,
    'The AI account reached its usage limit. Pick another model or try later.',
  ],
  [/rate limit|too many requests|\b429\b/i, 'The AI service is busy. Try again in a minute.'],
  [
    /\b401\b|unauthori[sz]ed|invalid api key|authentication|expired token|re-?authenticate/i,
    'The AI account must sign in again on your desktop.',
  ],
];

/** What apps may read of a run's error. A provider's own words never reach them. */
export function publicFailure(error = ''): string {
  return FAILURES.find(([sign]) => sign.test(error))?.[1] ?? FAILED;
}

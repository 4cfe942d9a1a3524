/** The library waits no longer than a minute. Who is to come back later than that has mostly used up their plan. */
export function isUsedUp(error: string): boolean {
  return /^Server requested \d+s retry delay/.test(error) && !/overloaded|\b5\d\d\b/.test(error);
}

/**
 * Google's limit for a minute reads like a quota that is used up, and says only in its details how long it lasts. That of
 * OpenRouter's free models says when it ends.
 */
export function minuteLimitPause(error = ''): number | undefined {
  if (!/PerMinute|per-min/.test(error) || error.includes('PerDay')) return undefined;
  const seconds = /retryDelay\W+([\d.]+)s/.exec(error)?.[1];
  const end = /X-RateLimit-Reset\W+(\d{13})/.exec(error)?.[1];
  const pause = seconds ? Number(seconds) * 1000 : Number(end) - Date.now();
  return Number.isNaN(pause) ? undefined : Math.min(Math.max(pause, 0), 60_000);
}

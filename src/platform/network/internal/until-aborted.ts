/** The result of the work, or at once the signal's reason when it aborts first. The work itself has to heed the signal. */
export async function untilAborted<Result>(
  signal: AbortSignal,
  work: () => Result | Promise<Result>,
): Promise<Awaited<Result>> {
  signal.throwIfAborted();
  const aborted = Promise.withResolvers<never>();
  const abort = () => aborted.reject(signal.reason);
  signal.addEventListener('abort', abort, { once: true });
  try {
    const result = await Promise.race([Promise.try(work), aborted.promise]);
    signal.throwIfAborted(); // both can happen before anyone hears of either
    return result;
  } finally {
    signal.removeEventListener('abort', abort);
  }
}

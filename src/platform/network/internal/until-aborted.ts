/** Waits for the work, but no longer than until the signal aborts. The work itself may go on unheard. */
export async function untilAborted<Result>(signal: AbortSignal, work: () => Result | Promise<Result>): Promise<Result> {
  signal.throwIfAborted();
  const { promise: aborted, reject } = Promise.withResolvers<never>();
  const abort = () => reject(signal.reason);
  signal.addEventListener('abort', abort);
  try {
    const result = await Promise.race([Promise.try(work), aborted]);
    signal.throwIfAborted(); // both can happen before anyone hears of either
    return result;
  } finally {
    signal.removeEventListener('abort', abort);
  }
}

/** Does what others want done at some moment. Should it fail, that is their own business, and the rest still happens. */
export function quietly(run: () => void): void {
  try {
    run();
  } catch {
    // see above
  }
}

/** Keeps a listener's failure to itself, so that it changes neither a run nor what the other listeners hear. */
export function guarded<Args extends unknown[]>(listener: (...args: Args) => void): (...args: Args) => void {
  return (...args) => quietly(() => listener(...args));
}

/** What the check says. One that fails refuses. */
export function holds(check: () => boolean): boolean {
  try {
    return check();
  } catch {
    return false;
  }
}

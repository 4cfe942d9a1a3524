/** Keeps a listener's failure to itself, so that it changes neither a run nor what the other listeners hear. */
export function guarded<Args extends unknown[]>(listener: (...args: Args) => void): (...args: Args) => void {
  return (...args) => {
    try {
      listener(...args);
    } catch {
      // its own business
    }
  };
}

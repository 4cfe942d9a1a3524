/** The wall's time only counts where both ends compare it. How long something lasts goes by the other, which never goes back. */
export interface ClockPort {
  wallMs(): number;
  steadyMs(): number;
  /** Gives what cancels it. */
  setTimer(ms: number, run: () => void): () => void;
}

export const systemClock: ClockPort = {
  wallMs: () => Date.now(),
  steadyMs: () => performance.now(),
  setTimer(ms, run) {
    const timer = setTimeout(run, ms);
    return () => clearTimeout(timer);
  },
};

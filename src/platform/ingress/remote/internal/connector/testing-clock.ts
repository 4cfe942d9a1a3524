import type { ClockPort } from './clock.ts';

interface Timer {
  at: number;
  run(): void;
}

/** Time that passes only when a test lets it. */
export class PlayedClock implements ClockPort {
  #wallMs = Date.UTC(2030, 0, 1);
  #steadyMs = 0;
  #timers: Timer[] = [];

  wallMs(): number {
    return this.#wallMs;
  }

  steadyMs(): number {
    return this.#steadyMs;
  }

  setTimer(ms: number, run: () => void): () => void {
    const timer = { at: this.#steadyMs + (ms < 2 ** 31 ? ms : 1), run }; // Node's timers cannot wait longer, either
    this.#timers.push(timer);
    return () => {
      this.#timers = this.#timers.filter((it) => it !== timer);
    };
  }

  /** Runs what is due meanwhile, each at its time. */
  pass(ms: number): void {
    const end = this.#steadyMs + ms;
    while (true) {
      const [next] = this.#timers.filter(({ at }) => at <= end).sort((one, other) => one.at - other.at);
      this.#move((next?.at ?? end) - this.#steadyMs);
      if (!next) return;
      this.#timers = this.#timers.filter((it) => it !== next);
      next.run();
    }
  }

  /** Sets the wall's time, as a person does, or as it is after the computer has slept. */
  moveWall(ms: number): void {
    this.#wallMs += ms;
  }

  #move(ms: number): void {
    this.#steadyMs += ms;
    this.#wallMs += ms;
  }
}

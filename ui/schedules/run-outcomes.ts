import type { AppClient } from '../../src/shared/sdk/client/app-client.ts';
import { RegistryError } from '../../src/shared/sdk/registry-error.ts';
import { runStatus } from './schedule-texts.ts';

/** How the schedules are reached: as the app whose view this is. */
export type ScheduleCalls = Pick<AppClient['platform'], 'call' | 'watch'>;

export interface RunOutcome {
  state: string;
  error: string | null;
  createdAt?: number;
  updatedAt?: number;
}

interface Firing {
  scheduleId: string;
  runId: string | null;
}

const CALLS_AT_ONCE = 6; // main has others to answer too

/** How the runs of schedules went. What has ended does not change, so it is read once. */
export class RunOutcomes {
  readonly #calls: ScheduleCalls;
  /** Null when the run is no longer stored. */
  readonly #outcomes = new Map<string, RunOutcome | null>();

  constructor(calls: ScheduleCalls) {
    this.#calls = calls;
  }

  get(runId: string | null): RunOutcome | undefined {
    return (runId !== null && this.#outcomes.get(runId)) || undefined;
  }

  /** A run that cannot be read stays unknown. */
  async read(firings: Firing[]): Promise<void> {
    await forEachOfMany(firings, async ({ scheduleId, runId }) => {
      if (runId === null || this.#hasEnded(runId)) return;
      try {
        const run = await this.#calls.call('scheduleAdmin.getRun', { id: scheduleId, runId });
        const { state, error, createdAt, updatedAt } = run; // without its result, which may be long
        this.#outcomes.set(runId, { state, error, createdAt, updatedAt });
      } catch (error) {
        if (isGone(error)) this.#outcomes.set(runId, null);
      }
    });
  }

  #hasEnded(runId: string): boolean {
    const outcome = this.#outcomes.get(runId);
    return outcome === null || (outcome !== undefined && runStatus(outcome.state) !== 'running');
  }
}

/** Schedules and their runs go with their app. */
export const isGone = (error: unknown) => error instanceof RegistryError && error.code === 'not_found';

/** A few at a time. It fails only when none of them is under way any more. */
export async function forEachOfMany<Item>(items: Item[], work: (item: Item) => Promise<void>): Promise<void> {
  const queue = items.values();
  const worker = async () => {
    for (const item of queue) await work(item);
  };
  const workers = Array.from({ length: CALLS_AT_ONCE }, worker);
  await Promise.allSettled(workers);
  await Promise.all(workers);
}

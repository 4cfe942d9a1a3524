import { createStore } from 'zustand/vanilla';
import type { OccurrenceView, ScheduleView } from '../../src/shared/sdk/contracts/schedules.ts';
import { failureText } from '../bridge/failure-text.ts';
import { reuseEqual } from '../bridge/reuse-equal.ts';
import { forEachOfMany, isGone, type RunOutcome, type RunOutcomes, type ScheduleCalls } from './run-outcomes.ts';

export interface HistoryLine {
  schedule: ScheduleView;
  occurrence: OccurrenceView;
  /** Unknown when there is none, or when it cannot be read. */
  run: RunOutcome | undefined;
}

interface HistoryState {
  /** Newest first. */
  lines: HistoryLine[];
  isLoading: boolean;
  /** Whether there is nothing older. */
  isComplete: boolean;
  error: string | null;
}

/** What is known of one schedule's firings. */
interface Past {
  schedule: ScheduleView;
  /** Newest first, without gaps. */
  occurrences: OccurrenceView[];
  /** The time before which the next page begins, or null after the last one. */
  next: number | null;
  /** Whether it may have fired since it was read. */
  isStale: boolean;
}

const NOTHING_READ = Number.POSITIVE_INFINITY;
const FIRST_LINES = 50;
const FIRST_PAGE = 5; // of each schedule, before anything can be shown
const PAGE = 100;

/** The firings of all schedules in one list, which is read from its newest line on, as far as somebody wants to see it. */
export class ScheduleHistory {
  readonly store = createStore<HistoryState>(() => ({ lines: [], isLoading: true, isComplete: false, error: null }));
  readonly #calls: ScheduleCalls;
  readonly #outcomes: RunOutcomes;
  readonly #pasts = new Map<string, Past>();
  #depth = FIRST_LINES;
  #isDue = false;
  #isReading = false;

  constructor(calls: ScheduleCalls, outcomes: RunOutcomes) {
    this.#calls = calls;
    this.#outcomes = outcomes;
  }

  /** To be called with every new list of the schedules. Only what has changed is read again. */
  follow(schedules: ScheduleView[]): void {
    const ids = new Set(schedules.map(({ id }) => id));
    for (const id of this.#pasts.keys()) if (!ids.has(id)) this.#pasts.delete(id);
    for (const schedule of schedules) {
      const past = this.#pasts.get(schedule.id);
      const next = schedule.lastState === null ? null : NOTHING_READ; // it never fired
      if (!past) this.#pasts.set(schedule.id, { schedule, occurrences: [], next, isStale: next !== null });
      else if (reuseEqual(past.schedule, schedule) !== past.schedule) Object.assign(past, { schedule, isStale: true });
    }
    this.#refresh();
  }

  /** For a firing that leaves the schedule as it was. */
  hasFired(scheduleId: string): void {
    const past = this.#pasts.get(scheduleId);
    if (past) past.isStale = true;
  }

  readMore(): void {
    this.#depth += PAGE;
    this.#refresh();
  }

  tryAgain(): void {
    this.#refresh();
  }

  /** Reads what is missing, and once more when something changed meanwhile. */
  async #refresh(): Promise<void> {
    this.#isDue = true;
    if (this.#isReading) return;
    this.#isReading = true;
    this.store.setState({ isLoading: true });
    let error: string | null = null;
    while (this.#isDue) {
      this.#isDue = false;
      error = null;
      await this.#read().catch((failure) => {
        error = failureText(failure, 'History could not load.');
      });
    }
    this.#isReading = false;
    this.store.setState({ isLoading: false, error });
  }

  async #read(): Promise<void> {
    const pasts = () => [...this.#pasts.values()];
    await forEachOfMany(
      pasts().filter(({ isStale }) => isStale),
      (past) => this.#readNewest(past),
    );
    let all = this.#ordered();
    let unfinished = pasts().filter(({ next }) => next !== null);
    while (unfinished.length > 0 && all.length < this.#depth) {
      const latest = unfinished.reduce((one, other) => (one.next! > other.next! ? one : other));
      const { occurrences, nextCursor } = await this.#readPage(latest, latest.next, PAGE);
      latest.occurrences.push(...occurrences);
      latest.next = nextCursor;
      all = this.#ordered();
      unfinished = pasts().filter(({ next }) => next !== null);
    }

    const shown = all.slice(0, this.#depth);
    await this.#outcomes.read(shown.map(({ schedule, occurrence }) => ({ scheduleId: schedule.id, ...occurrence })));
    const lines = shown.map((line) => ({ ...line, run: this.#outcomes.get(line.occurrence.runId) }));
    this.store.setState({ lines, isComplete: unfinished.length === 0 && lines.length === all.length });
  }

  /** What is newer than what is known; at first one page. */
  async #readNewest(past: Past): Promise<void> {
    past.isStale = false; // it can fire again meanwhile
    const known = new Set(past.occurrences.map(({ id }) => id));
    const newest: OccurrenceView[] = [];
    let next: number | null = null;
    try {
      do {
        const page = await this.#readPage(past, next, FIRST_PAGE);
        newest.push(...page.occurrences);
        next = page.nextCursor;
      } while (next !== null && known.size > 0 && !newest.some(({ id }) => known.has(id)));
    } catch (error) {
      past.isStale = true;
      throw error;
    }
    const ids = new Set(newest.map(({ id }) => id));
    past.occurrences = [...newest, ...past.occurrences.filter(({ id }) => !ids.has(id))];
    if (known.size === 0) past.next = next;
  }

  async #readPage({ schedule: { id } }: Past, before: number | null, limit: number) {
    try {
      return await this.#calls.call('scheduleAdmin.get', { id, limit, ...(before !== null && { before }) });
    } catch (error) {
      if (isGone(error)) return { occurrences: [], nextCursor: null };
      throw error;
    }
  }

  /** As far as no schedule can have fired in between. */
  #ordered(): Omit<HistoryLine, 'run'>[] {
    const pasts = [...this.#pasts.values()];
    const readTo = Math.max(...pasts.map(({ next }) => next ?? 0));
    return pasts
      .flatMap(({ schedule, occurrences }) =>
        occurrences.filter(({ at }) => at >= readTo).map((occurrence) => ({ schedule, occurrence })),
      )
      .sort((one, other) => other.occurrence.at - one.occurrence.at);
  }
}

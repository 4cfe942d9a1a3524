import { isActiveRun } from '../../../shared/active-run.ts';
import { errorMessage } from '../../../shared/error-message.ts';
import { createLogger } from '../../logging/index.ts';
import { EntryError } from '../../registry/index.ts';
import { type OccurrenceRow, type ScheduleRow, targetOf } from './schedule-rows.ts';
import type { ScheduleStore } from './schedule-store.ts';
import { isAdmitted, type SchedulerTargets } from './scheduler-targets.ts';
import { localMinute, nextTime } from './time-rule.ts';

const TICK_MS = 1_000;
const MINUTE_MS = 60_000;
const WAIT_LIMIT_MS = 16 * MINUTE_MS; // a script may run for 15 and is then cleaned up

type SkipReason =
  | 'missed' // its minute had passed: the program was closed, the computer slept, or the app was unavailable
  | 'overlap' // the run before still goes on
  | 'interrupted' // the program ended before the run was admitted
  | 'removed'
  | 'paused'
  | 'changed'
  | 'denied'
  | 'unavailable'
  | 'capacity'
  | 'failed';

const REASONS: Partial<Record<EntryError['code'], SkipReason>> = {
  rate_limited: 'capacity',
  denied: 'denied',
  unauthorized: 'denied',
  unavailable: 'unavailable',
};

interface ClockOptions {
  store: ScheduleStore;
  targets: SchedulerTargets;
  /** Why a schedule cannot run, or null. */
  obstacle(row: ScheduleRow): string | null;
  publish(): void;
  now(): number;
}

/** The firing of a schedule that is being checked and started. */
interface Admission {
  occurrenceId: string;
  ended: Promise<void>;
}

/** A firing that found no room, as when its app runs another script. */
interface Waiting {
  row: ScheduleRow;
  occurrence: OccurrenceRow;
}

interface Firing {
  at: number;
  localKey: string;
}

const log = createLogger('scheduler');

/**
 * Starts what is due, each firing at most once. A firing is stored before its target is started, with a key under which
 * the target knows its run. Whenever the outcome is not stored, the target is asked for it and nothing is started again.
 */
export class ScheduleClock {
  readonly #options: ClockOptions;
  readonly #store: ScheduleStore;
  readonly #targets: SchedulerTargets;
  /** By schedule. */
  readonly #admissions = new Map<string, Admission>();
  /** By schedule. Each tick tries them again, in this order. Their admissions stay meanwhile. */
  readonly #waiting = new Map<string, Waiting>();
  /** Schedules of which the log says already that their times cannot be found. */
  readonly #unreadable = new Set<string>();
  #timer: NodeJS.Timeout | null = null;
  #isClosed = false;
  /** When the last tick was. Before the first one the clock may have been set back while the program was closed. */
  #tickedAt = Number.POSITIVE_INFINITY;
  /** Counts the times it was closed, so that what began before then starts nothing. */
  #epoch = 0;

  constructor(options: ClockOptions) {
    this.#options = options;
    this.#store = options.store;
    this.#targets = options.targets;
  }

  start(): void {
    this.#isClosed = false;
    const tick = () => void this.tick().catch(() => {}); // the next one tries the storage again
    tick();
    this.#timer ??= setInterval(tick, TICK_MS).unref();
  }

  /** Settles when every run that is being started has. */
  async close(): Promise<void> {
    this.#isClosed = true;
    this.#epoch++;
    clearInterval(this.#timer ?? undefined);
    this.#timer = null;
    for (const id of this.#waiting.keys()) this.#admissions.delete(id); // left open: the next start finds them so
    this.#waiting.clear();
    await Promise.allSettled([...this.#admissions.values()].map(({ ended }) => ended));
  }

  async tick(): Promise<void> {
    if (this.#isClosed) return;
    const isRecovered = this.recover();
    const now = this.#options.now();
    const isSetBack = now < this.#tickedAt;
    if (isSetBack) this.#bringNearer(now);
    this.#tickedAt = now;
    const due = this.#store.due(now);
    const work = this.#retryWaiting();
    try {
      for (const row of due) {
        const admitted = this.#fire(row, now);
        if (admitted) work.push(admitted);
      }
    } catch (error) {
      work.unshift(Promise.reject(error)); // the storage failed, so the others wait for the next tick
    }
    if (isRecovered || isSetBack || due.length > 0) this.#options.publish();
    await Promise.allSettled(work);
    await Promise.all(work);
  }

  #retryWaiting(): Promise<void>[] {
    const waiting = [...this.#waiting.values()];
    this.#waiting.clear();
    return waiting.map(({ row, occurrence }) => this.#admit(row, occurrence, false));
  }

  /** While the clock was ahead, next times were moved on by it, and nothing would run until then. */
  #bringNearer(now: number): void {
    for (const row of this.#store.planned(now)) {
      const nextAt = this.#nextTime(row, now);
      if (nextAt !== null && nextAt < row.next_at!) this.#store.setNextTime(row.id, nextAt);
    }
  }

  #nextTime({ cron, time_zone: zone }: ScheduleRow, after: number): number | null {
    try {
      return nextTime(cron, zone, after);
    } catch {
      return null; // the log tells of it when the schedule is due
    }
  }

  /** Finds out how the firings went that a crash left open. Tells whether there were any. */
  recover(): boolean {
    const left = this.#store.pending().filter((it) => this.#admissions.get(it.schedule_id)?.occurrenceId !== it.id);
    for (const occurrence of left) {
      const run = this.#findRun(this.#store.row(occurrence.schedule_id), occurrence);
      if (run) this.#store.finish(occurrence.id, 'started', run.runId, null);
      else this.#skip(occurrence, 'interrupted');
    }
    return left.length > 0;
  }

  /** Runs a schedule for its owner, also one that is off. Its own times stay as they are. */
  async runNow(id: string, expectedVersion: number, requestKey: string): Promise<OccurrenceRow> {
    const localKey = `manual:${requestKey}`;
    const receipt = this.#store.occurrence(id, localKey);
    if (receipt) await this.#settle(receipt, expectedVersion);
    else await this.#startNow(id, expectedVersion, localKey);
    const occurrence = this.#store.occurrence(id, localKey);
    if (!occurrence) throw new EntryError('not_found'); // its app was deleted meanwhile
    return occurrence;
  }

  async #settle(receipt: OccurrenceRow, expectedVersion: number): Promise<void> {
    if (receipt.schedule_version !== expectedVersion) throw new EntryError('invalid_args');
    const admission = this.#admissions.get(receipt.schedule_id);
    if (admission?.occurrenceId === receipt.id) await admission.ended.catch(() => {}); // it is left open then
    if (this.recover()) this.#options.publish();
  }

  async #startNow(id: string, expectedVersion: number, localKey: string): Promise<void> {
    const row = this.#store.row(id);
    if (this.#isClosed || row.version !== expectedVersion || this.#options.obstacle(row)) {
      throw new EntryError('unavailable', 'The schedule changed or is unavailable. Reload before running.');
    }
    if (this.#admissions.has(id)) throw new EntryError('rate_limited', 'This schedule is already starting.');
    const occurrence = this.#store.claim(row, this.#options.now(), localKey);
    if (!occurrence) return;
    const ended = this.#admit(row, occurrence, true);
    this.#options.publish();
    await ended;
  }

  /** Stores what a due schedule has missed and what it starts now, moves its next time on, and starts it. */
  #fire(row: ScheduleRow, now: number): Promise<void> | null {
    if (this.#options.obstacle(row)) return null; // stays due, so that the whole gap counts as one missed firing
    const times = this.#times(row, now);
    if (!times) return null;
    const { missedAt, firing, nextAt } = times;
    const occurrence = this.#store.transaction(() => {
      if (missedAt !== null) this.#store.claim(row, missedAt, `missed:${missedAt}`, 'skipped', 'missed');
      this.#store.setNextTime(row.id, nextAt);
      return firing && this.#store.claim(row, firing.at, firing.localKey);
    });
    if (!occurrence) return null; // nothing is due any more, or the clock was set back and shows this minute again
    if (!this.#admissions.has(row.id)) return this.#admit(row, occurrence, false);
    this.#skip(occurrence, 'overlap');
    return null;
  }

  /** Null when the rule or the zone can no longer be read, as after a change of the time zone database. */
  #times(row: ScheduleRow, now: number): { missedAt: number | null; firing: Firing | null; nextAt: number } | null {
    const { cron, time_zone: zone } = row;
    const dueAt = row.next_at!;
    const minute = now - (now % MINUTE_MS);
    try {
      const missedAt = dueAt < minute ? dueAt : null;
      const at = missedAt === null ? dueAt : nextTime(cron, zone, minute - 1);
      if (at > now) return { missedAt, firing: null, nextAt: at };
      const firing = { at, localKey: `${zone}:${localMinute(at, zone)}` };
      return { missedAt, firing, nextAt: nextTime(cron, zone, at) };
    } catch {
      if (!this.#unreadable.has(row.id)) log.warn(`schedule ${row.id} is left out: its times cannot be found`);
      this.#unreadable.add(row.id);
      return null;
    }
  }

  #admit(row: ScheduleRow, occurrence: OccurrenceRow, isManual: boolean): Promise<void> {
    const ended = this.#dispatch(row, occurrence, isManual).finally(() => {
      if (this.#waiting.has(row.id)) return;
      this.#admissions.delete(row.id);
      this.#dropOldest(row.id);
      this.#options.publish();
    });
    this.#admissions.set(row.id, { occurrenceId: occurrence.id, ended });
    return ended;
  }

  #dropOldest(scheduleId: string): void {
    try {
      this.#store.dropOldest(scheduleId, this.#options.now());
    } catch (error) {
      log.warn('old firings were not dropped:', errorMessage(error)); // the next one tries it again
    }
  }

  async #dispatch(row: ScheduleRow, occurrence: OccurrenceRow, isManual: boolean): Promise<void> {
    const epoch = this.#epoch;
    const reason = () => this.#reasonAgainst(row, epoch, isManual);
    try {
      if (this.#options.now() - occurrence.at > WAIT_LIMIT_MS) return this.#skip(occurrence, 'capacity');
      if (this.#isRunning(row)) return this.#skip(occurrence, 'overlap');
      const target = targetOf(row);
      await this.#targets.check(row.app_id, target);
      const obstacle = reason();
      if (obstacle) return this.#skip(occurrence, obstacle);
      const guard = () => reason() === null;
      const key = occurrence.request_key;
      const { runId } = await this.#targets.start(row.app_id, target, key, guard, initiatorOf(row));
      this.#store.finish(occurrence.id, 'started', runId, null);
    } catch (error) {
      const run = this.#findRun(row, occurrence); // it may have been admitted all the same
      if (run) return this.#store.finish(occurrence.id, 'started', run.runId, null);
      const refusal = reason() ?? ((error instanceof EntryError && REASONS[error.code]) || 'failed');
      if (refusal === 'capacity' && !isManual) this.#waiting.set(row.id, { row, occurrence });
      else this.#skip(occurrence, refusal);
    }
  }

  /** Why a firing must no longer start anything, by what is true now. */
  #reasonAgainst(claimed: ScheduleRow, epoch: number, isManual: boolean): SkipReason | null {
    if (this.#isClosed || this.#epoch !== epoch) return 'interrupted';
    const row = this.#store.row(claimed.id);
    if (row.removed_at !== null) return 'removed';
    if (!isManual && !row.enabled) return 'paused';
    if (row.version !== claimed.version) return 'changed';
    if (!isAdmitted(this.#targets, row)) return 'denied';
    return this.#options.obstacle(row) ? 'unavailable' : null;
  }

  /** Whether the latest run of the schedule goes on. */
  #isRunning(row: ScheduleRow): boolean {
    const last = this.#store.last(row.id, true);
    if (!last?.run_id) return false;
    try {
      return isActiveRun(this.#targets.get(row.app_id, last.target_kind, last.run_id).state);
    } catch (error) {
      if (error instanceof EntryError && error.code === 'not_found') return false; // ended so long ago that it is gone
      throw error;
    }
  }

  #findRun(row: ScheduleRow, occurrence: OccurrenceRow): { runId: string } | undefined {
    return this.#targets.find(row.app_id, occurrence.target_kind, occurrence.request_key, initiatorOf(row));
  }

  #skip(occurrence: OccurrenceRow, reason: SkipReason): void {
    this.#store.finish(occurrence.id, 'skipped', null, reason);
  }
}

function initiatorOf(row: ScheduleRow): string {
  return row.creator_app_id ?? row.app_id;
}

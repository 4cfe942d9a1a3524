/*
 * Lets tests drive a real `SchedulerService` over a database in memory, with a clock they set and
 * targets whose runs are mere map entries. The service reads `world.now` through a closure, so a
 * test moves time by assigning it or with `at`, which also ticks. Switches on the targets decide
 * whether a start is refused, crashes or loses its answer. `restart` puts a new service on the
 * same database and targets, so stored rows and admitted runs outlive it.
 */
import { randomUUID } from 'node:crypto';
import Database from 'better-sqlite3-multiple-ciphers';
import type { AppDefinition, EntryTypes, ScheduledRunView, schedulesContracts } from '../../../shared/sdk/index.ts';
import { EntryError, type EntryErrorCode } from '../../registry/index.ts';
import { SCHEDULES_SCHEMA } from '../schema.ts';
import { SchedulerService } from './scheduler-service.ts';
import type { SchedulerTargets } from './scheduler-targets.ts';

type CreateRequest = EntryTypes<typeof schedulesContracts>['scheduleAdmin.create']['args'];
type ManifestSchedule = { name: string; cron: string; timeZone?: string };

/** Runs that only exist, so that a test can say how each fares. */
export class PlayedTargets implements SchedulerTargets {
  readonly runs = new Map<string, { runId: string; state: ScheduledRunView['state'] }>(); // by request key
  readonly unavailable = new Set<string>();
  /** Happens once, while the scheduler waits for a check. */
  meanwhile: () => unknown = () => {};
  /**
   * Applies to each start until it is set back to null. The value `crash` throws a plain `Error`,
   * the others an `EntryError` with that code.
   */
  refusal: EntryErrorCode | 'crash' | null = null;
  /** The run is admitted, and the answer gets lost. */
  losesReply = false;
  admits = true;

  available(appId: string) {
    return !this.unavailable.has(appId);
  }

  admission() {
    return this.admits;
  }

  async models() {
    return { connections: [] };
  }

  async check() {
    // The hook is taken out before it runs, so a check that it sets off itself does not run it
    // again.
    const happens = this.meanwhile;
    this.meanwhile = () => {};
    await happens();
  }

  async start(_appId: string, _target: unknown, requestKey: string, guard: () => boolean) {
    // Both refusals come before the run is stored, so a refused start leaves nothing for `find`.
    if (!guard()) throw new EntryError('unavailable');
    if (this.refusal) throw this.refusal === 'crash' ? new Error('broken') : new EntryError(this.refusal);
    const run = { runId: randomUUID(), state: 'running' as const };
    // Stored before the answer can get lost: `start` then rejects, yet `find` returns the run
    // under the same key.
    this.runs.set(requestKey, run);
    if (this.losesReply) throw new Error('lost');
    return { runId: run.runId };
  }

  find(_appId: string, _kind: string, requestKey: string) {
    return this.runs.get(requestKey);
  }

  get(_appId: string, _kind: string, runId: string): ScheduledRunView {
    const run = [...this.runs.values()].find((it) => it.runId === runId);
    if (!run) throw new EntryError('not_found');
    return { kind: 'script', runId, state: run.state, result: null, error: null } as ScheduledRunView;
  }

  end(): void {
    // Ends the runs that exist now; one started later is running again.
    for (const run of this.runs.values()) run.state = 'completed';
  }
}

/** A scheduler over a database in memory, with a clock that the test sets. */
export function createWorld(time: string) {
  const db = new Database(':memory:').exec(SCHEDULES_SCHEMA);
  db.pragma('foreign_keys = ON');
  const targets = new PlayedTargets();
  // `world` is declared further down, which works because the closure reads it only when a service
  // asks for the time, and the first service is opened after the assignment.
  const open = () => new SchedulerService(db, targets, () => world.now, 'Europe/Berlin');
  const world = {
    db,
    targets,
    now: Date.parse(time),
    service: undefined as unknown as SchedulerService,
    /** As after a crash: nothing was closed. */
    restart() {
      world.service = open();
      // App and revision match the defaults of `request`, so a schedule made with those finds its
      // target.
      world.service.register(definition('news'), 'r1');
    },
    async at(later: string) {
      world.now = Date.parse(later);
      await world.service.tick();
    },
    async enabled(cron: string, rest: Partial<CreateRequest> = {}) {
      const { id } = await world.service.create(request({ cron, ...rest }));
      return world.service.setEnabled(id, true, 1);
    },
    /** Skipped firings of every schedule, one in each minute from now on, with the ids 1, 2 and so on. */
    addHistory(count: number) {
      // From 08:00, a count of 3 gives 08:01, 08:02 and 08:03. The bare number is the primary key
      // and the request key, so this fits a world with one schedule and can be called once in it.
      db.prepare(`
        WITH RECURSIVE number(n) AS (SELECT 1 UNION ALL SELECT n + 1 FROM number WHERE n < ?)
        INSERT INTO schedule_occurrences (id, schedule_id, at, local_key, request_key, state, schedule_version,
          definition_revision, target_kind, script, cron, time_zone)
        SELECT n, id, ? + n * 60000, n, n, 'skipped', 1, 'r1', 'script', script, cron, time_zone
        FROM app_schedules, number`).run(count, world.now);
    },
    /** Oldest first, as "at state reason". */
    firings(id: string) {
      // Reads at most 100 firings. The time is the UTC hour and minute, and a reason stands in
      // place of the state: a skipped firing without one reads "10:15 skipped".
      const { occurrences } = world.service.get(id, undefined, 100);
      return occurrences
        .reverse()
        .map(({ at, state, reason }) => `${new Date(at).toISOString().slice(11, 16)} ${reason ?? state}`);
    },
  };
  world.restart();
  return world;
}

/**
 * Each call draws a fresh request key. A test that repeats a request passes its own key, as `rest`
 * is spread last.
 */
export function request(rest: Partial<CreateRequest> = {}): CreateRequest {
  return {
    appId: 'news',
    definitionRevision: 'r1',
    name: 'Morning',
    cron: '* * * * *',
    timeZone: 'UTC',
    target: { kind: 'script', script: 'collect', input: { days: 1 } },
    requestKey: randomUUID(),
    ...rest,
  };
}

/**
 * `days` is optional, so the empty input of the manifest schedules fits, while `days: 10` or an
 * unknown key does not. A schedule's own time zone replaces `local`, but its script and input are
 * fixed here.
 */
export function definition(id: string, schedules: ManifestSchedule[] = []): AppDefinition {
  const inputSchema = {
    type: 'object' as const,
    properties: { days: { type: 'number' as const, minimum: 1, maximum: 9 } },
    required: [],
    additionalProperties: false as const,
  };
  return {
    formatVersion: 2,
    id,
    name: `App ${id}`,
    actions: [],
    profiles: [{ name: 'main', instructions: '', tools: [], thinkingLevel: 'off', piiPolicy: 'redact' }],
    collections: [],
    views: [],
    scripts: [{ name: 'collect', entry: 'collect.js', inputSchema, resultSchema: inputSchema }],
    schedules: schedules.map((it) => ({ timeZone: 'local', ...it, script: 'collect', input: {} })),
  };
}

import { randomUUID } from 'node:crypto';
import { type Connection, keptStatement, transaction } from '../../db/index.ts';
import { EntryError } from '../../registry/index.ts';
import type { OccurrenceRow, ScheduleRow } from './schedule-rows.ts';

export interface SchedulePage {
  appId?: string | undefined;
  creatorAppId?: string | undefined;
  /** The id after which the page begins. */
  cursor?: string | undefined;
  /** Retired ones too. */
  includeRemoved?: boolean | undefined;
}

const KEPT_FIRINGS = 10_000; // of each schedule: a week of one that fires each minute
/** However many they are: an hour that the clocks show twice must find those of its first pass. */
const KEPT_MS = 25 * 3_600_000;
const DROPPED_AT_ONCE = 20; // firings, which takes some milliseconds
const PURGED_AT_ONCE = 50;

const SCHEDULE_COLUMNS: readonly (keyof ScheduleRow)[] = [
  'id',
  'app_id',
  'creator_app_id',
  'app_name',
  'name',
  'cron',
  'time_zone',
  'definition_revision',
  'delivery_revision',
  'source',
  'manifest_key',
  'user_modified',
  'version',
  'removed_at',
  'create_key',
  'create_fingerprint',
  'enabled',
  'next_at',
  'retired',
  'target_kind',
  'script',
  'input_json',
  'profile',
  'model',
  'message',
];

const PUT = `INSERT INTO app_schedules (${SCHEDULE_COLUMNS.join()})
  VALUES (${SCHEDULE_COLUMNS.map((column) => `@${column}`).join()})
  ON CONFLICT (id) DO UPDATE SET
    ${SCHEDULE_COLUMNS.filter((column) => column !== 'id').map((column) => `${column} = excluded.${column}`)}`;

/** The schedules of all apps and their firings. */
export class ScheduleStore {
  readonly #db: Connection;

  constructor(db: Connection) {
    this.#db = db;
  }

  transaction<Result>(change: () => Result): Result {
    return transaction(this.#db, change);
  }

  /** Also a removed one. */
  row(id: string): ScheduleRow {
    const row = this.#get<ScheduleRow>('SELECT * FROM app_schedules WHERE id = ?', id);
    if (!row) throw new EntryError('not_found');
    return row;
  }

  receipt(key: string): ScheduleRow | undefined {
    return this.#get('SELECT * FROM app_schedules WHERE create_key = ?', key);
  }

  /** Also those that are removed or retired. */
  appRows(appId: string): ScheduleRow[] {
    return this.#all('SELECT * FROM app_schedules WHERE app_id = ?', appId);
  }

  /** Of the app, without those that are removed or retired. */
  countLive(appId: string): number {
    const sql = 'SELECT count(*) AS count FROM app_schedules WHERE app_id = ? AND retired = 0 AND removed_at IS NULL';
    return this.#get<{ count: number }>(sql, appId)!.count;
  }

  page({ appId, creatorAppId, cursor = '', includeRemoved = false }: SchedulePage, limit: number): ScheduleRow[] {
    return this.#all(
      `SELECT * FROM app_schedules
        WHERE id > ? AND (? OR (retired = 0 AND removed_at IS NULL))
          AND app_id = coalesce(?, app_id) AND (? IS NULL OR creator_app_id = ?)
        ORDER BY id LIMIT ?`,
      cursor,
      Number(includeRemoved),
      appId ?? null,
      creatorAppId ?? null,
      creatorAppId ?? null,
      limit,
    );
  }

  due(now: number): ScheduleRow[] {
    return this.#all(
      `SELECT * FROM app_schedules
        WHERE enabled = 1 AND retired = 0 AND removed_at IS NULL AND next_at <= ?
        ORDER BY next_at, id`,
      now,
    );
  }

  /** Those that are on and not due yet. */
  planned(now: number): ScheduleRow[] {
    return this.#all('SELECT * FROM app_schedules WHERE enabled = 1 AND next_at > ?', now);
  }

  put(row: ScheduleRow): void {
    this.#db.prepare<ScheduleRow>(PUT).run(row);
  }

  setNextTime(id: string, nextAt: number): void {
    this.#run('UPDATE app_schedules SET next_at = ? WHERE id = ?', nextAt, id);
  }

  pauseApp(appId: string): void {
    this.#run(
      'UPDATE app_schedules SET enabled = 0, next_at = NULL, version = version + 1 WHERE app_id = ? AND enabled = 1',
      appId,
    );
  }

  replaceModel(from: string, to: string): void {
    this.#run('UPDATE app_schedules SET model = ?, version = version + 1 WHERE model = ?', to, from);
  }

  /**
   * Deletes the schedules of the app and those that it made for others, once none of their firings is left. Until then it
   * deletes some of these and answers false: deleting those of a year takes a minute.
   */
  purgeSome(appId: string): boolean {
    const ofApp = 'FROM app_schedules WHERE app_id = @appId OR creator_app_id = @appId';
    return this.transaction(() => {
      const { changes } = this.#run(
        `DELETE FROM schedule_occurrences WHERE rowid IN (
          SELECT rowid FROM schedule_occurrences WHERE schedule_id IN (SELECT id ${ofApp}) LIMIT ${PURGED_AT_ONCE})`,
        { appId },
      );
      if (changes === PURGED_AT_ONCE) return false;
      this.#run(`DELETE ${ofApp}`, { appId });
      return true;
    });
  }

  /**
   * Stores a firing of the schedule as the caller read it, or gives nothing when there is one under this key. A pending
   * one is the receipt that comes before the start of a run.
   */
  claim(
    row: ScheduleRow,
    at: number,
    localKey: string,
    state: OccurrenceRow['state'] = 'pending',
    reason: string | null = null,
  ): OccurrenceRow | undefined {
    // In a transaction, since a statement that returns rows does not tell when its own commit fails.
    return this.transaction(() =>
      this.#get(
        `INSERT INTO schedule_occurrences (id, schedule_id, at, local_key, request_key, state, reason, schedule_version,
          definition_revision, target_kind, script, profile, model, cron, time_zone)
        VALUES (?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?)
        ON CONFLICT (schedule_id, local_key) DO NOTHING RETURNING *`,
        randomUUID(),
        row.id,
        at,
        localKey,
        randomUUID(),
        state,
        reason,
        row.version,
        row.definition_revision,
        row.target_kind,
        row.script,
        row.profile,
        row.model,
        row.cron,
        row.time_zone,
      ),
    );
  }

  finish(occurrenceId: string, state: 'started' | 'skipped', runId: string | null, reason: string | null): void {
    this.#run(
      'UPDATE schedule_occurrences SET state = ?, run_id = ?, reason = ? WHERE id = ?',
      state,
      runId,
      reason,
      occurrenceId,
    );
  }

  /**
   * Drops some of the oldest firings of a schedule that has many. Those left open stay, and so does the latest that
   * started a run: that may still go on.
   */
  dropOldest(scheduleId: string, now: number): void {
    this.#run(
      `DELETE FROM schedule_occurrences WHERE rowid IN (
        SELECT rowid FROM schedule_occurrences
          WHERE schedule_id = @scheduleId AND state <> 'pending' AND id IS NOT @runningId AND at < min(@keptFrom, (
            SELECT at FROM schedule_occurrences WHERE schedule_id = @scheduleId
              ORDER BY at DESC LIMIT 1 OFFSET ${KEPT_FIRINGS - 1}))
          ORDER BY at LIMIT ${DROPPED_AT_ONCE})`,
      { scheduleId, runningId: this.last(scheduleId, true)?.id ?? null, keptFrom: now - KEPT_MS },
    );
  }

  pending(): OccurrenceRow[] {
    return this.#all("SELECT * FROM schedule_occurrences WHERE state = 'pending'");
  }

  occurrence(scheduleId: string, localKey: string): OccurrenceRow | undefined {
    return this.#get(
      'SELECT * FROM schedule_occurrences WHERE schedule_id = ? AND local_key = ?',
      scheduleId,
      localKey,
    );
  }

  /** The latest firing, or the latest that started a run. */
  last(scheduleId: string, isLinked = false): OccurrenceRow | undefined {
    return this.#get(
      `SELECT * FROM schedule_occurrences WHERE schedule_id = ? ${isLinked ? 'AND run_id IS NOT NULL' : ''}
        ORDER BY at DESC LIMIT 1`,
      scheduleId,
    );
  }

  ofRun(scheduleId: string, runId: string): OccurrenceRow | undefined {
    return this.#get('SELECT * FROM schedule_occurrences WHERE schedule_id = ? AND run_id = ?', scheduleId, runId);
  }

  /** Newest first. */
  history(scheduleId: string, before: number, limit: number): OccurrenceRow[] {
    return this.#all(
      'SELECT * FROM schedule_occurrences WHERE schedule_id = ? AND at < ? ORDER BY at DESC LIMIT ?',
      scheduleId,
      before,
      limit,
    );
  }

  #get<Row>(sql: string, ...values: unknown[]): Row | undefined {
    return keptStatement<unknown[], Row>(this.#db, sql).get(...values);
  }

  #all<Row>(sql: string, ...values: unknown[]): Row[] {
    return keptStatement<unknown[], Row>(this.#db, sql).all(...values);
  }

  #run(sql: string, ...values: unknown[]) {
    return keptStatement(this.#db, sql).run(...values);
  }
}

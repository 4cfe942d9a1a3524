/*
 * Keeps script runs and the receipts of their requests in two SQLite tables. `admit` stores a
 * queued run, `update` and `setProgress` change it while it is active, and conditions in the SQL
 * keep a run that has ended as it is. A receipt ties a request key of an app to one run, so a
 * repeated request finds that run again. Limits are checked on admission, but admission drops
 * nothing: old runs go through `dropOldest`, which a caller or `interrupt` must call. Listings
 * give summaries without results, and `get` adds the result.
 */
import { createHmac, randomUUID } from 'node:crypto';
import { parseList } from '../../../shared/parse-list.ts';
import {
  canonicalJson,
  type ScalarRecord,
  type ScriptProgress,
  type ScriptRunSummary,
  type ScriptRunView,
} from '../../../shared/sdk/index.ts';
import { type Connection, keptStatement, transaction } from '../../db/index.ts';
import { EntryError } from '../../registry/index.ts';
import { IS_ACTIVE } from '../schema.ts';

export type ScriptRunState = ScriptRunSummary['state'];
export type ScriptError = NonNullable<ScriptRunSummary['error']>;

/**
 * Without `appId` the query covers the runs of all apps.
 */
export interface RecentQuery {
  appId?: string;
  /** Of the last run that the caller has. */
  before?: readonly [updatedAt: number, runId: string];
  limit: number;
}

/**
 * A row as SQLite returns it: `progress` is JSON text, and `cleanup_error` is 0 or 1 for want of a
 * boolean type.
 */
interface SummaryRow {
  id: string;
  app_id: string;
  initiator_app_id: string | null;
  script: string;
  definition_revision: string;
  state: ScriptRunState;
  revision: number;
  created_at: number;
  updated_at: number;
  deadline_at: number;
  error: ScriptError | null;
  cleanup_error: 0 | 1;
  progress: string | null;
}

/**
 * The result stands apart so that listings need not load it.
 */
interface RunRow extends SummaryRow {
  result: string | null;
}

/**
 * Counted over all apps. Runs that are finishing or cancelling count as well.
 */
const MAX_ACTIVE_RUNS = 8;
const MAX_ACTIVE_RUNS_OF_APP = 1;
/**
 * Active and ended runs together. At this number `admit` refuses new requests until some runs are
 * dropped.
 */
const MAX_RUNS_OF_APP = 10_000;
/** Fewer than an app may have, so that it never gets there. */
const KEPT_RUNS_OF_APP = 9_000;
/**
 * Enforced by `list`; `newest` and `recent` take their limit as it is given.
 */
const MAX_PAGE = 100;
/**
 * A position that sorts after the stored runs, so the first page of `recent` can use the same
 * comparison as the later ones.
 */
const AFTER_EVERY_RUN = [Number.MAX_SAFE_INTEGER, '\uffff'] as const;

const SUMMARY = `id, app_id, initiator_app_id, script, definition_revision, state, revision, created_at, updated_at,
  deadline_at, error, cleanup_error, progress`;
// By the order in which they were stored: the clock may have been set back since.
const OLDEST_ENDED = `SELECT id FROM app_script_runs WHERE app_id = ? AND NOT ${IS_ACTIVE} ORDER BY rowid LIMIT ?`;

/** The runs of scripts, and the receipts of the requests that started them. It judges whether a run has ended. */
export class ScriptStore {
  readonly #db: Connection;
  readonly #key: Uint8Array;

  constructor(db: Connection, key: Uint8Array) {
    this.#db = db;
    this.#key = key;
  }

  /** Ends what the previous process left open. */
  interrupt(): void {
    // All active states end alike. A result or cleanup error is cleared, while the progress stays
    // as last reported.
    this.#db
      .prepare(`
        UPDATE app_script_runs SET state = 'interrupted', error = 'interrupted', result = NULL, cleanup_error = 0,
          revision = revision + 1, updated_at = ?
        WHERE ${IS_ACTIVE}`)
      .run(Date.now());
    const full = this.#db
      .prepare<[number], string>('SELECT app_id FROM app_script_runs GROUP BY app_id HAVING count(*) > ?')
      .pluck();
    // Must follow the update: a run still active would not count towards the surplus, and the app
    // could be left with more than 9,000 ended runs.
    for (const appId of full.all(KEPT_RUNS_OF_APP)) this.dropOldest(appId);
  }

  /** Drops the oldest ended runs of an app that has many, with their receipts. */
  dropOldest(appId: string): void {
    // Only ended runs can be dropped, so active ones do not count. With 9,003 runs of which one is
    // active, the surplus is 2.
    const surplus = this.#count(appId) - this.#activeApps().filter((id) => id === appId).length - KEPT_RUNS_OF_APP;
    if (surplus <= 0) return;
    transaction(this.#db, () => {
      // Receipts go first, for two reasons: they refer to the runs, and both statements look up
      // the oldest runs anew. If the runs were deleted first, the second lookup would find the
      // next oldest ones.
      this.#db.prepare(`DELETE FROM app_script_receipts WHERE run_id IN (${OLDEST_ENDED})`).run(appId, surplus);
      this.#db.prepare(`DELETE FROM app_script_runs WHERE id IN (${OLDEST_ENDED})`).run(appId, surplus);
    });
  }

  /**
   * Removes active runs too. Receipts go first because they refer to the runs; afterwards a
   * request key used before counts as new.
   */
  deleteApp(appId: string): void {
    transaction(this.#db, () => {
      this.#db.prepare('DELETE FROM app_script_receipts WHERE app_id = ?').run(appId);
      this.#db.prepare('DELETE FROM app_script_runs WHERE app_id = ?').run(appId);
    });
  }

  /** The fingerprint of what a request asks for. */
  digest(script: string, input: ScalarRecord, definitionRevision: string): string {
    // The definition revision is part of the text, so the same input under another revision has
    // another fingerprint and cannot reuse the old request key.
    return keyedDigest(this.#key, canonicalJson({ script, input, definitionRevision }));
  }

  /**
   * Looks by key alone and compares no fingerprint, unlike `retry`. Gives `undefined` when the key
   * is unknown or its run has been dropped.
   */
  findRequest(appId: string, receiptKey: string): { runId: string } | undefined {
    const receipt = this.#receipt(appId, receiptKey);
    return receipt && { runId: receipt.run_id };
  }

  /** The run of a request that was admitted before. */
  retry(appId: string, receiptKey: string, fingerprint: string): { runId: string } | undefined {
    const receipt = this.#receipt(appId, receiptKey);
    // A key that comes back with other contents is an error; giving the earlier run would answer a
    // different request.
    if (receipt && receipt.fingerprint !== fingerprint) throw new EntryError('invalid_args');
    return receipt && { runId: receipt.run_id };
  }

  /** Stores a run with its receipt, or gives the run of the same request. */
  admit(
    appId: string,
    script: string,
    definitionRevision: string,
    receiptKey: string,
    fingerprint: string,
    { deadlineMs, initiatorAppId }: { deadlineMs: number; initiatorAppId: string },
  ): { runId: string } {
    // Lookup, limits and both inserts share one transaction, so a failed insert leaves neither a
    // run without a receipt nor the reverse.
    return transaction(this.#db, () => {
      // Comes before the limits, so that a repeated request gets its run even when the app may
      // start nothing new.
      const earlier = this.retry(appId, receiptKey, fingerprint);
      if (earlier) return earlier;
      this.#checkLimits(appId);
      const runId = randomUUID();
      const now = Date.now();
      // Revision, cleanup error and progress take their defaults from the schema. The deadline is
      // only stored; nothing in this class acts on it.
      this.#db
        .prepare(`INSERT INTO app_script_runs (id, app_id, initiator_app_id, script, definition_revision, state,
          created_at, updated_at, deadline_at) VALUES (?, ?, ?, ?, ?, 'queued', ?, ?, ?)`)
        .run(runId, appId, initiatorAppId, script, definitionRevision, now, now, now + deadlineMs);
      // Needs the run to be there, because the receipt refers to it. The values follow the column
      // order of the table, as no names are given.
      this.#db
        .prepare('INSERT INTO app_script_receipts VALUES (?, ?, ?, ?)')
        .run(appId, receiptKey, fingerprint, runId);
      return { runId };
    });
  }

  get(appId: string, runId: string): ScriptRunView {
    const sql = 'SELECT * FROM app_script_runs WHERE id = ? AND app_id = ?';
    const row = keptStatement<[string, string], RunRow>(this.#db, sql).get(runId, appId);
    // The query asks for the app as well, so a run of another app looks the same as one that does
    // not exist.
    if (!row) throw new EntryError('not_found');
    return { ...toSummary(row), result: row.result === null ? null : JSON.parse(row.result) };
  }

  /** Changes a run that has not ended yet. */
  update(
    appId: string,
    runId: string,
    state: ScriptRunState,
    result: ScalarRecord | null = null,
    error: ScriptError | null = null,
    cleanupError = false,
  ): void {
    // A run that has ended matches no row, so a late update does nothing and raises no error.
    // Result, error and cleanup error are all written each time: leaving one out resets it.
    const sql = `
      UPDATE app_script_runs
      SET state = ?, result = ?, error = ?, cleanup_error = ?, revision = revision + 1, updated_at = ?
      WHERE id = ? AND app_id = ? AND ${IS_ACTIVE}`;
    // `null` stays a database null and does not become the text `null`. An empty record is stored
    // as `{}`.
    const resultText = result && JSON.stringify(result);
    keptStatement(this.#db, sql).run(state, resultText, error, cleanupError ? 1 : 0, Date.now(), runId, appId);
  }

  /** The active runs of all apps, the oldest first. */
  active(): ScriptRunSummary[] {
    // The order matches the columns of the index on active runs, so SQLite needs no separate sort.
    const sql = `SELECT ${SUMMARY} FROM app_script_runs WHERE ${IS_ACTIVE} ORDER BY created_at, id`;
    return keptStatement<[], SummaryRow>(this.#db, sql).all().map(toSummary);
  }

  /**
   * Uses the same notion of active as the limits: an app whose run is still finishing or
   * cancelling is busy.
   */
  busy(appId: string): boolean {
    return this.#activeApps().includes(appId);
  }

  /**
   * Accepts fewer states than `update`: once a run is finishing or cancelling, progress that
   * arrives late is ignored and the revision stays.
   */
  setProgress(appId: string, runId: string, progress: ScriptProgress): void {
    const sql = `UPDATE app_script_runs SET progress = ?, revision = revision + 1, updated_at = ?
      WHERE id = ? AND app_id = ? AND state IN ('queued', 'running')`;
    keptStatement(this.#db, sql).run(JSON.stringify(progress), Date.now(), runId, appId);
  }

  /**
   * For callers that know only the run id. Gives `null` when there is no such run, also after it
   * was dropped.
   */
  appOf(runId: string): string | null {
    const find = this.#db.prepare<[string], string>('SELECT app_id FROM app_script_runs WHERE id = ?').pluck();
    return find.get(runId) ?? null;
  }

  /** Runs of every state, the last changed first. */
  recent({ appId, before, limit }: RecentQuery): ScriptRunSummary[] {
    // Pages continue from the time and id of the last run. The id decides between equal times, so
    // runs changed in the same millisecond are neither repeated nor skipped.
    const [time, runId] = before ?? AFTER_EVERY_RUN;
    return this.#db
      .prepare<unknown[], SummaryRow>(`
        SELECT ${SUMMARY} FROM app_script_runs
        WHERE (updated_at, id) < (@time, @runId) AND (@appId IS NULL OR app_id = @appId)
        ORDER BY updated_at DESC, id DESC LIMIT @limit`)
      .all({ time, runId, appId: appId ?? null, limit })
      .map(toSummary);
  }

  /** One page of an app's runs, the oldest first: all of them, or those that one app started. */
  list(
    appId: string,
    cursor?: string,
    limit = 20,
    initiatorAppId: string | null = null,
  ): { runs: ScriptRunSummary[]; nextCursor: string | null } {
    // The check matters to the query too, since SQLite reads a negative LIMIT as no limit.
    if (!Number.isInteger(limit) || limit < 1 || limit > MAX_PAGE) throw new EntryError('invalid_args');
    // Without a cursor the position is before every run, as clock times are not negative.
    const [time, runId] = cursor === undefined ? [-1, ''] : readCursor(cursor, appId, initiatorAppId);
    const rows = this.#db
      .prepare<unknown[], SummaryRow>(`
        SELECT ${SUMMARY} FROM app_script_runs
        WHERE app_id = @appId AND (created_at, id) > (@time, @runId)
          AND (@initiatorAppId IS NULL OR initiator_app_id = @initiatorAppId)
        ORDER BY created_at, id LIMIT @limit`)
      .all({ appId, time, runId, initiatorAppId, limit: limit + 1 });
    // The query asked for one row more than the page holds. With a limit of 20, a 21st row shows
    // that another page follows, and it is cut off here.
    const runs = rows.slice(0, limit).map(toSummary);
    // The cursor names the last run given out, not the extra row: the comparison is strict, so the
    // next page begins with that extra row.
    const last = rows.length > limit ? runs.at(-1) : undefined;
    return { runs, nextCursor: last ? writeCursor(last, initiatorAppId) : null };
  }

  /** One page of the runs of one script, the newest first. Its cursor is the last run of the page before. */
  newest(
    appId: string,
    script: string,
    cursor?: string,
    limit = 20,
  ): { runs: ScriptRunSummary[]; nextCursor: string | null } {
    // The cursor is a bare run id whose time is looked up in the table. If that run has been
    // dropped since, the comparison matches nothing and the page is empty.
    const older =
      cursor === undefined
        ? ''
        : `AND (created_at, id) < (SELECT created_at, id FROM app_script_runs WHERE id = @cursor)`;
    const rows = this.#db
      .prepare<unknown[], SummaryRow>(`
        SELECT ${SUMMARY} FROM app_script_runs WHERE app_id = @appId AND script = @script ${older}
        ORDER BY created_at DESC, id DESC LIMIT @limit`)
      .all({ appId, script, limit: limit + 1, ...(cursor !== undefined && { cursor }) });
    const runs = rows.slice(0, limit).map(toSummary);
    // Needs a limit of at least 1, so that `runs` has a last element whenever an extra row was
    // found.
    return { runs, nextCursor: rows.length > limit ? runs.at(-1)!.runId : null };
  }

  #receipt(appId: string, receiptKey: string): { fingerprint: string; run_id: string } | undefined {
    const sql = 'SELECT fingerprint, run_id FROM app_script_receipts WHERE app_id = ? AND request_key = ?';
    return keptStatement<[string, string], { fingerprint: string; run_id: string }>(this.#db, sql).get(
      appId,
      receiptKey,
    );
  }

  /**
   * Called inside the transaction of `admit`, before the insert, so the limits count the runs
   * already there: with seven active an eighth may start, with eight the next is refused.
   */
  #checkLimits(appId: string): void {
    const active = this.#activeApps();
    const isFull =
      active.length >= MAX_ACTIVE_RUNS ||
      active.filter((id) => id === appId).length >= MAX_ACTIVE_RUNS_OF_APP ||
      this.#count(appId) >= MAX_RUNS_OF_APP;
    if (isFull) throw new EntryError('rate_limited');
  }

  /** The app of each active run. */
  #activeApps(): string[] {
    // An app appears once for each of its active runs, which lets callers count its entries.
    const sql = `SELECT app_id FROM app_script_runs WHERE ${IS_ACTIVE}`;
    return keptStatement<[], SummaryRow>(this.#db, sql)
      .all()
      .map((row) => row.app_id);
  }

  #count(appId: string): number {
    const sql = 'SELECT count(*) AS count FROM app_script_runs WHERE app_id = ?';
    return keptStatement<[string], { count: number }>(this.#db, sql).get(appId)!.count;
  }
}

/**
 * HMAC-SHA-256 as hexadecimal text. A different key changes every digest, so fingerprints stored
 * under the old one would no longer match.
 */
export function keyedDigest(key: Uint8Array, text: string): string {
  return createHmac('sha256', key).update(text).digest('hex');
}

/**
 * The store knows neither child runs nor interactions, so both lists start empty for others to
 * fill. Progress is left out, not set to `null`, when there is none.
 */
function toSummary(row: SummaryRow): ScriptRunSummary {
  return {
    runId: row.id,
    appId: row.app_id,
    initiatorAppId: row.initiator_app_id,
    script: row.script,
    definitionRevision: row.definition_revision,
    state: row.state,
    revision: row.revision,
    createdAt: row.created_at,
    updatedAt: row.updated_at,
    deadlineAt: row.deadline_at,
    childRunIds: [],
    pendingInteractions: [],
    error: row.error,
    cleanupError: row.cleanup_error === 1,
    ...(row.progress !== null && { progress: JSON.parse(row.progress) }),
  };
}

/**
 * Holds the app and the initiator besides the position, which lets `readCursor` refuse it for any
 * other listing.
 */
function writeCursor({ appId, createdAt, runId }: ScriptRunSummary, initiatorAppId: string | null): string {
  return Buffer.from(JSON.stringify([appId, createdAt, runId, initiatorAppId])).toString('base64url');
}

/** A cursor serves only the listing for which it was made. */
function readCursor(cursor: string, appId: string, initiatorAppId: string | null): [createdAt: number, runId: string] {
  // Decoding base64 does not throw on malformed text, so a broken cursor has to be caught by the
  // checks below.
  const [owner, time, runId, initiator, ...rest] = parseList(Buffer.from(cursor, 'base64url').toString());
  const isOwn = owner === appId && initiator === initiatorAppId && rest.length === 0;
  // Time and id go into the query as a position, so their types are checked even when the owner
  // matches.
  if (!isOwn || typeof time !== 'number' || !Number.isFinite(time) || typeof runId !== 'string') {
    throw new EntryError('invalid_args');
  }
  return [time, runId];
}

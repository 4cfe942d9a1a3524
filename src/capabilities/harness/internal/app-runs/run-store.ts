/*
 * Keeps app sessions and their runs in SQLite, along with receipts, parent scripts, marks of known
 * values and unread messages. A run enters through `admit`, which checks and stores it in one
 * transaction, is changed by `update` while it is queued or running, and is then final. Readers
 * get snapshots that join a run with its session. Methods that take an app id treat a row of
 * another app as missing, while those that take only a session or run id leave that check to their
 * caller. `interrupt` belongs before the first admission of a process.
 */
import { createHmac, randomUUID } from 'node:crypto';
import { type Connection, clearTableInSteps, keptStatement, transaction } from '../../../../platform/db/index.ts';
import { EntryError } from '../../../../platform/registry/index.ts';
import { parseList } from '../../../../shared/parse-list.ts';
import type { AppDefinition, RunSnapshot, SessionSnapshot } from '../../../../shared/sdk/index.ts';
import type { AgentSessionId, AppRunId, AppSessionId, ParentRunId } from '../ids.ts';
import { active, type RunState } from '../run-state.ts';

export type RunOperation = 'start' | 'continue';

export interface RunReceipt {
  sessionId: AppSessionId;
  runId: AppRunId;
}

/** A run that is to be admitted. */
export interface Admission {
  appId: string;
  operation: RunOperation;
  /**
   * Names the request within its app and operation; the same key again gives the first receipt and
   * stores nothing.
   */
  requestKey: string;
  /**
   * Stands for the input of the request, so that a reused key with other input is noticed.
   */
  fingerprint: string;
  /** Stored with a new session, and with a continued one that refreshes. */
  profile: AppDefinition['profiles'][number];
  /**
   * Stored and replaced together with the profile, so the two belong to the same state of the app.
   */
  definitionRevision: string;
  /**
   * Has no effect on a new session, which stores the profile in any case.
   */
  refresh: boolean;
  /** The session to continue. */
  appSessionId?: AppSessionId | undefined;
  model: string;
  message: string;
  /** Marks of the private values that the app knows. */
  knownValues: Iterable<string>;
  /** The script run that asks for this one. */
  parent?: { id: ParentRunId; isLive(): boolean } | undefined;
  /**
   * Called inside the transaction and before receipts are looked up, so it can refuse a repeated
   * request too.
   */
  admissionGuard?: (() => boolean) | undefined;
}

export interface SessionRow {
  id: AppSessionId;
  app_id: string;
  profile: string;
  profile_snapshot: string;
  definition_revision: string;
  /**
   * Null until `bindSession` has been called.
   */
  runtime_session_id: AgentSessionId | null;
  created_at: number;
}

/**
 * The names match the column aliases in `recent`, whose rows are returned as they are.
 */
export interface RecentRun extends RunReceipt {
  appId: string;
  profile: string;
  state: RunState;
  createdAt: number;
  updatedAt: number;
}

interface RunRow {
  id: AppRunId;
  session_id: AppSessionId;
  app_id: string;
  model: string;
  state: RunState;
  output: string;
  revision: number;
  partial: 0 | 1;
  error: string | null;
  created_at: number;
  updated_at: number;
  profile: string;
  /**
   * Belongs to the session, not the run, so after a refresh the older runs of that session show
   * the new revision too.
   */
  definition_revision: string;
}

/**
 * Both limits on active runs count queued and running ones; this one spans all apps.
 */
const MAX_ACTIVE_RUNS = 32;
const MAX_ACTIVE_RUNS_OF_APP = 4;
/**
 * Counts ended children too, so it bounds what one script run can start in total, not at once.
 */
const MAX_CHILDREN = 32;
const MAX_PAGE = 100;
/**
 * The place to start from when `recent` gets no `before`: later than any real time, so the strict
 * comparison leaves no run out.
 */
const AFTER_EVERY_RUN = [Number.MAX_SAFE_INTEGER, '\uffff'] as const;

/**
 * Put into queries as text. In SQLite NOT binds more weakly than IN, so `NOT` before it negates
 * the whole condition.
 */
const ACTIVE = "state IN ('queued', 'running')";
const SELECT_RUN = `
  SELECT run.id, session_id, run.app_id, model, state, output, revision, partial, error, run.created_at, updated_at,
    profile, definition_revision
  FROM app_harness_runs AS run JOIN app_harness_sessions AS session ON session.id = session_id`;

/** The public state of app sessions and their runs. */
export class RunStore {
  readonly #db: Connection;
  readonly #key: Buffer;

  constructor(db: Connection, key: Buffer) {
    this.#db = db;
    this.#key = key;
  }

  /**
   * The order of the properties counts, since JSON keeps it: `{a, b}` and `{b, a}` give different
   * results. The key must stay the same as long as receipts are kept, or a repeated request would
   * look like different input.
   */
  fingerprint(input: Record<string, unknown>): string {
    return createHmac('sha256', this.#key).update(JSON.stringify(input)).digest('hex');
  }

  /** The receipt of a request that was admitted before. */
  retry(appId: string, operation: RunOperation, requestKey: string, fingerprint: string): RunReceipt | undefined {
    const receipt = this.#receipt(appId, operation, requestKey);
    if (!receipt) return undefined;
    if (receipt.fingerprint !== fingerprint) {
      throw new EntryError('invalid_args', 'The request key has different input.');
    }
    return { sessionId: receipt.sessionId, runId: receipt.runId };
  }

  /**
   * Looks only among requests to start, and compares no fingerprint; the key of a continued
   * session's request is not found here.
   */
  findRequest(appId: string, requestKey: string): RunReceipt | undefined {
    const receipt = this.#receipt(appId, 'start', requestKey);
    return receipt && { sessionId: receipt.sessionId, runId: receipt.runId };
  }

  /**
   * A session of another app gives the same `not_found` as one that does not exist, so the caller
   * learns nothing about it.
   */
  session(appId: string, appSessionId: AppSessionId): SessionRow {
    const row = this.#db
      .prepare<[AppSessionId, string], SessionRow>('SELECT * FROM app_harness_sessions WHERE id = ? AND app_id = ?')
      .get(appSessionId, appId);
    return found(row);
  }

  input(appId: string, appRunId: AppRunId): string {
    const message = this.#db
      .prepare<[AppRunId, string], string>('SELECT message FROM app_harness_runs WHERE id = ? AND app_id = ?')
      .pluck()
      .get(appRunId, appId);
    return found(message);
  }

  snapshot(appId: string, appRunId: AppRunId): RunSnapshot {
    const sql = `${SELECT_RUN} WHERE run.id = ? AND run.app_id = ?`;
    return toSnapshot(found(keptStatement<[AppRunId, string], RunRow>(this.#db, sql).get(appRunId, appId)));
  }

  appOf(appRunId: AppRunId): string | null {
    const find = this.#db.prepare<[AppRunId], string>('SELECT app_id FROM app_harness_runs WHERE id = ?').pluck();
    return find.get(appRunId) ?? null;
  }

  /** Runs of every state, the last changed first. */
  recent(input: { appId?: string; before?: readonly [time: number, appRunId: AppRunId]; limit: number }): RecentRun[] {
    // `before` is exclusive: passing the time and id of the last run of a page gives the next page
    // without repeating that run.
    const [time, appRunId] = input.before ?? AFTER_EVERY_RUN;
    // Time and id are compared as a pair, so runs changed in the same millisecond are split
    // between pages by id. With a null app id, `ifnull` compares the column with itself and lets
    // all apps through.
    return this.#db
      .prepare<unknown[], RecentRun>(`
        SELECT run.id AS runId, run.app_id AS appId, profile, session_id AS sessionId, state,
          run.created_at AS createdAt, updated_at AS updatedAt
        FROM app_harness_runs AS run JOIN app_harness_sessions AS session ON session.id = session_id
        WHERE (updated_at, run.id) < (@time, @appRunId) AND run.app_id = ifnull(@appId, run.app_id)
        ORDER BY updated_at DESC, run.id DESC LIMIT @limit`)
      .all({ time, appRunId, appId: input.appId ?? null, limit: input.limit });
  }

  /** The newest run of a session. */
  latest(appId: string, appSessionId: AppSessionId): RunSnapshot {
    // Called for its check alone, since `#newestRun` does not look at the app.
    this.session(appId, appSessionId);
    return this.#newestRun(appSessionId);
  }

  /** Stores a run with its receipt, or gives the receipt of the same request. */
  admit(admission: Admission): RunReceipt {
    return transaction(this.#db, () => {
      const { appId, operation, requestKey, fingerprint, parent } = admission;
      // Only an explicit false refuses; a missing guard gives undefined and passes, and so does a
      // missing parent below.
      if (admission.admissionGuard?.() === false) throw new EntryError('unavailable');
      if (parent?.isLive() === false) throw new EntryError('unauthorized');
      if (admission.appSessionId !== undefined) this.checkSessionParent(appId, admission.appSessionId, parent?.id);
      // Must come before the limits and the check for an active run. An app with four active runs
      // that repeats one of their requests gets its receipt, not `rate_limited`, and repeating a
      // continue does not fail because of the run it started.
      const earlier = this.retry(appId, operation, requestKey, fingerprint);
      if (earlier) return earlier;
      this.#checkLimits(appId, parent?.id);
      if (admission.appSessionId !== undefined && active(this.latest(appId, admission.appSessionId).state)) {
        throw new EntryError('unavailable', 'This session already has an active run.');
      }
      return this.#insert(admission);
    });
  }

  /**
   * In the order of their admission, ended ones included.
   */
  children(appId: string, parentRunId: ParentRunId): AppRunId[] {
    return this.#db
      .prepare<[string, ParentRunId], AppRunId>(
        'SELECT run_id FROM app_harness_parents WHERE app_id = ? AND parent_run_id = ? ORDER BY rowid',
      )
      .pluck()
      .all(appId, parentRunId);
  }

  parent(appId: string, appRunId: AppRunId): ParentRunId | undefined {
    return this.#db
      .prepare<[string, AppRunId], ParentRunId>(
        'SELECT parent_run_id FROM app_harness_parents WHERE app_id = ? AND run_id = ?',
      )
      .pluck()
      .get(appId, appRunId);
  }

  /** All runs of a session were asked for by the same script run, or none by any. */
  checkSessionParent(appId: string, appSessionId: AppSessionId, parentRunId: ParentRunId | undefined): void {
    this.session(appId, appSessionId);
    // One row is enough, because `admit` lets no run into a session with a different owner.
    // Without a row the owner is undefined, which equals the missing parent of a run that no
    // script asked for.
    const owner = this.#db
      .prepare<[AppSessionId], ParentRunId>(
        'SELECT parent_run_id FROM app_harness_parents WHERE session_id = ? LIMIT 1',
      )
      .pluck()
      .get(appSessionId);
    if (owner !== parentRunId) throw new EntryError('unauthorized');
  }

  /** Changes a run that has not ended yet, and tells whether it did. */
  update(appRunId: AppRunId, state: RunState, output: string, error: string | null = null): boolean {
    // Only a cancelled run that had produced output is partial; a cancelled one without output is
    // not.
    const partial = state === 'cancelled' && output !== '' ? 1 : 0;
    // The condition on the state makes an end final: of two attempts to end a run, the second
    // changes no row. Output and error are replaced, not added to, so the caller passes the whole
    // text so far, and an omitted error clears an earlier one.
    const sql = `
      UPDATE app_harness_runs
      SET state = ?, output = ?, error = ?, partial = ?, revision = revision + 1, updated_at = ?
      WHERE id = ? AND ${ACTIVE}`;
    // An unknown run also gives false, as no row matches.
    return keptStatement(this.#db, sql).run(state, output, error, partial, Date.now(), appRunId).changes > 0;
  }

  /** The rest of an app's rows goes with its sessions. */
  deleteApp(appId: string): void {
    this.#db.prepare('DELETE FROM app_harness_sessions WHERE app_id = ?').run(appId);
  }

  deleteAll(): Promise<void> {
    return clearTableInSteps(this.#db, 'app_harness_sessions');
  }

  /** Ends what the previous process left open. */
  interrupt(): void {
    // Cannot tell the runs of this process from those of the last, so calling it later would end
    // live ones too. The output is left as the last update stored it.
    this.#db
      .prepare(`
        UPDATE app_harness_runs
        SET state = 'interrupted', error = 'Desktop restarted.', revision = revision + 1, updated_at = ?
        WHERE ${ACTIVE}`)
      .run(Date.now());
  }

  busy(appId: string): boolean {
    return this.#activeRuns(appId) > 0;
  }

  bindSession(appSessionId: AppSessionId, agentSessionId: AgentSessionId): void {
    this.#db
      .prepare<[AgentSessionId, AppSessionId]>('UPDATE app_harness_sessions SET runtime_session_id = ? WHERE id = ?')
      .run(agentSessionId, appSessionId);
  }

  knownValues(appSessionId: AppSessionId): string[] {
    return this.#db
      .prepare<[AppSessionId], string>('SELECT mark FROM app_harness_known_values WHERE session_id = ?')
      .pluck()
      .all(appSessionId);
  }

  /**
   * Only adds: a mark the session already has is skipped, and none is removed when a later run
   * brings fewer.
   */
  addKnownValues(appSessionId: AppSessionId, marks: Iterable<string>): void {
    const add = this.#db.prepare('INSERT OR IGNORE INTO app_harness_known_values (session_id, mark) VALUES (?, ?)');
    for (const mark of marks) add.run(appSessionId, mark);
  }

  /** The messages of runs that ended before an agent had them, the oldest first. */
  unread(appSessionId: AppSessionId): string[] {
    // Messages of queued and running runs are left out. Sorting by rowid follows the order of
    // storing, even if the clock was set back.
    return this.#db
      .prepare<[AppSessionId], string>(`
        SELECT message FROM app_harness_unread JOIN app_harness_runs AS run ON run.id = run_id
        WHERE session_id = ? AND NOT ${ACTIVE} ORDER BY run.rowid`)
      .pluck()
      .all(appSessionId);
  }

  /** An agent has every message of the session. */
  markRead(appSessionId: AppSessionId): void {
    // Also clears the messages of runs that are still open, so it may be called only once the
    // agent has those as well.
    this.#db
      .prepare('DELETE FROM app_harness_unread WHERE run_id IN (SELECT id FROM app_harness_runs WHERE session_id = ?)')
      .run(appSessionId);
  }

  /** One page of an app's sessions, the oldest first. */
  list(appId: string, cursor?: string, limit = 20): { sessions: SessionSnapshot[]; nextCursor: string | null } {
    // The integer check also stops NaN, which would pass both comparisons.
    if (!Number.isInteger(limit) || limit < 1 || limit > MAX_PAGE) throw new EntryError('invalid_args');
    // A first page starts at -1, below any creation time the clock gives.
    const [time, id] = cursor === undefined ? [-1, ''] : readCursor(appId, cursor);
    // Asks for one row more than the page holds. With a limit of 2 and five sessions it reads
    // three rows, returns two, and knows from the third that another page follows.
    const rows = this.#db
      .prepare<[string, number, string, number], SessionRow>(`
        SELECT * FROM app_harness_sessions WHERE app_id = ? AND (created_at, id) > (?, ?)
        ORDER BY created_at, id LIMIT ?`)
      .all(appId, time, id, limit + 1);
    const page = rows.slice(0, limit);
    // Undefined on the last page, also when that page is exactly full, so no cursor leads to an
    // empty page.
    const last = rows.length > limit ? page.at(-1) : undefined;
    return {
      sessions: page.map((row) => ({
        sessionId: row.id,
        appId,
        profile: row.profile,
        createdAt: row.created_at,
        latestRun: this.#newestRun(row.id),
      })),
      nextCursor: last ? writeCursor(appId, last) : null,
    };
  }

  /**
   * Does not check the app: `latest` has done so before, and `list` reads only sessions of its
   * app.
   */
  #newestRun(appSessionId: AppSessionId): RunSnapshot {
    // By the order in which they were stored: the clock may have been set back since.
    const sql = `${SELECT_RUN} WHERE run.rowid = (SELECT max(rowid) FROM app_harness_runs WHERE session_id = ?)`;
    return toSnapshot(found(keptStatement<[AppSessionId], RunRow>(this.#db, sql).get(appSessionId)));
  }

  #receipt(appId: string, operation: RunOperation, requestKey: string) {
    return this.#db
      .prepare<[string, string, string], RunReceipt & { fingerprint: string }>(`
        SELECT session_id AS sessionId, run_id AS runId, fingerprint FROM app_harness_receipts
        WHERE app_id = ? AND operation = ? AND request_key = ?`)
      .get(appId, operation, requestKey);
  }

  /**
   * Runs before the insert, so the new run is not counted yet: with 31 active runs one more fits,
   * with 32 it does not.
   */
  #checkLimits(appId: string, parentRunId: ParentRunId | undefined): void {
    if (parentRunId !== undefined && this.children(appId, parentRunId).length >= MAX_CHILDREN) {
      throw new EntryError('rate_limited');
    }
    if (this.#activeRuns() >= MAX_ACTIVE_RUNS || this.#activeRuns(appId) >= MAX_ACTIVE_RUNS_OF_APP) {
      throw new EntryError('rate_limited', 'Zivra is busy with too much at once. Wait, or stop something first.');
    }
  }

  /**
   * Null counts the runs of all apps. `count(*)` gives a row even when nothing matches, so the
   * result is never undefined.
   */
  #activeRuns(appId: string | null = null): number {
    return this.#db
      .prepare<[string | null], number>(
        `SELECT count(*) FROM app_harness_runs WHERE ${ACTIVE} AND app_id = ifnull(?, app_id)`,
      )
      .pluck()
      .get(appId)!;
  }

  /**
   * Relies on the transaction and the checks of `admit`. The session row is written first, because
   * the rows after it carry its id.
   */
  #insert({ appId, requestKey, parent, ...admission }: Admission): RunReceipt {
    // Taken once, so a new session and its first run have the same creation time.
    const now = Date.now();
    const appSessionId: AppSessionId = admission.appSessionId ?? randomUUID();
    const appRunId: AppRunId = randomUUID();
    const snapshot = JSON.stringify(admission.profile);
    if (admission.appSessionId === undefined) {
      this.#db
        .prepare(`INSERT INTO app_harness_sessions
          (id, app_id, profile, profile_snapshot, definition_revision, created_at) VALUES (?, ?, ?, ?, ?, ?)`)
        .run(appSessionId, appId, admission.profile.name, snapshot, admission.definitionRevision, now);
    } else if (admission.refresh) {
      // The profile's name stays as it is: `runProfile` looks up the current profile by the stored
      // name, so a refresh changes the content, not the choice.
      this.#db
        .prepare('UPDATE app_harness_sessions SET profile_snapshot = ?, definition_revision = ? WHERE id = ?')
        .run(snapshot, admission.definitionRevision, appSessionId);
    }
    this.addKnownValues(appSessionId, admission.knownValues);
    // Columns not named here, such as output and revision, start with the defaults of the schema.
    this.#db
      .prepare(`INSERT INTO app_harness_runs (id, session_id, app_id, model, message, state, created_at, updated_at)
        VALUES (?, ?, ?, ?, ?, 'queued', ?, ?)`)
      .run(appRunId, appSessionId, appId, admission.model, admission.message, now, now);
    // The message counts as unread from the start; `markRead` removes the row once an agent has
    // it.
    this.#db.prepare('INSERT INTO app_harness_unread (run_id) VALUES (?)').run(appRunId);
    // Written in the same transaction as the run, so a repeated request finds either both or
    // neither.
    this.#db
      .prepare(`INSERT INTO app_harness_receipts
        (app_id, operation, request_key, fingerprint, session_id, run_id) VALUES (?, ?, ?, ?, ?, ?)`)
      .run(appId, admission.operation, requestKey, admission.fingerprint, appSessionId, appRunId);
    // Each run of a script gets its own row, which `children` counts; the session id in it lets
    // `checkSessionParent` find the owner without a join.
    if (parent) {
      this.#db
        .prepare('INSERT INTO app_harness_parents (run_id, app_id, parent_run_id, session_id) VALUES (?, ?, ?, ?)')
        .run(appRunId, appId, parent.id, appSessionId);
    }
    return { sessionId: appSessionId, runId: appRunId };
  }
}

/**
 * Only undefined means a missing row. A test for falsy values would also refuse an empty message.
 */
function found<Value>(value: Value | undefined): Value {
  if (value === undefined) throw new EntryError('not_found');
  return value;
}

/**
 * Turns the 0 or 1 of SQLite into a boolean. The store holds no interactions, so their list is
 * empty here.
 */
function toSnapshot(row: RunRow): RunSnapshot {
  return {
    sessionId: row.session_id,
    runId: row.id,
    appId: row.app_id,
    profile: row.profile,
    definitionRevision: row.definition_revision,
    model: row.model,
    state: row.state,
    createdAt: row.created_at,
    updatedAt: row.updated_at,
    revision: row.revision,
    pendingInteractions: [],
    output: row.output,
    partial: row.partial === 1,
    error: row.error,
  };
}

/**
 * Holds the sort key of the last session on the page, here creation time and id, with the app in
 * front so that `readCursor` can refuse a cursor of another app.
 */
function writeCursor(appId: string, { created_at, id }: SessionRow): string {
  return Buffer.from(JSON.stringify([appId, created_at, id])).toString('base64url');
}

/**
 * The types are checked before the values reach the query, and `rest` refuses surplus entries:
 * `["a",1,"x"]` passes for app `a`, `["a",1,"x",0]` does not. The session itself need not exist
 * any more, since the values only mark a place in the order.
 */
function readCursor(appId: string, cursor: string): [time: number, appSessionId: AppSessionId] {
  const [owner, time, id, ...rest] = parseList(Buffer.from(cursor, 'base64url').toString());
  if (owner !== appId || typeof time !== 'number' || typeof id !== 'string' || rest.length > 0) {
    throw new EntryError('invalid_args');
  }
  return [time, id];
}

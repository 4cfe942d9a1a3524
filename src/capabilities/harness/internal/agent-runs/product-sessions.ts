import { type Connection, clearTableInSteps, transaction } from '../../../../platform/db/index.ts';
import type { AgentRunId, AgentSessionId, PiSessionId } from '../ids.ts';
import { active, type EndState, type RunState } from '../run-state.ts';

export interface AgentSession {
  id: AgentSessionId;
  /** The id of the toolkit's session behind it. */
  piSessionId: PiSessionId;
  profileId: string;
  state: RunState;
  createdAt: number;
  updatedAt: number;
}

/** What a run is recorded with. */
export interface QueuedRun {
  agentRunId: AgentRunId;
  agentSessionId: AgentSessionId;
  connection: string;
  modelId: string;
  piiPolicy: 'redact' | 'raw';
  profileSnapshot: Record<string, unknown>;
}

export interface AgentSessionRun extends Omit<QueuedRun, 'agentRunId'> {
  id: AgentRunId;
  attempt: number;
  state: RunState;
  createdAt: number;
  startedAt?: number;
  finishedAt?: number;
  error?: string;
}

interface RunRow {
  id: AgentRunId;
  session_id: AgentSessionId;
  attempt: number;
  state: RunState;
  provider: string;
  model_id: string;
  pii_policy: 'redact' | 'raw';
  profile_snapshot: string;
  created_at: number;
  started_at: number | null;
  finished_at: number | null;
  error: string | null;
}

const SELECT_SESSION = `
  SELECT id, pi_session_id AS piSessionId, profile_id AS profileId, state, created_at AS createdAt,
    updated_at AS updatedAt
  FROM agent_sessions`;

/** The product's own record of agent sessions and their runs. A session has the state of its newest run. */
export class SqliteProductSessionRepo {
  readonly #db: Connection;
  readonly #now: () => number;

  constructor(db: Connection, now: () => number = Date.now) {
    this.#db = db;
    this.#now = now;
  }

  createSessionWithQueuedRun(first: QueuedRun & { piSessionId: PiSessionId; profileId: string }): {
    session: AgentSession;
    run: AgentSessionRun;
  } {
    return transaction(this.#db, () => {
      const now = this.#now();
      this.#db
        .prepare(`INSERT INTO agent_sessions (id, pi_session_id, profile_id, state, created_at, updated_at)
          VALUES (?, ?, ?, 'queued', ?, ?)`)
        .run(first.agentSessionId, first.piSessionId, first.profileId, now, now);
      this.#insertRun(first, 1, now);
      return { session: this.getSession(first.agentSessionId)!, run: this.getRun(first.agentRunId)! };
    });
  }

  createQueuedRun(next: QueuedRun): AgentSessionRun {
    return transaction(this.#db, () => {
      const session = this.getSession(next.agentSessionId);
      if (!session) throw new Error(`Unknown agent session '${next.agentSessionId}'`);
      if (active(session.state)) throw new Error(`Session '${next.agentSessionId}' already has open work`);
      const now = this.#now();
      const newest = this.#db
        .prepare<[AgentSessionId], number | null>('SELECT max(attempt) FROM agent_session_runs WHERE session_id = ?')
        .pluck()
        .get(next.agentSessionId);
      this.#insertRun(next, (newest ?? 0) + 1, now);
      this.#setSessionState(next.agentSessionId, 'queued', now);
      return this.getRun(next.agentRunId)!;
    });
  }

  markRunning(agentRunId: AgentRunId): void {
    transaction(this.#db, () => {
      const run = this.#existingRun(agentRunId);
      if (run.state !== 'queued') throw new Error(`Run '${agentRunId}' is not queued`);
      const now = this.#now();
      this.#db
        .prepare("UPDATE agent_session_runs SET state = 'running', started_at = ? WHERE id = ?")
        .run(now, agentRunId);
      this.#setSessionState(run.session_id, 'running', now);
    });
  }

  finish(agentRunId: AgentRunId, state: EndState, error?: string): void {
    transaction(this.#db, () => {
      const run = this.#existingRun(agentRunId);
      if (!active(run.state)) throw new Error(`Run '${agentRunId}' is already terminal`);
      this.#end(run, state, error);
    });
  }

  getSession(agentSessionId: AgentSessionId): AgentSession | undefined {
    return this.#db.prepare<[AgentSessionId], AgentSession>(`${SELECT_SESSION} WHERE id = ?`).get(agentSessionId);
  }

  getRun(agentRunId: AgentRunId): AgentSessionRun | undefined {
    const row = this.#runRow(agentRunId);
    return row && toRun(row);
  }

  listRuns(agentSessionId: AgentSessionId): AgentSessionRun[] {
    return this.#db
      .prepare<[AgentSessionId], RunRow>('SELECT * FROM agent_session_runs WHERE session_id = ? ORDER BY attempt')
      .all(agentSessionId)
      .map(toRun);
  }

  agentSessionIds(appId: string): AgentSessionId[] {
    return this.#db
      .prepare<{ start: string }, AgentSessionId>(
        'SELECT id FROM agent_sessions WHERE substr(profile_id, 1, length(@start)) = @start',
      )
      .pluck()
      .all({ start: `${appId}:` });
  }

  deleteSession(agentSessionId: AgentSessionId): void {
    this.#db.prepare('DELETE FROM agent_sessions WHERE id = ?').run(agentSessionId);
  }

  deleteAllSessions(): Promise<void> {
    return clearTableInSteps(this.#db, 'agent_sessions');
  }

  /** Ends what the previous process left open, and gives the number of those runs. */
  markRunningInterrupted(): number {
    return transaction(this.#db, () => {
      const open = this.#db
        .prepare<[], RunRow>("SELECT * FROM agent_session_runs WHERE state IN ('queued', 'running')")
        .all();
      for (const run of open) this.#end(run, 'interrupted', 'process interrupted');
      return open.length;
    });
  }

  #insertRun(run: QueuedRun, attempt: number, now: number): void {
    this.#db
      .prepare(`INSERT INTO agent_session_runs
        (id, session_id, attempt, state, provider, model_id, pii_policy, profile_snapshot, created_at)
        VALUES (?, ?, ?, 'queued', ?, ?, ?, ?, ?)`)
      .run(
        run.agentRunId,
        run.agentSessionId,
        attempt,
        run.connection,
        run.modelId,
        run.piiPolicy,
        JSON.stringify(run.profileSnapshot),
        now,
      );
  }

  #end(run: RunRow, state: EndState, error?: string): void {
    const now = this.#now();
    this.#db
      .prepare('UPDATE agent_session_runs SET state = ?, finished_at = ?, error = ? WHERE id = ?')
      .run(state, now, error ?? null, run.id);
    this.#setSessionState(run.session_id, state, now);
  }

  #setSessionState(agentSessionId: AgentSessionId, state: RunState, now: number): void {
    this.#db
      .prepare('UPDATE agent_sessions SET state = ?, updated_at = ? WHERE id = ?')
      .run(state, now, agentSessionId);
  }

  #existingRun(agentRunId: AgentRunId): RunRow {
    const run = this.#runRow(agentRunId);
    if (!run) throw new Error(`Unknown agent session run '${agentRunId}'`);
    return run;
  }

  #runRow(agentRunId: AgentRunId): RunRow | undefined {
    return this.#db.prepare<[AgentRunId], RunRow>('SELECT * FROM agent_session_runs WHERE id = ?').get(agentRunId);
  }
}

function toRun(row: RunRow): AgentSessionRun {
  const profileSnapshot: unknown = JSON.parse(row.profile_snapshot);
  if (profileSnapshot === null || typeof profileSnapshot !== 'object' || Array.isArray(profileSnapshot)) {
    throw new Error(`Run '${row.id}' has an invalid profile snapshot`);
  }
  return {
    id: row.id,
    agentSessionId: row.session_id,
    attempt: row.attempt,
    state: row.state,
    connection: row.provider,
    modelId: row.model_id,
    piiPolicy: row.pii_policy,
    profileSnapshot: profileSnapshot as Record<string, unknown>,
    createdAt: row.created_at,
    ...(row.started_at !== null && { startedAt: row.started_at }),
    ...(row.finished_at !== null && { finishedAt: row.finished_at }),
    ...(row.error !== null && { error: row.error }),
  };
}

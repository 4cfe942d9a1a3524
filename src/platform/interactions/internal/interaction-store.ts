import type { InteractionView } from '../../../shared/sdk/index.ts';
import type { Connection } from '../../db/index.ts';

export type ExecutionKind = 'harness' | 'script';
export type EndState = 'cancelled' | 'expired';

export interface InteractionRow {
  id: string;
  app_id: string;
  run_id: string;
  execution_kind: ExecutionKind;
  kind: 'approval' | 'question';
  display: string;
  state: 'pending' | 'resolved' | EndState;
  created_at: number;
  expires_at: number;
  response_key: string | null;
  response_digest: string | null;
}

export class InteractionStore {
  readonly #db: Connection;

  constructor(db: Connection) {
    this.#db = db;
  }

  /** No run survives a restart, so nothing that the last process left pending can still be waited for. */
  cancelLeftovers(): void {
    this.#db.exec("UPDATE app_interactions SET state = 'cancelled' WHERE state = 'pending'");
  }

  insert(view: InteractionView, bindingDigest: string): void {
    this.#db
      .prepare(`INSERT INTO app_interactions
        (id, app_id, run_id, execution_kind, kind, display, binding_digest, state, created_at, expires_at)
        VALUES (?, ?, ?, ?, ?, ?, ?, 'pending', ?, ?)`)
      .run(
        view.id,
        view.appId,
        view.runId,
        view.execution.kind,
        view.kind,
        JSON.stringify(view),
        bindingDigest,
        view.createdAt,
        view.expiresAt,
      );
  }

  get(id: string): InteractionRow | undefined {
    return this.#db.prepare<[string], InteractionRow>('SELECT * FROM app_interactions WHERE id = ?').get(id);
  }

  pending(filter: { appId?: string | undefined; runId?: string | undefined } = {}): InteractionRow[] {
    return this.#db
      .prepare<[], InteractionRow>("SELECT * FROM app_interactions WHERE state = 'pending' ORDER BY created_at, id")
      .all()
      .filter(
        (row) => (!filter.appId || row.app_id === filter.appId) && (!filter.runId || row.run_id === filter.runId),
      );
  }

  end(id: string, state: EndState): void {
    this.#db.prepare("UPDATE app_interactions SET state = ? WHERE id = ? AND state = 'pending'").run(state, id);
  }

  answer(id: string, response: { key: string; digest: string; outcome: unknown }): void {
    this.#db
      .prepare(`UPDATE app_interactions SET state = 'resolved', response_key = ?, response_digest = ?, response = ?
        WHERE id = ? AND state = 'pending'`)
      .run(response.key, response.digest, JSON.stringify(response.outcome), id);
  }

  deleteApp(appId: string): void {
    this.#db.prepare('DELETE FROM app_interactions WHERE app_id = ?').run(appId);
  }
}

export function viewOf(row: InteractionRow): InteractionView {
  return { ...JSON.parse(row.display), execution: { kind: row.execution_kind, runId: row.run_id } };
}

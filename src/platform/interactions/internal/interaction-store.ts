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
  response_key: string | null;
  response_digest: string | null;
}

export class InteractionStore {
  readonly #db: Connection;

  constructor(db: Connection) {
    this.#db = db;
  }

  cancelPending(): void {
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

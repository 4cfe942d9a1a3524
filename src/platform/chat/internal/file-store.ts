import { type Connection, transaction } from '../../db/index.ts';
import { EntryError } from '../../registry/index.ts';

const FAILED_KEPT_MS = 86_400_000;

/** The answer of the run that asked for a file. */
export function answerOf(db: Connection, runId: string): { id: string; conversation_id: string } {
  const row = db
    .prepare(`SELECT id, conversation_id FROM chat_messages WHERE run_id = ? AND role = 'assistant'`)
    .get(runId) as { id: string; conversation_id: string } | undefined;
  if (!row) throw new EntryError('not_found');
  return row;
}

/**
 * Deletes the oldest file that its phone has, or the oldest request that failed over a day ago, of one conversation or
 * of all. What waits for a phone stays. False when there is nothing of the kind.
 */
export function makeRoom(db: Connection, now: number, conversationId: string | null): boolean {
  return transaction(db, () => {
    const key = db
      .prepare(
        `SELECT request.request_key FROM chat_file_requests request
         LEFT JOIN chat_file_transfers transfer ON transfer.request_key = request.request_key
         WHERE (?1 IS NULL OR request.conversation_id = ?1)
           AND (transfer.received_at IS NOT NULL OR (transfer.id IS NULL AND request.created_at < ?2))
         ORDER BY request.created_at, request.rowid LIMIT 1`,
      )
      .pluck()
      .get(conversationId, now - FAILED_KEPT_MS);
    if (key === undefined) return false;
    db.prepare('DELETE FROM chat_file_transfers WHERE request_key = ?').run(key);
    db.prepare('DELETE FROM chat_file_requests WHERE request_key = ?').run(key);
    return true;
  });
}

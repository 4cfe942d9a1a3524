import type { Connection } from '../../db/index.ts';
import { EntryError } from '../../registry/index.ts';

/** The answer of the run that asked for a file. */
export function answerOf(db: Connection, runId: string): { id: string; conversation_id: string } {
  const row = db
    .prepare(`SELECT id, conversation_id FROM chat_messages WHERE run_id = ? AND role = 'assistant'`)
    .get(runId) as { id: string; conversation_id: string } | undefined;
  if (!row) throw new EntryError('not_found');
  return row;
}

/** Whether the phone with this fingerprint was removed, so that it never fetches its files. */
export type IsRemovedPhone = (fingerprint: string) => boolean;

/**
 * Deletes the oldest request whose phone has the file or was removed, or that was made before `failedBefore` and still has
 * none, of one conversation or of all, with its file. What waits for a phone stays. False when there is nothing of the
 * kind.
 */
export function makeRoom(
  db: Connection,
  isRemoved: IsRemovedPhone,
  conversationId: string | null,
  failedBefore = 0,
): boolean {
  const phones = db.prepare('SELECT DISTINCT target_fingerprint FROM chat_file_transfers').pluck().all() as string[];
  const removed = JSON.stringify(phones.filter(isRemoved));
  const key = db
    .prepare(
      `SELECT request.request_key FROM chat_file_requests request
       LEFT JOIN chat_file_transfers transfer ON transfer.request_key = request.request_key
       WHERE (@conversationId IS NULL OR request.conversation_id = @conversationId)
         AND (transfer.received_at IS NOT NULL
           OR transfer.target_fingerprint IN (SELECT value FROM json_each(@removed))
           OR (transfer.id IS NULL AND request.created_at < @failedBefore))
       ORDER BY request.created_at, request.rowid LIMIT 1`,
    )
    .pluck()
    .get({ conversationId, failedBefore, removed });
  if (key === undefined) return false;
  db.prepare('DELETE FROM chat_file_transfers WHERE request_key = ?').run(key);
  db.prepare('DELETE FROM chat_file_requests WHERE request_key = ?').run(key);
  return true;
}

/*
 * Keeps copies of files in the database for paired phones, each readable only by the phone it
 * names. A file enters through `enqueue`, which validates it, settles retries by request key and
 * frees room before it inserts. The phone then lists its files, reads one chunk after another and
 * acknowledges with the digest. An acknowledged row stays stored, but from then on it may be
 * deleted to make room for newer files. Listeners get no data with a change, so they have to read
 * the state again.
 */
import { createHash, randomUUID } from 'node:crypto';
import { chatText } from '../../../shared/chat/chat-text.ts';
import { Listeners } from '../../../shared/listeners.ts';
import {
  CHAT_FILE_LIMITS,
  type ChatFileReceipt,
  type ChatFileRef,
  chatFileReceiptSchema,
  matchesSchema,
} from '../../../shared/sdk/index.ts';
import { closed, LowerUuid, Sha256 } from '../../../shared/sdk/schemas.ts';
import { type Connection, transaction } from '../../db/index.ts';
import { EntryError } from '../../registry/index.ts';
import { answerOf, type IsRemovedPhone, makeRoom } from './file-store.ts';

export interface FileSnapshot {
  runId: string;
  callId: string;
  /** The one phone that may have it. */
  targetFingerprint: string;
  /**
   * Names one request: a repeat with the same key and content gets the stored receipt, and the
   * same key with other content is refused.
   */
  requestKey: string;
  path: string;
  revision: string;
  name: string;
  mediaType: string;
  bytes: Uint8Array;
}

/**
 * Taken from the receipt schema, so that a snapshot is held to the same limits as the receipt made
 * from it.
 */
const { name, mediaType, size } = chatFileReceiptSchema.properties;
const snapshotSchema = closed({
  runId: chatText(1, 200),
  callId: chatText(1, 200),
  targetFingerprint: Sha256,
  requestKey: LowerUuid,
  path: chatText(1, 2_048),
  revision: chatText(1, 200),
  ...{ name, mediaType, size },
});

/**
 * Has to match `COLUMNS` name for name, because query results are cast to it unchecked.
 */
interface TransferRow {
  id: string;
  conversation_id: string;
  message_id: string;
  call_id: string;
  target_fingerprint: string;
  source_path: string;
  source_revision: string;
  name: string;
  media_type: string;
  sha256: string;
  /**
   * Computed by SQLite from the stored blob, so that reading a row never loads the bytes.
   */
  size: number;
  created_at: number;
  /**
   * Null until the phone acknowledges, which is what makes a receipt say `queued`.
   */
  received_at: number | null;
}

/** Everything but the bytes. */
const COLUMNS = `id, conversation_id, message_id, call_id, target_fingerprint, source_path, source_revision, name,
  media_type, sha256, length(bytes) AS size, created_at, received_at`;

/** Files as they were when they were sent, each until its phone has it. */
export class ChatFileTransfers {
  readonly #db: Connection;
  readonly #isRemoved: IsRemovedPhone;
  readonly #now: () => number;
  readonly #changed = new Listeners();

  constructor(db: Connection, isRemoved: IsRemovedPhone, now: () => number = Date.now) {
    this.#db = db;
    this.#isRemoved = isRemoved;
    this.#now = now;
  }

  enqueue(file: FileSnapshot): ChatFileReceipt {
    const { runId, callId, targetFingerprint, requestKey, path, revision, name, mediaType, bytes } = file;
    const checked = {
      runId,
      callId,
      targetFingerprint,
      requestKey,
      path,
      revision,
      name,
      mediaType,
      size: bytes.length,
    };
    // The schema sees the byte count in place of the bytes. A name with a lone surrogate is
    // refused as well, since UTF-8 cannot represent it.
    if (!matchesSchema(snapshotSchema, checked) || !name.isWellFormed()) {
      throw new EntryError('invalid_args', 'Choose a file of at most 1 MiB.');
    }
    const sha256 = createHash('sha256').update(bytes).digest('hex');
    const { row, isNew } = transaction(this.#db, () => {
      const answer = answerOf(this.#db, runId);
      // Looked up before any room is made, so a retry deletes nothing and succeeds even when the
      // store is full.
      const known = this.#row('request_key = ?', requestKey);
      if (known) {
        // Both lists have to keep the order of `given`, as values are compared by index. The
        // digest stands in for the bytes.
        const stored = [known.message_id, known.call_id, known.target_fingerprint, known.source_path];
        const storedFile = [known.source_revision, known.name, known.media_type, known.sha256];
        const given = [answer.id, callId, targetFingerprint, path, revision, name, mediaType, sha256];
        if (![...stored, ...storedFile].every((value, index) => value === given[index])) {
          throw new EntryError('invalid_args', 'This request was already used for another file snapshot.');
        }
        return { row: known, isNew: false };
      }
      this.#checkRoom(answer.conversation_id, bytes.length);
      const id = randomUUID();
      // Without a column list the values go by position, so their order has to follow the table's
      // columns. The last one, NULL, is `received_at`.
      this.#db
        .prepare('INSERT INTO chat_file_transfers VALUES (?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, NULL)')
        .run(
          ...[id, answer.conversation_id, answer.id, callId, targetFingerprint, path, revision, name, mediaType],
          ...[sha256, bytes, requestKey, this.#now()],
        );
      return { row: this.#row('id = ?', id)!, isNew: true };
    });
    // Sent after the transaction, so that listeners which read at once find the row. A retry
    // changes nothing and stays silent.
    if (isNew) this.#changed.emit();
    return receipt(row);
  }

  /** Also when the file has changed since. */
  forRequest(runId: string, callId: string, requestKey: string): ChatFileReceipt | null {
    // An unknown key gives null without a look at the run. For a known one, `answerOf` throws
    // `not_found` if the run has no answer.
    const row = this.#row('request_key = ? AND call_id = ?', requestKey, callId);
    return row && answerOf(this.#db, runId).id === row.message_id ? receipt(row) : null;
  }

  /** Oldest first. */
  forConversation(conversationId: string, targetFingerprint: string): ChatFileRef[] {
    // `rowid` settles the order of files stored in the same millisecond.
    const rows = this.#db
      .prepare(
        `SELECT ${COLUMNS} FROM chat_file_transfers WHERE conversation_id = ? AND target_fingerprint = ?
         ORDER BY created_at, rowid LIMIT ?`,
      )
      .all(conversationId, targetFingerprint, CHAT_FILE_LIMITS.perConversation) as TransferRow[];
    return rows.map((row) => ({ ...receipt(row), messageId: row.message_id }));
  }

  chunk(
    conversationId: string,
    id: string,
    phone: string,
    offset: number,
  ): { bytes: string; nextOffset: number | null } {
    const { size } = this.#targeted(conversationId, id, phone);
    // `Math.max` lets an empty file be read once at offset 0, which gives an empty string and no
    // next offset.
    if (!Number.isInteger(offset) || offset < 0 || offset >= Math.max(1, size)) throw new EntryError('invalid_args');
    const bytes = this.#db
      .prepare('SELECT substr(bytes, ?, ?) FROM chat_file_transfers WHERE id = ?')
      .pluck()
      .get(offset + 1, CHAT_FILE_LIMITS.chunkBytes, id) as Buffer | null; // null of an empty file
    // With chunks of 100 bytes, a file of 250 is read at 0, 100 and 200: the ends 100 and 200 lie
    // below 250 and come back as next offsets, while 300 gives null. A file of 200 ends after the
    // second chunk, since 200 is not below 200.
    const end = offset + CHAT_FILE_LIMITS.chunkBytes;
    return { bytes: bytes?.toString('base64') ?? '', nextOffset: end < size ? end : null };
  }

  /** The phone has all of it. */
  acknowledge(conversationId: string, id: string, phone: string, sha256: string): ChatFileReceipt {
    const row = this.#targeted(conversationId, id, phone);
    // Checked before the received state, so a wrong digest fails even for a file already
    // acknowledged.
    if (row.sha256 !== sha256) throw new EntryError('invalid_args', 'The file digest does not match this receipt.');
    // A repeated acknowledgement keeps the first time and tells no listener.
    if (row.received_at !== null) return receipt(row);
    const received = { ...row, received_at: this.#now() };
    this.#db.prepare('UPDATE chat_file_transfers SET received_at = ? WHERE id = ?').run(received.received_at, id);
    this.#changed.emit();
    return receipt(received);
  }

  onChange(listener: () => void): () => void {
    return this.#changed.listen(listener);
  }

  /**
   * `where` becomes part of the SQL text, so pass only fixed conditions and bind every value
   * through `values`.
   */
  #row(where: string, ...values: string[]): TransferRow | undefined {
    const sql = `SELECT ${COLUMNS} FROM chat_file_transfers WHERE ${where}`;
    return this.#db.prepare(sql).get(...values) as TransferRow | undefined;
  }

  /** For every other phone there is no such file. */
  #targeted(conversationId: string, id: string, phone: string): TransferRow {
    const row = this.#row('conversation_id = ? AND id = ? AND target_fingerprint = ?', conversationId, id, phone);
    if (!row) throw new EntryError('not_found');
    return row;
  }

  /**
   * Runs inside the transaction of `enqueue`, before the insert. The conversation comes first, as
   * what is deleted there also lowers the total.
   */
  #checkRoom(conversationId: string, bytes: number): void {
    const { perConversation, conversationBytes, totalBytes } = CHAT_FILE_LIMITS;
    const used = (where: string, ...values: string[]) =>
      this.#db
        .prepare(`SELECT COUNT(*) AS files, COALESCE(SUM(length(bytes)), 0) AS bytes FROM chat_file_transfers ${where}`)
        .get(...values) as { files: number; bytes: number };
    const isFull = () => {
      const own = used('WHERE conversation_id = ?', conversationId);
      // The count must leave a place for the new file, while its bytes may fill the limit exactly:
      // 60 stored and 40 new fit a limit of 100.
      return own.files >= perConversation || own.bytes + bytes > conversationBytes;
    };
    // Each pass deletes one request with its file or throws, so the loop ends.
    while (isFull()) this.#makeRoom(conversationId);
    while (used('').bytes + bytes > totalBytes) this.#makeRoom(null);
  }

  /**
   * Null allows deletion in any conversation. Files still waiting for a phone that was not removed
   * are kept, so the new file is refused when only those are left.
   */
  #makeRoom(conversationId: string | null): void {
    if (!makeRoom(this.#db, this.#isRemoved, conversationId)) {
      throw new EntryError('rate_limited', 'The saved file transfer limit was reached.');
    }
  }
}

/**
 * Leaves out the phone, the source path and the revision, and derives the state from
 * `received_at`.
 */
function receipt(row: TransferRow): ChatFileReceipt {
  const { id, name, size, sha256, media_type: mediaType, created_at: createdAt, received_at: receivedAt } = row;
  return {
    id,
    name,
    mediaType,
    size,
    sha256,
    state: receivedAt === null ? 'queued' : 'received',
    createdAt,
    receivedAt,
  };
}

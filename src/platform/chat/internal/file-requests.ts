/*
 * Keeps the requests to send a file to a phone in a table, each bound to one answer and one tool
 * call. A request is created once for its intent, may then be bound to a phone, and carries a
 * problem that can be set or cleared. Lookups by id also need the conversation, so a request is
 * not found from another one. Listeners are told only when a row was really added or changed. A
 * new request must fit under two limits, for which older ones may have to go.
 */
import { randomUUID } from 'node:crypto';
import type { Static } from 'typebox';
import { type FileSendProblem, fileSendArgs } from '../../../shared/chat/file-send.ts';
import { Listeners } from '../../../shared/listeners.ts';
import { matchesSchema } from '../../../shared/sdk/index.ts';
import { type Connection, transaction } from '../../db/index.ts';
import { EntryError } from '../../registry/index.ts';
import { answerOf, type IsRemovedPhone, makeRoom } from './file-store.ts';

const MAX_OF_CONVERSATION = 32;
const MAX_REQUESTS = 4_096;
/**
 * One day. Older failed requests may be dropped when room is needed.
 */
const FAILED_KEPT_MS = 86_400_000;

export interface FileRequest {
  id: string;
  conversation_id: string;
  message_id: string;
  run_id: string;
  call_id: string;
  source_path: string;
  source_revision: string;
  request_key: string;
  /** The phone that the model named. */
  requested_target: string | null;
  /** The phone that gets the file. Once there is one, it stays. */
  selected_target: string | null;
  problem: FileSendProblem | null;
}

/** The files that answers want to send to a phone. Those that failed stay, so that the owner can try again. */
export class ChatFileRequests {
  readonly #db: Connection;
  readonly #isRemoved: IsRemovedPhone;
  readonly #now: () => number;
  readonly #changed = new Listeners();

  constructor(db: Connection, isRemoved: IsRemovedPhone, now: () => number = Date.now) {
    this.#db = db;
    this.#isRemoved = isRemoved;
    this.#now = now;
  }

  /** The same intent gives the same request. */
  create(runId: string, callId: string, input: Static<typeof fileSendArgs>): FileRequest {
    // The schema covers `input` only, so the two ids are checked by hand.
    const isId = (text: string) => text.length >= 1 && text.length <= 200;
    if (!matchesSchema(fileSendArgs, input) || !isId(runId) || !isId(callId)) throw new EntryError('invalid_args');
    const { path, expectedRevision, requestKey, phoneId = null } = input;
    const { request, isNew } = transaction(this.#db, () => {
      const answer = answerOf(this.#db, runId);
      // Two rows can match, one by the key and another by the call. Such a mix is no repeat of
      // either, which is why exactly one row is asked for below.
      const known = this.#db
        .prepare('SELECT * FROM chat_file_requests WHERE request_key = ? OR (message_id = ? AND call_id = ?)')
        .all(requestKey, answer.id, callId) as FileRequest[];
      // Same order as in `intentOf`, because the two are compared by index.
      const wanted = [answer.id, callId, path, expectedRevision, requestKey, phoneId];
      if (known[0]) {
        const isSame = known.length === 1 && intentOf(known[0]).every((value, index) => value === wanted[index]);
        if (!isSame) {
          throw new EntryError('invalid_args', 'This file request is already bound to another intent.');
        }
        return { request: known[0], isNew: false };
      }
      // This comes after the lookup, so repeating a known intent still works when the table is
      // full.
      this.#checkRoom(answer.conversation_id);
      const id = randomUUID();
      // The values follow the order of the columns. A new request has no selected phone and starts
      // with the problem 'unavailable'.
      this.#db
        .prepare(`INSERT INTO chat_file_requests VALUES (?, ?, ?, ?, ?, ?, ?, ?, ?, NULL, 'unavailable', ?)`)
        .run(
          ...[id, answer.conversation_id, answer.id, runId, callId, path, expectedRevision, requestKey, phoneId],
          this.#now(),
        );
      return { request: this.get(answer.conversation_id, id), isNew: true };
    });
    // Told after the transaction, so that listeners do not run in the middle of it.
    if (isNew) this.#changed.emit();
    return request;
  }

  get(conversationId: string, id: string): FileRequest {
    const row = this.#db
      .prepare('SELECT * FROM chat_file_requests WHERE conversation_id = ? AND id = ?')
      .get(conversationId, id) as FileRequest | undefined;
    if (!row) throw new EntryError('not_found');
    return row;
  }

  select(conversationId: string, id: string, fingerprint: string): FileRequest {
    if (!/^[0-9a-f]{64}$/.test(fingerprint)) throw new EntryError('invalid_args');
    const request = this.get(conversationId, id);
    // The selected phone counts before the named one. With neither, any well-formed fingerprint
    // can be chosen.
    const bound = request.selected_target ?? request.requested_target;
    if (bound !== null && bound !== fingerprint) {
      throw new EntryError('invalid_args', 'Retry cannot change the selected phone. Start a new file request.');
    }
    // Selecting the same phone again writes nothing and tells nobody.
    if (request.selected_target === null) {
      this.#db.prepare('UPDATE chat_file_requests SET selected_target = ? WHERE id = ?').run(fingerprint, id);
      this.#changed.emit();
    }
    // `request` was read before the update, so the phone is filled in here.
    return { ...request, selected_target: fingerprint };
  }

  setProblem(conversationId: string, id: string, problem: FileSendProblem | null): void {
    // `get` throws when the conversation does not hold this request, so the update below can go by
    // the id alone.
    if (this.get(conversationId, id).problem === problem) return;
    this.#db.prepare('UPDATE chat_file_requests SET problem = ? WHERE id = ?').run(problem, id);
    this.#changed.emit();
  }

  onChange(listener: () => void): () => void {
    return this.#changed.listen(listener);
  }

  #checkRoom(conversationId: string): void {
    const count = (where: string, ...values: string[]) =>
      this.#db
        .prepare(`SELECT COUNT(*) FROM chat_file_requests ${where}`)
        .pluck()
        .get(...values) as number;
    // Room is made until the count is below the limit, so that the new row fits: 32 must become
    // 31. It ends with an error if nothing can go. The second loop passes null, which lets a
    // request of any conversation go.
    while (count('WHERE conversation_id = ?', conversationId) >= MAX_OF_CONVERSATION) this.#makeRoom(conversationId);
    while (count('') >= MAX_REQUESTS) this.#makeRoom(null);
  }

  #makeRoom(conversationId: string | null): void {
    if (!makeRoom(this.#db, this.#isRemoved, conversationId, this.#now() - FAILED_KEPT_MS)) {
      throw new EntryError('rate_limited', 'The saved file request limit was reached.');
    }
  }
}

function intentOf(request: FileRequest): (string | null)[] {
  const { message_id, call_id, source_path, source_revision, request_key, requested_target } = request;
  return [message_id, call_id, source_path, source_revision, request_key, requested_target];
}

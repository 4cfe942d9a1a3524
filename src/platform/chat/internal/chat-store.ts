import { createHash, randomUUID } from 'node:crypto';
import { type Connection, keptStatement, transaction } from '../../db/index.ts';
import { EntryError } from '../../registry/index.ts';
import type { ChatToolCall } from './tool-row.ts';

export interface ConversationRow {
  id: string;
  title: string;
  session_id: string;
  model: string | null;
  created_at: number;
  updated_at: number;
}

export interface MessageRow {
  id: string;
  conversation_id: string;
  seq: number;
  role: 'user' | 'assistant';
  /** Null while the run of an answer is live. */
  text: string | null;
  /** The user's text as the run admitted it, null in old rows. */
  sent_text: string | null;
  thinking: string;
  run_id: string | null;
  tools_json: string;
  error: string | null;
  request_key: string | null;
  created_at: number;
}

export interface ImageRow {
  id: string;
  call_id: string;
  width: number;
  height: number;
  size: number;
  sha256: string;
}

export interface MainRow {
  id: string;
  reservedAt: number;
}

interface NewConversation {
  id?: string | undefined;
  title: string;
  sessionId: string;
  model: string;
  time: number;
}

interface NewTurn {
  conversationId: string;
  text: string;
  sentText?: string | undefined;
  requestKey: string;
  runId: string;
  time: number;
}

interface FinishedMessage {
  id: string;
  conversationId: string;
  text: string;
  error: string | null;
  calls: readonly ChatToolCall[];
  time: number;
}

interface NewImage {
  conversationId: string;
  messageId: string;
  callId: string;
  width: number;
  height: number;
  bytes: Uint8Array;
  time: number;
}

const IMAGE_LIMITS = { perMessage: 4, perConversation: 40 };

/** The rows of the chat: conversations, their messages, the step images of answers, and the id of the Main chat. */
export class ChatStore {
  readonly #db: Connection;
  /** What `hasFailed` has found, until the conversation goes on. */
  readonly #failed = new Map<string, boolean>();
  #revision = 0;
  #wipes = 0;

  constructor(db: Connection) {
    this.#db = db;
  }

  /** Another number after every change, except to the calls and the thinking of a live answer. */
  get revision(): number {
    return this.#revision;
  }

  /** How often somebody else has removed rows: a message that was read before may be gone, and its place taken. */
  get wipes(): number {
    return this.#wipes;
  }

  /** Somebody else has removed rows. */
  forget(): void {
    this.#failed.clear();
    this.#wipes += 1;
    this.#revision += 1;
  }

  transaction<Result>(work: () => Result): Result {
    return transaction(this.#db, work);
  }

  createConversation({ id = randomUUID(), title, sessionId, model, time }: NewConversation): string {
    this.#run(
      'INSERT INTO chat_conversations (id, title, session_id, model, created_at, updated_at) VALUES (?, ?, ?, ?, ?, ?)',
      [id, title, sessionId, model, time, time],
    );
    return id;
  }

  replaceModel(from: string, to: string): void {
    this.#run('UPDATE chat_conversations SET model = ? WHERE model = ?', [to, from]);
  }

  setModel(conversationId: string, model: string): void {
    this.#run('UPDATE chat_conversations SET model = ? WHERE id = ?', [model, conversationId]);
  }

  /** For a conversation that goes on in a new session, because its old one never came to life. */
  setSession(conversationId: string, sessionId: string): void {
    this.#run('UPDATE chat_conversations SET session_id = ? WHERE id = ?', [sessionId, conversationId]);
  }

  conversation(id: string): ConversationRow {
    const row = this.#get<ConversationRow>('SELECT * FROM chat_conversations WHERE id = ?', [id]);
    if (!row) throw new EntryError('not_found');
    return row;
  }

  /** The conversation's row, which Main has only from its first message on. */
  begun(id: string): ConversationRow | undefined {
    return this.isMain(id) && !this.hasConversation(id) ? undefined : this.conversation(id);
  }

  hasConversation(id: string): boolean {
    return this.#get('SELECT 1 FROM chat_conversations WHERE id = ?', [id]) !== undefined;
  }

  titleOfSession(sessionId: string): string | null {
    const sql = 'SELECT title FROM chat_conversations WHERE session_id = ?';
    return this.#get<{ title: string }>(sql, [sessionId])?.title ?? null;
  }

  mainRow(): MainRow | undefined {
    return this.#get<MainRow>('SELECT conversation_id AS id, reserved_at AS reservedAt FROM chat_main', []);
  }

  isMain(id: string): boolean {
    return this.mainRow()?.id === id;
  }

  reserveMain(time: number): MainRow {
    const reserved = this.mainRow();
    if (reserved) return reserved;
    const main = { id: randomUUID(), reservedAt: time };
    this.#run('INSERT OR IGNORE INTO chat_main (slot, conversation_id, reserved_at) VALUES (1, ?, ?)', [main.id, time]);
    return this.mainRow() ?? main;
  }

  removeConversation(id: string): void {
    this.transaction(() => {
      this.#run('DELETE FROM chat_images WHERE conversation_id = ?', [id]);
      this.#run('DELETE FROM chat_messages WHERE conversation_id = ?', [id]);
      this.#run('DELETE FROM chat_conversations WHERE id = ?', [id]);
    });
    this.#failed.delete(id);
  }

  /** The last changed first. */
  conversations(limit: number): ConversationRow[] {
    return this.#all('SELECT * FROM chat_conversations ORDER BY updated_at DESC, id DESC LIMIT ?', [limit]);
  }

  /** Adds the user's message and the answer that its run will fill. */
  addTurn({ conversationId, text, sentText, requestKey, runId, time }: NewTurn) {
    const userMessageId = randomUUID();
    const assistantMessageId = randomUUID();
    this.transaction(() => {
      const seq = this.lastSeq(conversationId);
      const insert = `
        INSERT INTO chat_messages (id, conversation_id, seq, role, text, sent_text, run_id, request_key, created_at)
        VALUES (?, ?, ?, ?, ?, ?, ?, ?, ?)`;
      const sent = sentText ?? null;
      this.#run(insert, [userMessageId, conversationId, seq + 1, 'user', text, sent, null, requestKey, time]);
      this.#run(insert, [assistantMessageId, conversationId, seq + 2, 'assistant', null, null, runId, null, time]);
      this.touch(conversationId, time);
    });
    return { userMessageId, assistantMessageId };
  }

  /** The number of the newest message, which is also how many there are. */
  lastSeq(conversationId: string): number {
    const sql = 'SELECT coalesce(max(seq), 0) AS seq FROM chat_messages WHERE conversation_id = ?';
    return this.#get<{ seq: number }>(sql, [conversationId])?.seq ?? 0;
  }

  messageByKey(requestKey: string): MessageRow | undefined {
    return this.#get('SELECT * FROM chat_messages WHERE request_key = ?', [requestKey]);
  }

  /** The newest messages, in their order. */
  messages(conversationId: string, limit: number): MessageRow[] {
    const sql = 'SELECT * FROM chat_messages WHERE conversation_id = ? ORDER BY seq DESC LIMIT ?';
    return this.#all<MessageRow>(sql, [conversationId, limit]).reverse();
  }

  /** What the user has written, the newest first. */
  userTexts(conversationId: string): string[] {
    const sql = "SELECT text FROM chat_messages WHERE conversation_id = ? AND role = 'user' ORDER BY seq DESC";
    return this.#all<{ text: string }>(sql, [conversationId]).map(({ text }) => text);
  }

  /** Whether the newest answer of the conversation has. An answer can be large, so none is read for this. */
  hasFailed(conversationId: string): boolean {
    const sql = `
      SELECT error FROM chat_messages WHERE conversation_id = ? AND role = 'assistant' ORDER BY seq DESC LIMIT 1`;
    const hasFailed =
      this.#failed.get(conversationId) ?? Boolean(this.#get<{ error: string | null }>(sql, [conversationId])?.error);
    this.#failed.set(conversationId, hasFailed);
    return hasFailed;
  }

  /** Answers whose run was live when they were last written, the oldest first. */
  openMessages(): MessageRow[] {
    const sql = `
      SELECT * FROM chat_messages WHERE role = 'assistant' AND run_id IS NOT NULL AND text IS NULL
      ORDER BY created_at, seq`;
    return this.#all(sql, []);
  }

  calls(message: MessageRow): ChatToolCall[] {
    return JSON.parse(message.tools_json);
  }

  setCalls(messageId: string, calls: readonly ChatToolCall[]): void {
    this.#write('UPDATE chat_messages SET tools_json = ? WHERE id = ?', [JSON.stringify(calls), messageId]);
  }

  thinking(messageId: string): string {
    return (
      this.#get<{ thinking: string }>('SELECT thinking FROM chat_messages WHERE id = ?', [messageId])?.thinking ?? ''
    );
  }

  setThinking(messageId: string, thinking: string): void {
    this.#write('UPDATE chat_messages SET thinking = ? WHERE id = ?', [thinking, messageId]);
  }

  finishMessage({ id, conversationId, text, error, calls, time }: FinishedMessage): void {
    this.transaction(() => {
      this.#run('UPDATE chat_messages SET text = ?, error = ? WHERE id = ?', [text, error, id]);
      this.setCalls(id, calls);
      this.touch(conversationId, time);
    });
  }

  hasRoomForImage(messageId: string, limits = IMAGE_LIMITS): boolean {
    return this.images(messageId).length < limits.perMessage;
  }

  /** Keeps a step image and gives its id, or null when the answer has its share. The conversation's oldest make room. */
  addImage(image: NewImage, limits = IMAGE_LIMITS): string | null {
    const { conversationId, messageId, callId, width, height, bytes, time } = image;
    return this.transaction(() => {
      if (!this.hasRoomForImage(messageId, limits)) return null;
      const id = randomUUID();
      const sha256 = createHash('sha256').update(bytes).digest('hex');
      this.#run(
        `INSERT INTO chat_images (id, conversation_id, message_id, call_id, width, height, sha256, bytes, created_at)
        VALUES (?, ?, ?, ?, ?, ?, ?, ?, ?)`,
        [id, conversationId, messageId, callId, width, height, sha256, bytes, time],
      );
      this.#run(
        `DELETE FROM chat_images WHERE conversation_id = ? AND id NOT IN (
          SELECT id FROM chat_images WHERE conversation_id = ? ORDER BY rowid DESC LIMIT ?)`,
        [conversationId, conversationId, limits.perConversation],
      );
      return id;
    });
  }

  images(messageId: string): ImageRow[] {
    const sql = `
      SELECT id, call_id, width, height, length(bytes) AS size, sha256 FROM chat_images
      WHERE message_id = ? ORDER BY rowid`;
    return this.#all(sql, [messageId]);
  }

  imageBytes(conversationId: string, imageId: string): Buffer | undefined {
    const sql = 'SELECT bytes FROM chat_images WHERE id = ? AND conversation_id = ?';
    return this.#get<{ bytes: Buffer }>(sql, [imageId, conversationId])?.bytes;
  }

  touch(conversationId: string, time: number): void {
    this.#run('UPDATE chat_conversations SET updated_at = ? WHERE id = ?', [time, conversationId]);
    this.#failed.delete(conversationId);
  }

  #run(sql: string, values: unknown[]): void {
    this.#write(sql, values);
    this.#revision += 1;
  }

  #write(sql: string, values: unknown[]): void {
    keptStatement(this.#db, sql).run(...values);
  }

  #get<Row>(sql: string, values: unknown[]): Row | undefined {
    return keptStatement<unknown[], Row>(this.#db, sql).get(...values);
  }

  #all<Row>(sql: string, values: unknown[]): Row[] {
    return keptStatement<unknown[], Row>(this.#db, sql).all(...values);
  }
}

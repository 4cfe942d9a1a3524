import { randomUUID } from 'node:crypto';
import { type AttachedFile, splitAttachments } from '../../../shared/chat/attachments.ts';
import { modelBeside } from '../../../shared/chat/model-beside.ts';
import { errorMessage } from '../../../shared/error-message.ts';
import { guarded } from '../../../shared/guarded.ts';
import { Listeners } from '../../../shared/listeners.ts';
import type { ThinkingLevel } from '../../../shared/models/thinking-levels.ts';
import type { ChatModelList, ConversationSummary, ConversationView } from '../../../shared/sdk/index.ts';
import { MESSAGE_LIMIT_BYTES } from '../../../shared/size-limits.ts';
import type { Connection } from '../../db/index.ts';
import { createLogger } from '../../logging/index.ts';
import { EntryError } from '../../registry/index.ts';
import { NoRuntimeError } from '../../tool-base/index.ts';
import { ChatStore, type ConversationRow } from './chat-store.ts';
import { ChatViews, MAIN_TITLE } from './chat-views.ts';
import { conversationTitle } from './conversation-title.ts';
import { LiveAnswers } from './live-answers.ts';
import type { ChatRunReceipt, ChatRunsPort, ChatTurn } from './runs-port.ts';

const IMAGE_MAX_BYTES = 262_144;
const IMAGE_MAX_SIDE = 1280;
const IMAGE_CHUNK_BYTES = 24_576;
const MESSAGE_WINDOW = 100;

const log = createLogger('chat');

export interface ChatMessage {
  /** Null starts a new conversation. */
  conversationId: string | null;
  text: string;
  /** Without one, the conversation keeps its model while that is offered. */
  model?: string | null | undefined;
  thinkingLevel?: ThinkingLevel | undefined;
  /** Names the send. Sent again, it gives the first result and starts nothing. */
  requestKey: string;
}

export interface SentMessage {
  conversationId: string;
  messageId: string;
}

export interface StepImage {
  runId: string;
  callId: string;
  width: number;
  height: number;
  jpeg: Uint8Array;
}

/** The user's conversations with the assistant. Each is one session of the chat's app, and each message one run. */
export class ChatService {
  readonly #store: ChatStore;
  readonly #runs: ChatRunsPort;
  readonly #now: () => number;
  readonly #live: LiveAnswers;
  readonly #views: ChatViews;
  readonly #changed = new Listeners();
  readonly #beforeSend = new Listeners<string>();
  /** The conversation of each request key whose send is under way. */
  readonly #sending = new Map<string, string>();

  constructor(db: Connection, runs: ChatRunsPort, now: () => number = Date.now) {
    this.#store = new ChatStore(db);
    this.#runs = runs;
    this.#now = now;
    this.#live = new LiveAnswers({ store: this.#store, runs, now, changed: () => this.#changed.emit() });
    this.#views = new ChatViews(this.#store, this.#live, now);
  }

  async send(message: ChatMessage): Promise<SentMessage> {
    const { text, requestKey } = message;
    if (text.trim() === '' || Buffer.byteLength(text) > MESSAGE_LIMIT_BYTES) {
      throw new EntryError('invalid_args', 'Enter a message of at most 16 KiB.');
    }
    const known = this.#known(message);
    if (known) return known;
    const conversation = this.#stored(message.conversationId);
    const id = message.conversationId ?? randomUUID();
    this.#live.retryEnds();
    if (this.#isAnswering(id) || this.#sending.has(requestKey)) {
      throw new EntryError('unavailable', 'This chat is still answering. Wait, or stop it first.');
    }
    this.#beforeSend.emit(id);
    this.#sending.set(requestKey, id);
    try {
      const model = await this.#pick(message.model, conversation?.model);
      const { thinkingLevel } = message;
      const turn = { model, message: text, requestKey, ...(thinkingLevel && { thinkingLevel }) };
      const receipt = await this.#run(turn, conversation);
      return this.#keepTurn(id, message, model, receipt);
    } finally {
      this.#sending.delete(requestKey);
    }
  }

  /** The answer ends a little later, as the listeners hear. */
  cancel(conversationId: string): { state: 'cancel_requested' | 'no_active_run' } {
    this.#stored(conversationId);
    this.#live.retryEnds();
    const answer = this.#live.ofConversation(conversationId);
    const isRequested = answer && this.#runs.cancel(answer.runId).state === 'cancel_requested';
    return { state: isRequested ? 'cancel_requested' : 'no_active_run' };
  }

  /** Another account has taken the place of theirs. Otherwise a chat would go on, with its whole history, on any. */
  replaceModels(models: ReadonlyMap<string, string>): void {
    for (const [from, to] of models) this.#store.replaceModel(from, to);
    this.#changed.emit();
  }

  remove(conversationId: string): void {
    if (conversationId === this.mainId()) throw new EntryError('invalid_args', 'Main cannot be removed.');
    this.#store.conversation(conversationId);
    this.#live.retryEnds();
    if (this.#isAnswering(conversationId)) {
      throw new EntryError('unavailable', 'Stop this chat before removing it.');
    }
    this.#store.removeConversation(conversationId);
    this.#changed.emit();
  }

  /** The conversation with its newest messages. */
  get(conversationId: string, messageWindow: number = MESSAGE_WINDOW): ConversationView {
    return this.#views.conversationReader(conversationId, messageWindow)();
  }

  /** For whoever reads the conversation at every change: gives the same object until it has changed. */
  reader(conversationId: string): () => ConversationView {
    return this.#views.conversationReader(conversationId, MESSAGE_WINDOW);
  }

  /** The last changed first. */
  list(limit: number): ConversationSummary[] {
    return this.#store.conversations(limit).map((row) => this.#views.summary(row));
  }

  /** The Main chat, then the others. */
  listWithMain(limit: number): ConversationSummary[] {
    return this.listReader(limit)();
  }

  /** For whoever reads the list with Main at every change: gives the same object until it has changed. */
  listReader(limit: number): () => ConversationSummary[] {
    return this.#views.listReader(limit);
  }

  mainId(): string {
    return this.#store.reserveMain(this.#now()).id;
  }

  models(): Promise<ChatModelList> {
    return this.#runs.models();
  }

  /** Answers already while the send is under way. */
  conversationOfRequest(requestKey: string): string | undefined {
    return this.#sending.get(requestKey) ?? this.#store.messageByKey(requestKey)?.conversation_id;
  }

  sessionTitle(sessionId: string): string | null {
    return this.#store.titleOfSession(sessionId);
  }

  /** What the user has written, the newest first. */
  userTexts(conversationId: string): string[] {
    return this.#store.userTexts(conversationId);
  }

  /** What the user has attached to the messages, the newest first. */
  attachments(conversationId: string): AttachedFile[] {
    return this.userTexts(conversationId).flatMap((text) => splitAttachments(text).files.reverse());
  }

  /** Whether the answer of the run would keep another image. */
  hasRoomForImage(runId: string): boolean {
    const answer = this.#live.get(runId);
    return answer !== undefined && this.#store.hasRoomForImage(answer.messageId);
  }

  /** Whether the image was kept: only a live answer takes some. */
  addImage({ runId, callId, width, height, jpeg }: StepImage): boolean {
    const answer = this.#live.get(runId);
    const fits = jpeg.length >= 1 && jpeg.length <= IMAGE_MAX_BYTES && isSide(width) && isSide(height);
    if (!answer || !fits) return false;
    const { conversationId, messageId } = answer;
    const image = { conversationId, messageId, callId, width, height, bytes: jpeg, time: this.#now() };
    if (this.#store.addImage(image) === null) return false;
    this.#changed.emit();
    return true;
  }

  /** One piece of an image, small enough for a phone's message. */
  image(conversationId: string, imageId: string, offset: number): { bytes: string; nextOffset: number | null } {
    const image = this.#store.imageBytes(conversationId, imageId);
    if (!image || !Number.isInteger(offset) || offset < 0 || offset >= image.length) throw new EntryError('not_found');
    const end = Math.min(offset + IMAGE_CHUNK_BYTES, image.length);
    return {
      bytes: Buffer.from(image.subarray(offset, end)).toString('base64'),
      nextOffset: end < image.length ? end : null,
    };
  }

  /** Lets everybody see what was removed behind the service's back, as by the deletion of all data. */
  announceChange(): void {
    this.#store.forget();
    this.#changed.emit();
  }

  onChange(listener: () => void): () => void {
    return this.#changed.listen(guarded(listener));
  }

  /** Called with the conversation's id before its run starts. */
  onBeforeSend(listener: (conversationId: string) => void): () => void {
    return this.#beforeSend.listen((conversationId) => {
      try {
        listener(conversationId);
      } catch (error) {
        log.warn('before-send listener failed:', errorMessage(error));
      }
    });
  }

  close(): void {
    this.#live.close();
    this.#changed.clear();
  }

  /** The result of a send that was already stored. */
  #known({ requestKey, text, conversationId }: ChatMessage): SentMessage | undefined {
    const message = this.#store.messageByKey(requestKey);
    if (!message) return undefined;
    if (message.text !== text || (conversationId !== null && conversationId !== message.conversation_id)) {
      throw new EntryError('invalid_args', 'This request was already used for another message.');
    }
    return { conversationId: message.conversation_id, messageId: message.id };
  }

  /** The conversation's row. A new conversation has none yet. */
  #stored(conversationId: string | null): ConversationRow | undefined {
    return conversationId === null ? undefined : this.#store.begun(conversationId);
  }

  #isAnswering(conversationId: string): boolean {
    return (
      this.#live.ofConversation(conversationId) !== undefined || [...this.#sending.values()].includes(conversationId)
    );
  }

  async #pick(wanted: string | null | undefined, last: string | null | undefined): Promise<string> {
    const offered = await this.#runs.models();
    const isOffered = (model: string) =>
      offered.connections.some(({ models }) => models.some(({ ref }) => ref === model));
    if (wanted) {
      if (isOffered(wanted)) return wanted;
      throw new EntryError('unavailable', 'That model is not available. Pick another model.');
    }
    const model = last && isOffered(last) ? last : (modelBeside(last, offered) ?? offered.default);
    if (!model) throw new EntryError('unavailable', 'Connect an AI account on your desktop.');
    return model;
  }

  async #run(turn: ChatTurn, conversation: ConversationRow | undefined): Promise<ChatRunReceipt> {
    if (!conversation) return this.#runs.start(turn);
    try {
      return await this.#runs.continue({ ...turn, sessionId: conversation.session_id });
    } catch (error) {
      // No answer of this chat ever began, as when the program was ended before, so a new session loses nothing.
      if (error instanceof NoRuntimeError) return this.#runs.start(turn);
      throw error;
    }
  }

  #keepTurn(conversationId: string, message: ChatMessage, model: string, receipt: ChatRunReceipt): SentMessage {
    const { text, requestKey } = message;
    const { sessionId, runId } = receipt;
    const time = this.#now();
    const turn = this.#store.transaction(() => {
      if (this.#store.messageByKey(requestKey)) return undefined;
      if (this.#store.hasConversation(conversationId)) {
        this.#store.setModel(conversationId, model);
        this.#store.setSession(conversationId, sessionId);
      } else {
        const title = this.#store.isMain(conversationId) ? MAIN_TITLE : conversationTitle(text);
        this.#store.createConversation({ id: conversationId, title, sessionId, model, time });
      }
      const sentText = this.#runs.input?.(runId);
      return this.#store.addTurn({ conversationId, text, sentText, requestKey, runId, time });
    });
    if (!turn) return this.#known(message)!;
    this.#live.follow({ runId, conversationId, messageId: turn.assistantMessageId, calls: [] });
    this.#changed.emit();
    return { conversationId, messageId: turn.userMessageId };
  }
}

function isSide(pixels: number): boolean {
  return Number.isInteger(pixels) && pixels >= 1 && pixels <= IMAGE_MAX_SIDE;
}

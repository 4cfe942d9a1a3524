/*
 * Builds what a user sees of a conversation, or of the list of conversations, from stored rows and
 * from answers that are still running. Each reader is a closure with its own cache: it goes back
 * to the store only when the store's `revision` has changed, while live state is looked up at
 * every call and laid over the cached value. An answer without text yet is kept apart from the
 * ended messages and built anew at each call. When nothing is open and nothing changed, a reader
 * gives the same object again.
 */
import type { ConversationSummary, ConversationView, MessageView } from '../../../shared/sdk/index.ts';
import type { ChatStore, ConversationRow, MessageRow } from './chat-store.ts';
import type { LiveAnswers } from './live-answers.ts';
import { toolRow } from './tool-row.ts';

export const MAIN_TITLE = 'Main';

/**
 * Conversations as they are shown. A reader is for one who looks again at every change: it reads each ended message
 * once, and gives the same object until something in it is new.
 */
export class ChatViews {
  readonly #store: ChatStore;
  readonly #live: LiveAnswers;
  readonly #now: () => number;

  constructor(store: ChatStore, live: LiveAnswers, now: () => number) {
    this.#store = store;
    this.#live = live;
    this.#now = now;
  }

  /** Reads the conversation with its newest messages. */
  conversationReader(id: string, messageWindow: number): () => ConversationView {
    // These outlive a single store read: `ended` holds the views built so far and `endedSeq` the
    // sequence number they reach, so the next read asks for later rows only.
    let ended: MessageView[] = [];
    let endedSeq = 0;
    let { wipes } = this.#store;
    const stored = this.#keptWhileStored(() => {
      // A different `wipes` value drops all that was built and starts again from 0. Otherwise
      // views of earlier rows would stay in `ended`.
      if (wipes !== this.#store.wipes) {
        ({ wipes } = this.#store);
        ended = [];
        endedSeq = 0;
      }
      const row = this.#store.begun(id);
      if (!row) return { view: { id, title: MAIN_TITLE, state: 'idle' as const, model: null, messages: [] } };
      const lastSeq = this.#store.lastSeq(id);
      // With a window of 50, an `endedSeq` of 10 and a `lastSeq` of 12 this asks for 2 rows. On a
      // first read with a `lastSeq` of 80 it asks for 50.
      const rows = this.#store.messages(id, Math.min(messageWindow, lastSeq - endedSeq));
      // A last row with null text is still being written. It is taken out here so that its
      // unfinished view never gets into `ended`.
      const open = rows.at(-1)?.text === null ? rows.pop() : undefined;
      ended = [...ended.map((it) => this.#withImagesLeft(it)), ...rows.map((it) => this.#message(it))];
      ended = ended.slice(-messageWindow);
      // The open row does not count as read: with a `lastSeq` of 12 this gives 11, so the next
      // store read fetches row 12 again.
      endedSeq = open ? lastSeq - 1 : lastSeq;
      const { title, model } = row;
      // When there is no more, this is `false`, and spreading it adds no key at all.
      const hasMore = lastSeq > messageWindow && { hasMore: true as const };
      return { view: { id, title, state: this.#stateOf(id), model, messages: ended, ...hasMore }, open };
    });
    return () => {
      const { view, open } = stored();
      if (!open) return view;
      const growing = this.#message({ ...open, thinking: this.#store.thinking(open.id) });
      // The window can be full of ended messages already: 50 of them and the growing one make 51,
      // so the oldest is cut. The state is asked again because the cached one dates from the last
      // store read.
      return { ...view, state: this.#stateOf(id), messages: [...view.messages, growing].slice(-messageWindow) };
    };
  }

  /** Reads the list of conversations: Main, then those that were changed last. */
  listReader(limit: number): () => ConversationSummary[] {
    // The list sits inside an object so that the reader can replace it in the cache. A corrected
    // state then lasts until the next store read.
    const stored = this.#keptWhileStored(() => ({ list: this.#listWithMain(limit) }));
    return () => {
      const kept = stored();
      for (const { conversationId } of this.#live.all()) {
        // A live conversation beyond the limit has index -1, so `line` is undefined and it is
        // skipped. `with` copies the list, so callers get a new list only when a state differs.
        const index = kept.list.findIndex(({ id }) => id === conversationId);
        const line = kept.list[index];
        const state = line && this.#stateOf(conversationId);
        if (state && state !== line.state) kept.list = kept.list.with(index, { ...line, state });
      }
      return kept.list;
    };
  }

  summary({ id, title, updated_at: updatedAt }: ConversationRow): ConversationSummary {
    return { id, title, state: this.#stateOf(id), updatedAt };
  }

  #keptWhileStored<Value>(read: () => Value): () => Value {
    let kept: { revision: number; value: Value } | undefined;
    return () => {
      // The revision is taken before `read` runs. If `read` itself changes the store, the next
      // call sees another revision and reads once more.
      const { revision } = this.#store;
      if (kept?.revision !== revision) kept = { revision, value: read() };
      return kept.value;
    };
  }

  #listWithMain(limit: number): ConversationSummary[] {
    // Main is listed even before it has begun. Until then its line is made from the reserved id
    // and time.
    const { id, reservedAt } = this.#store.reserveMain(this.#now());
    const row = this.#store.begun(id);
    const main: ConversationSummary = row
      ? this.summary(row)
      : { id, title: MAIN_TITLE, state: 'idle', updatedAt: reservedAt };
    // Main may or may not be among the rows read. With a limit of 20, either 19 others are left
    // after the filter or the slice cuts 20 to 19, so the list never exceeds 20.
    const others = this.#store.conversations(limit).filter((conversation) => conversation.id !== id);
    return [main, ...others.slice(0, limit - 1).map((conversation) => this.summary(conversation))];
  }

  #stateOf(conversationId: string): ConversationSummary['state'] {
    // A live answer goes before a stored failure, so an old error does not show while a new answer
    // runs.
    const answer = this.#live.ofConversation(conversationId);
    if (answer) return this.#live.run(answer.runId)?.pendingInteractions.length ? 'waiting' : 'running';
    return this.#store.hasFailed(conversationId) ? 'error' : 'idle';
  }

  /** All that can change in an ended answer: the oldest images of a conversation make room for new ones. */
  #withImagesLeft(message: MessageView): MessageView {
    if (!message.images) return message;
    const left = new Set(this.#store.images(message.id).map(({ id }) => id));
    const images = message.images.filter(({ id }) => left.has(id));
    // Giving back the same object here keeps an unchanged message identical for the caller.
    if (images.length === message.images.length) return message;
    const { images: _, ...rest } = message;
    return images.length > 0 ? { ...rest, images } : rest;
  }

  #message(message: MessageRow): MessageView {
    const { id, role, created_at: createdAt } = message;
    if (role === 'user') {
      const { text, sent_text: sent } = message;
      const redacted = sent !== null && sent !== text && { redactedText: sent };
      return { id, role, createdAt, text: text ?? '', ...redacted, tools: [], interactionIds: [], error: null };
    }
    // Live data counts only while the stored text is null. Once the text is stored, the row is the
    // source, even if the run can still be found.
    const live = message.text === null && message.run_id ? this.#live.get(message.run_id) : undefined;
    const run = live && this.#live.run(live.runId);
    const calls = live?.calls ?? this.#store.calls(message);
    const interactionIds = run?.pendingInteractions ?? [];
    // An image is tied to its tool by the position of the call, counted from 1: the third call
    // gives '3'. An image whose call is not in the list is left out.
    const images = this.#store.images(id).flatMap(({ call_id: callId, ...image }) => {
      const index = calls.findIndex((call) => call.callId === callId);
      return index < 0 ? [] : [{ ...image, tool: String(index + 1) }];
    });
    return {
      id,
      role,
      createdAt,
      text: (live ? run?.output : message.text) ?? '',
      tools: calls.map((call, index) => toolRow(call, index, interactionIds.length > 0)),
      interactionIds,
      error: live ? null : message.error,
      ...(message.thinking && { thinking: message.thinking }),
      ...(images.length > 0 && { images }),
    };
  }
}

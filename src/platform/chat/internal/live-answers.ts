import { errorMessage } from '../../../shared/error-message.ts';
import type { RunSnapshot } from '../../../shared/sdk/index.ts';
import { truncated } from '../../../shared/truncated.ts';
import { whenDiskHasSpace } from '../../db/index.ts';
import { createLogger } from '../../logging/index.ts';
import { EntryError } from '../../registry/index.ts';
import type { ChatStore } from './chat-store.ts';
import type { ChatRunsPort, ChatThinkingEvent, ChatToolEvent } from './runs-port.ts';
import { CHAT_TOOL_NAMES } from './tool-phrases.ts';
import type { ChatToolCall } from './tool-row.ts';

const MAX_TOOL_ROWS = 50;
const MAX_THINKING_LENGTH = 65_536;

const log = createLogger('chat');
const chatTools = new Set(CHAT_TOOL_NAMES);

interface Answer {
  runId: string;
  conversationId: string;
  messageId: string;
  calls: ChatToolCall[];
}

/** An answer whose run is queued or running. */
export interface LiveAnswer extends Answer {
  /** What the completed model messages of the run have thought. */
  thinking: string;
}

/**
 * So begins the result of a tool that could not do what it was asked for, but left the model to try another way: a
 * refused step, a file or record that has changed since, a question that nobody answered.
 */
const REFUSAL = /^\{\s*("ok":\s*false\b|"state":\s*"(conflict|cancelled|expired)")/;

interface LiveAnswersDeps {
  store: ChatStore;
  runs: ChatRunsPort;
  now: () => number;
  /** Called after each change of a live answer. */
  changed: () => void;
}

/** Follows the runs of the answers and stores what they do, until each has ended. */
export class LiveAnswers {
  readonly #deps: LiveAnswersDeps;
  readonly #answers = new Map<string, LiveAnswer>();
  /** Those whose end could not be stored and is tried again. */
  readonly #unstored = new Set<Answer>();
  readonly #subscriptions: (() => void)[];

  constructor(deps: LiveAnswersDeps) {
    this.#deps = deps;
    const { store, runs } = deps;
    for (const message of store.openMessages()) {
      const { id, run_id: runId, conversation_id: conversationId } = message;
      this.follow({ runId: runId!, conversationId, messageId: id, calls: store.calls(message) });
    }
    this.#subscriptions = [
      runs.onChange(() => this.#runsChanged()),
      runs.onToolEvent((event) => this.#toolEvent(event)),
      runs.onThinking((event) => this.#thinkingEvent(event)),
    ];
  }

  /** The answer has just been stored, or the program ended while it was live. */
  follow(answer: Answer): void {
    const run = this.run(answer.runId);
    if (isActive(run)) this.#answers.set(answer.runId, { ...answer, thinking: '' });
    else this.#finish(answer, run);
  }

  get(runId: string): LiveAnswer | undefined {
    return this.#answers.get(runId);
  }

  all(): Iterable<LiveAnswer> {
    return this.#answers.values();
  }

  ofConversation(conversationId: string): LiveAnswer | undefined {
    return this.#answers.values().find((answer) => answer.conversationId === conversationId);
  }

  /** Nothing when the run is gone. */
  run(runId: string): RunSnapshot | undefined {
    try {
      return this.#deps.runs.run(runId);
    } catch (error) {
      if (error instanceof EntryError && error.code === 'not_found') return undefined;
      throw error;
    }
  }

  close(): void {
    for (const unsubscribe of this.#subscriptions.splice(0)) unsubscribe();
  }

  /** Ends the answers whose end could not be stored when their run ended. */
  retryEnds(): void {
    const { size } = this.#answers;
    this.#finishEnded();
    if (this.#answers.size < size) this.#deps.changed();
  }

  #runsChanged(): void {
    if (this.#answers.size === 0) return;
    this.#finishEnded();
    this.#deps.changed();
  }

  #finishEnded(): void {
    for (const answer of [...this.#answers.values()]) {
      try {
        this.#finishIfEnded(answer);
      } catch (error) {
        log.warn(`chat run read failed (run=${answer.runId}): ${errorMessage(error)}`);
        void this.#finishLater(answer, error);
      }
    }
  }

  #finishIfEnded(answer: Answer): void {
    const run = this.run(answer.runId);
    if (!isActive(run)) this.#finish(answer, run);
  }

  /** No change may follow that would try it again, and the chat would seem to answer for ever. */
  async #finishLater(answer: Answer, failure: unknown): Promise<void> {
    if (this.#unstored.has(answer)) return;
    this.#unstored.add(answer);
    await whenDiskHasSpace(failure, () => {
      if (this.#answers.get(answer.runId) !== answer) return;
      this.#finishIfEnded(answer);
      this.#deps.changed();
    });
    this.#unstored.delete(answer);
  }

  #finish({ runId, conversationId, messageId, calls }: Answer, run: RunSnapshot | undefined): void {
    const ended = run?.state === 'completed' ? 'done' : 'failed';
    this.#deps.store.finishMessage({
      id: messageId,
      conversationId,
      text: run?.output ?? '',
      error: run?.state === 'failed' ? run.error || 'The chat could not finish this answer.' : null,
      calls: calls.map((call) => (call.state === 'running' ? { ...call, state: ended } : call)),
      time: this.#deps.now(),
    });
    this.#answers.delete(runId);
  }

  #toolEvent({ runId, toolCallId, toolName, phase, isError, input, output }: ChatToolEvent): void {
    const answer = this.#answers.get(runId);
    if (!answer || !chatTools.has(toolName)) return;
    const { calls, messageId } = answer;
    const time = this.#deps.now();
    if (phase === 'start') {
      if (calls.length >= MAX_TOOL_ROWS) return;
      const call: ChatToolCall = { callId: toolCallId, tool: toolName, state: 'running', startedAt: time };
      calls.push(input === undefined ? call : { ...call, input });
    } else {
      const call = calls.find(({ callId }) => callId === toolCallId);
      if (call) {
        call.state = isError || (output && REFUSAL.test(output)) ? 'failed' : 'done';
        if (output !== undefined) call.output = output;
        if (call.startedAt !== undefined) call.elapsedMs = Math.max(0, time - call.startedAt);
      }
    }
    this.#deps.store.setCalls(messageId, calls);
    this.#deps.changed();
  }

  #thinkingEvent({ runId, text, complete }: ChatThinkingEvent): void {
    const answer = this.#answers.get(runId);
    if (!answer) return;
    const thinking = truncated([answer.thinking, text].filter(Boolean).join('\n\n'), MAX_THINKING_LENGTH);
    if (complete) answer.thinking = thinking;
    this.#deps.store.setThinking(answer.messageId, thinking);
    this.#deps.changed();
  }
}

function isActive(run: RunSnapshot | undefined): run is RunSnapshot {
  return run?.state === 'queued' || run?.state === 'running';
}

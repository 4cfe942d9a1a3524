import { setTimeout as wait } from 'node:timers/promises';
import {
  type Api,
  type AssistantMessage,
  type AssistantMessageEvent,
  isRecoverableLength,
  type Model,
  type SimpleStreamOptions,
} from '@earendil-works/pi-ai';
import { HttpWatch } from '../../../../platform/network/index.ts';
import { Listeners } from '../../../../shared/listeners.ts';
import type { ModelFailureKind } from '../../../../shared/models/model-failure.ts';
import { failureKind } from './failure-kind.ts';
import { isUsedUp, minuteLimitPause } from './usage-limits.ts';

export interface AnswerRequest {
  model: Model<Api>;
  options: SimpleStreamOptions | undefined;
  /** Whether the request ends with what the user wrote. After the results of tools, a model may have nothing to add. */
  needsReply: boolean;
  send(options: SimpleStreamOptions): AsyncIterable<AssistantMessageEvent>;
  onFailure(kind: ModelFailureKind | undefined): void;
}

/**
 * How long a model may be silent. Before it writes, and between its texts, it may think. After a text it hardly pauses,
 * but some providers hold back a long tool call until it is whole.
 */
const PATIENCE = { withinTextMs: 3 * 60_000, otherwiseMs: 10 * 60_000, afterWakingMs: 30_000 };

/** Without the words that make the toolkit try again: the user has waited long enough, or would get the same. */
const FINAL: { [Kind in ModelFailureKind]?: string } = {
  silence: 'The provider fell silent',
  refusal: 'The provider refuses the content',
};
const USED_UP = 'The usage limit is reached';
/** With them. */
const EMPTY = 'The answer ended without a text';
const TOO_FAST = 'Too many requests within a minute';
const CUT_OFF = 'fetch failed';

const wakes = new Listeners();

/**
 * Once the computer has slept, the connections of answers under way may be silent for good. Those that stay silent are
 * asked for again, when the network has had the time to come back.
 */
export function renewAnswers(): void {
  wakes.emit();
}

/** The events of an answer. One that falls silent ends as a failure, and each failure is reported by its kind. */
export async function* watchedAnswer(
  { model, options, needsReply, send, onFailure }: AnswerRequest,
  patience = PATIENCE,
): AsyncGenerator<AssistantMessageEvent> {
  const gaveUp = new AbortController();
  const signal = options?.signal ? AbortSignal.any([options.signal, gaveUp.signal]) : gaveUp.signal;
  const http = new HttpWatch();
  let isCutOff = false;
  const giveUpAfter = (ms: number) => setTimeout(() => gaveUp.abort(), ms);
  let heardAt = performance.now();
  let timer = giveUpAfter(patience.otherwiseMs);
  const stopListening = wakes.listen(() => {
    clearTimeout(timer);
    timer = setTimeout(() => {
      isCutOff = true;
      gaveUp.abort();
    }, patience.afterWakingMs);
  });
  try {
    // With a retry of its own, the library waits as long as a provider asks, up to a minute.
    for await (const event of send({ ...options, maxRetries: 1, ...http.options(model.api), signal })) {
      clearTimeout(timer);
      const pauseMs = event.type === 'error' ? minuteLimitPause(event.error.errorMessage) : undefined;
      if (event.type === 'error' && pauseMs !== undefined) {
        onFailure('busy');
        await wait(pauseMs, undefined, { signal: options?.signal }).catch(() => {}); // the toolkit sees the stop itself
        yield { ...event, error: { ...event.error, errorMessage: TOO_FAST } };
        return;
      }
      if (event.type === 'error' && !options?.signal?.aborted) {
        // `fetch` itself gives up after some minutes without a byte, and the library would begin anew.
        const brokeOffLate = typeof http.failure !== 'number' && performance.now() - heardAt >= patience.withinTextMs;
        const isSilent = gaveUp.signal.aborted || brokeOffLate;
        const kind = isCutOff ? 'connection' : isSilent ? 'silence' : kindOf(event.error, http);
        onFailure(kind);
        const errorMessage = isCutOff ? CUT_OFF : ((kind && FINAL[kind]) ?? textForToolkit(event.error));
        const error = { ...event.error, stopReason: 'error' as const, ...(errorMessage && { errorMessage }) };
        yield { type: 'error', reason: 'error', error };
        return;
      }
      // The toolkit shortens a history that left no room for more than thoughts, other than for a summary.
      const hadNoRoom =
        event.type === 'done' && !options?.maxTokens && isRecoverableLength(event.message, model.maxTokens);
      if (event.type === 'done' && event.reason !== 'toolUse' && needsReply && !hadNoRoom && isEmpty(event.message)) {
        onFailure('silence');
        yield { type: 'error', reason: 'error', error: { ...event.message, stopReason: 'error', errorMessage: EMPTY } };
        return;
      }
      yield event;
      heardAt = performance.now();
      timer = giveUpAfter(event.type === 'text_delta' ? patience.withinTextMs : patience.otherwiseMs);
    }
  } finally {
    stopListening();
    clearTimeout(timer);
  }
}

function kindOf(
  { errorMessage = '', content }: AssistantMessage,
  { failure }: HttpWatch,
): ModelFailureKind | undefined {
  // Google gives nothing more where it blocks what was sent.
  if (content.length === 0 && /^Google .*without a finish reason/.test(errorMessage)) return 'refusal';
  return failureKind(errorMessage, failure);
}

/** In place of a text by which the toolkit would decide wrongly whether to try again. */
function textForToolkit({ errorMessage = '' }: AssistantMessage): string | undefined {
  if (isUsedUp(errorMessage)) return USED_UP;
  return errorMessage.includes('MALFORMED_FUNCTION_CALL') ? EMPTY : undefined; // as Google's models now and then write
}

function isEmpty({ content }: AssistantMessage): boolean {
  return content.every((part) => part.type === 'thinking' || (part.type === 'text' && !part.text.trim()));
}

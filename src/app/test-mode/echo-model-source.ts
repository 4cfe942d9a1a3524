import { setTimeout as sleep } from 'node:timers/promises';
import {
  type Api,
  type AssistantMessage,
  type AssistantMessageEventStream,
  type Context,
  createAssistantMessageEventStream,
  type Model,
} from '@earendil-works/pi-ai';
import type { ModelSource } from '../../capabilities/harness/index.ts';
import { errorMessage } from '../../shared/error-message.ts';
import { answeredBy } from './answered-by.ts';
import { askUserStep, browserToolStep, submitStep } from './browser-steps.ts';
import { phoneChatStep, platformStep } from './chat-steps.ts';
import { lastUserMessage } from './last-user-message.ts';

export const ECHO_FAILURE_MESSAGE = 'Test chat service unavailable';

export interface EchoKnobs {
  /** The wait before any answer. */
  delayMs: number;
  /** Every answer is a failure of the provider. */
  fail: boolean;
  /** The text that asks a question and saves a profile note is answered with those tool calls. */
  platformTools?: boolean;
  /** The texts that fill and send the form of the chat's page are answered with those tool calls. */
  browserTools?: boolean;
  /** The texts that drive the chat's tools are answered with their calls. */
  phoneChatTools?: boolean;
  /** A reply starts with a thinking part. */
  thinking?: boolean;
}

const ZERO_USAGE: AssistantMessage['usage'] = {
  input: 0,
  output: 0,
  cacheRead: 0,
  cacheWrite: 0,
  totalTokens: 0,
  cost: { input: 0, output: 0, cacheRead: 0, cacheWrite: 0, total: 0 },
};

/** The user's real models, except that each answers with what it was told, and without a network. */
export function createEchoModelSource(inner: ModelSource, knobs: EchoKnobs): ModelSource {
  return answeredBy(inner, (model, context, options) =>
    echoStream(model, echo(model, context, knobs, options?.signal)),
  );
}

function echoStream(model: Model<Api>, answer: Promise<AssistantMessage>): AssistantMessageEventStream {
  const stream = createAssistantMessageEventStream();
  stream.push({ type: 'start', partial: message(model, '', 'pending') });
  void answer.then((final) => {
    const { stopReason } = final;
    if (stopReason === 'error' || stopReason === 'aborted') {
      stream.push({ type: 'error', reason: stopReason, error: final });
    } else {
      stream.push({ type: 'done', reason: stopReason === 'toolUse' ? 'toolUse' : 'stop', message: final });
    }
  });
  return stream;
}

async function echo(
  model: Model<Api>,
  context: Context,
  { delayMs, fail, thinking, platformTools, browserTools, phoneChatTools }: EchoKnobs,
  signal?: AbortSignal,
): Promise<AssistantMessage> {
  const reply = replyTo(context);
  if (delayMs > 0) await sleep(delayMs, undefined, signal && { signal }).catch(() => {}); // an abort only ends the wait
  if (signal?.aborted) return message(model, reply.slice(0, Math.ceil(reply.length / 2)), 'aborted');
  if (fail) return failure(model, ECHO_FAILURE_MESSAGE);
  try {
    const step =
      (platformTools && platformStep(context)) ||
      (browserTools && (browserToolStep(context) ?? submitStep(context) ?? askUserStep(context))) ||
      (phoneChatTools && phoneChatStep(context));
    if (step) return { ...message(model, '', 'stop'), ...step };
  } catch (error) {
    return failure(model, errorMessage(error)); // a tool's result was not what its step reads
  }
  const answer = message(model, reply, 'stop');
  if (thinking) answer.content.unshift({ type: 'thinking', thinking: 'Considering the request.' });
  return answer;
}

function replyTo(context: Context): string {
  const { text, images } = lastUserMessage(context);
  return `Echo: ${text}${images ? ` [${images} image${images > 1 ? 's' : ''}]` : ''}`;
}

const failure = (model: Model<Api>, reason: string): AssistantMessage => ({
  ...message(model, '', 'error'),
  errorMessage: reason,
});

function message(model: Model<Api>, text: string, stopReason: AssistantMessage['stopReason']): AssistantMessage {
  return {
    role: 'assistant',
    content: text ? [{ type: 'text', text }] : [],
    api: model.api,
    provider: model.provider,
    model: model.id,
    usage: ZERO_USAGE,
    stopReason,
    timestamp: Date.now(),
  };
}

import type { Message, Models } from '@earendil-works/pi-ai';
import { lazyStream } from '@earendil-works/pi-ai/api/lazy';
import { type ModelFailureKind, thrownFailureKind } from '../../../../shared/models/model-failure.ts';
import type { ContentRedactor } from '../privacy/content-redactor.ts';
import { redactedPrompt } from '../privacy/redacted-prompt.ts';
import { withFittingResults } from './fitting-results.ts';
import { ReasoningSummaries } from './reasoning-summary.ts';
import { withRecentPictures } from './recent-pictures.ts';
import { withPicturesLast } from './result-pictures.ts';
import { fittingSummaryRequest } from './summary-request.ts';
import { withUsableThoughts } from './usable-thoughts.ts';
import { withOwnCallIds, withValidCalls } from './valid-calls.ts';
import { watchedAnswer } from './watched-answer.ts';

/**
 * Tokens. Many models are listed with a million, but smaller plans refuse more than this, some as too much for one minute,
 * and never say that the request is too long.
 */
export const SURE_WINDOW = 200_000;
/** With what the model may think first. */
const SUMMARY_TOKENS = 40_000;

export interface RequestListener {
  onRequest(): void;
  /** Why the newest one failed, as far as that is known. */
  onFailure(kind: ModelFailureKind | undefined): void;
}

/**
 * The models of a run as the toolkit gets them. Every request passes here, also those for the summary of a long
 * history. The toolkit's own hooks would not do: it swallows their errors and sends the request as it was. Here a
 * failure becomes the answer.
 *
 * The prompt and the whole history are redacted again for each request, since the user's profile may have gained
 * values.
 *
 * `leftOutSummary`: what the toolkit does not take over into the summary that it asks for.
 */
export function guardedModels(
  models: Models,
  redactor: ContentRedactor,
  refuseWithoutAccess: () => void,
  { onRequest, onFailure }: RequestListener,
  leftOutSummary: () => string | undefined = () => undefined,
): Models {
  const callIds = new Set<string>(); // of the whole run, since a summary takes the place of the first calls
  const summaries = new ReasoningSummaries();
  const send = (
    fit: (history: Message[], contextWindow: number) => Message[],
    ...[model, context, options]: Parameters<Models['streamSimple']>
  ): ReturnType<Models['streamSimple']> =>
    lazyStream(model, async () => {
      onRequest();
      const messages = await Promise.all(context.messages.map((message) => redactor.message(message)));
      const toolNames = (context.tools ?? []).map(({ name }) => name);
      const systemPrompt = redactedPrompt(context.systemPrompt ?? '', toolNames, (text) => redactor.name(text));
      refuseWithoutAccess();
      // A failure of the sign-in has its class only here: the stream would give no more than its text.
      await models.getAuth(model, options).catch((error) => {
        onFailure(thrownFailureKind(error));
        throw error;
      });
      const usable = withUsableThoughts(withValidCalls(withRecentPictures(messages as Message[])), model);
      const history = model.api.startsWith('google') ? withPicturesLast(usable) : usable;
      const prompt = { ...context, systemPrompt, messages: fit(history, Math.min(model.contextWindow, SURE_WINDOW)) };
      const answer = watchedAnswer({
        model,
        options,
        needsReply: messages.at(-1)?.role === 'user',
        send: (watched) => summaries.send(watched, (it) => models.streamSimple(model, prompt, it)),
        onFailure,
      });
      for (const message of history) if (message.role === 'toolResult') callIds.add(message.toolCallId);
      return withOwnCallIds(answer, callIds);
    });
  const guarded: Partial<Models> = {
    streamSimple: (...request) => send(withFittingResults, ...request),
    // The toolkit completes only summaries, and leaves so little for them that one could be without a word.
    async completeSimple(model, context, options) {
      const maxTokens = Math.min(model.maxTokens, SUMMARY_TOKENS);
      const summary = await send(fittingSummaryRequest, model, context, { ...options, maxTokens }).result();
      const earlier = leftOutSummary();
      if (!earlier) return summary;
      const text = `Before this turn:\n\n${earlier}\n\n`;
      return { ...summary, content: [{ type: 'text', text }, ...summary.content] };
    },
  };
  return new Proxy(models, {
    get(target, name) {
      const value = Reflect.get(guarded, name) ?? Reflect.get(target, name);
      return typeof value === 'function' ? value.bind(target) : value;
    },
  });
}

import type { Api, AssistantMessage, AssistantMessageEvent, Model, Models } from '@earendil-works/pi-ai';
import { lazyStream } from '@earendil-works/pi-ai/api/lazy';
import { HttpWatch } from '../../../platform/network/index.ts';
import { withoutSecrets } from './provider-library.ts';

/** The sign-in behind the models. */
export interface AnsweringSignIn {
  /** What the next request goes out with. */
  secret(signal?: AbortSignal): Promise<string>;
  accepted(): void;
  /** Another secret to try, if there is one. */
  renewed(refused: string, signal?: AbortSignal): Promise<string | undefined>;
  refused(secret: string): void;
}

/**
 * The models of a connection as its runs use them: a refused sign-in is refreshed once, and what fails is told without
 * the secrets that providers quote.
 */
export function answeringModels(models: Models, signIn: AnsweringSignIn): Models {
  const streamSimple: Models['streamSimple'] = (model, context, options) =>
    lazyStream(model, async () => {
      const ask = async () => {
        const http = new HttpWatch(options?.fetch);
        const watched = { ...options, ...http.options(model.api) };
        const events = models.streamSimple(model, context, watched)[Symbol.asyncIterator]();
        const { value: first } = await events.next();
        return { first, events, isRefused: first?.type === 'error' && isSignInRefused(first.error, http) };
      };
      let secret = await signIn.secret(options?.signal);
      let answer = await ask();
      if (answer.isRefused) {
        const next = await signIn.renewed(secret, options?.signal);
        if (next) {
          secret = next;
          answer = await ask();
        }
      }
      if (answer.isRefused) signIn.refused(secret);
      else if (answer.first?.type !== 'error') signIn.accepted();
      return shownEvents(answer.first, answer.events, secret);
    });
  const getAuth = async (of: string | Model<Api>, options?: Parameters<Models['getAuth']>[1]) => {
    await signIn.secret(options?.signal);
    return models.getAuth(of as Model<Api>, options);
  };
  return Object.assign(Object.create(models), { streamSimple, getAuth });
}

/** One provider refuses a wrong key like a wrong request, and another one a revoked sign-in like a lack of rights. */
function isSignInRefused({ errorMessage = '' }: AssistantMessage, { failure }: HttpWatch): boolean {
  return failure === 401 || /\bAPI_KEY_INVALID\b|token has been revoked/.test(errorMessage);
}

async function* shownEvents(
  first: AssistantMessageEvent | undefined,
  rest: AsyncIterator<AssistantMessageEvent>,
  secret: string,
): AsyncGenerator<AssistantMessageEvent> {
  for (let event = first; event; event = (await rest.next()).value) {
    if (event.type !== 'error') {
      yield event;
      continue;
    }
    const { diagnostics: _, ...error } = event.error; // they hold the same text, and a stack
    if (error.errorMessage) error.errorMessage = withoutSecrets(error.errorMessage, secret);
    yield { ...event, error };
  }
}

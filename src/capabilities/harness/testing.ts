import { createModels } from '@earendil-works/pi-ai';
import {
  type FauxContentBlock,
  type FauxResponseStep,
  fauxAssistantMessage,
  fauxProvider,
  type RegisterFauxProviderOptions,
} from '@earendil-works/pi-ai/providers/faux';
import type { ModelSelection } from './internal/toolkit/toolkit.ts';

export {
  fauxText as text,
  fauxThinking as thinking,
  fauxToolCall as toolCall,
} from '@earendil-works/pi-ai/providers/faux';

export interface ScriptedModel extends ModelSelection {
  /** Adds what the model gives to its next requests, in order. A function sees the request first. */
  answers(...steps: FauxResponseStep[]): void;
  /** How many requests have reached the model. */
  requests(): number;
}

/** A model that answers as told, for runs through the real toolkit. */
export function scriptedModel(options: RegisterFauxProviderOptions = {}, connection = 'ai:scripted:1'): ScriptedModel {
  const faux = fauxProvider({ provider: 'scripted', ...options });
  const models = createModels();
  models.setProvider(faux.provider);
  const model = faux.getModel();
  return {
    connection,
    modelId: model.id,
    model,
    models,
    answers: (...steps) => faux.appendResponses(steps),
    requests: () => faux.state.callCount,
  };
}

/** One answer of the model. With tool calls in it, the run goes on after their results. */
export function answer(...parts: (string | FauxContentBlock)[]) {
  const content = parts.map((part) => (typeof part === 'string' ? { type: 'text' as const, text: part } : part));
  const callsTools = content.some(({ type }) => type === 'toolCall');
  return fauxAssistantMessage(content, { stopReason: callsTools ? 'toolUse' : 'stop' });
}

/** A request that the provider refuses. */
export function providerFailure(errorMessage: string) {
  return fauxAssistantMessage([], { stopReason: 'error', errorMessage });
}

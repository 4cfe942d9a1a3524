import { createModels } from '@earendil-works/pi-ai';
import { fauxAssistantMessage, fauxProvider } from '@earendil-works/pi-ai/providers/faux';
import type { ModelSource } from '../../capabilities/harness/index.ts';
import { answeredBy } from './answered-by.ts';
import { demoTalk } from './demo-talk.ts';

/** The user's real models, except that a scripted assistant speaks in their place, word by word and without a network. */
export function createDemoModelSource(inner: ModelSource): ModelSource {
  return answeredBy(inner, (model, context, options) => {
    const { api, provider } = model;
    const speaker = fauxProvider({ api, provider, tokensPerSecond: 60, tokenSize: { min: 1, max: 2 } });
    const { content, stopReason } = demoTalk(context);
    speaker.appendResponses([fauxAssistantMessage(content, { stopReason })]);
    const models = createModels();
    models.setProvider(speaker.provider);
    return models.streamSimple(model, context, options);
  });
}

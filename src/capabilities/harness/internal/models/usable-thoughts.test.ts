/*
 * Checks which thoughts of earlier answers are sent back, depending on the API and on the model
 * that gave them. One history goes through for three APIs, and each answer is reduced to the types
 * of its remaining parts.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { Api, AssistantMessage, Message, Model } from '@earendil-works/pi-ai';
import { withUsableThoughts } from './usable-thoughts.ts';

const thought = { type: 'thinking', thinking: 'Hm' } as const;
const text = { type: 'text', text: 'Hi' } as const;
const blank = { type: 'text', text: '\n\n' } as const;
const question: Message = { role: 'user', content: 'Go', timestamp: 0 };

/** The parts that a model gets of its own answers, and of one that another model gave. */
function seen(api: string): string[] {
  const model = { provider: 'p', api, id: 'm' } as unknown as Model<Api>;
  const answer = (id: string, ...content: AssistantMessage['content']) =>
    ({ role: 'assistant', provider: 'p', api, model: id, content }) as unknown as AssistantMessage;
  // Provider and API are the same throughout, so only the model's id sets the first answer apart.
  // The second question separates the older answers from the newest.
  const history = [
    ...[question, answer('other', thought, text), answer('m', thought, text), answer('m', thought, blank)],
    ...[question, answer('m', thought, text, thought)],
  ];
  return withUsableThoughts(history, model).flatMap((it) =>
    it.role === 'assistant' ? String(it.content.map(({ type }) => type)) : [],
  );
}

test('no answer ends with a thought where that is refused, and none reaches another model or, where it is sealed, another account', () => {
  // Blank text does not save the thought before it: both go, and the third answer is left empty.
  assert.deepEqual(seen('anthropic-messages'), ['text', 'thinking,text', '', 'thinking,text']);
  assert.deepEqual(seen('openai-completions'), ['text', 'thinking,text', 'thinking,text', 'thinking,text,thinking']);
  // Here even the model's own thoughts are gone from answers before the newest question.
  assert.deepEqual(seen('openai-codex-responses'), ['text', 'text', 'text', 'thinking,text']);
});

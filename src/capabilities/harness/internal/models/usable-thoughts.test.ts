import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { AssistantMessage, Message } from '@earendil-works/pi-ai';
import { withUsableThoughts } from './usable-thoughts.ts';

const thought = { type: 'thinking', thinking: 'Hm' } as const;
const text = { type: 'text', text: 'Hi' } as const;
const question: Message = { role: 'user', content: 'Go', timestamp: 0 };
const answer = (...content: AssistantMessage['content']) =>
  ({ role: 'assistant', model: 'm', content }) as unknown as AssistantMessage;
const history = [question, answer(thought, text), answer(thought), question, answer(thought, text, thought)];

const seen = (api: string) =>
  withUsableThoughts(history, api).flatMap((it) =>
    it.role === 'assistant' ? `${it.model} ${it.content.map(({ type }) => type)}` : [],
  );

test('no answer ends with a thought, and another account gets none that is sealed for the one before', () => {
  assert.deepEqual(seen('anthropic-messages'), ['m thinking,text', 'm ', 'm thinking,text']);
  assert.deepEqual(seen('openai-codex-responses'), [' text', ' ', 'm thinking,text']);
});

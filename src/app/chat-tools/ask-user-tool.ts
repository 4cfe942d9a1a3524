/*
 * Lets the model ask the user something during a run and gives it the answer as a JSON result. The
 * tool renames the model's snake_case fields and passes on the abort signal.
 */
import Type, { type Static } from 'typebox';
import type { ModelTool } from '../../platform/tool-base/index.ts';
import { closed, text } from '../../shared/sdk/schemas.ts';
import { jsonResult } from './json-result.ts';

const Question = closed({
  question: text(1, 2_000),
  field_label: text(0, 200),
  attribute_name: text(0, 200),
  pii: Type.Boolean(),
  options: Type.Optional(Type.Array(text(0, 200), { maxItems: 20 })),
});

export const askUserTool: ModelTool = {
  name: 'ask_user',
  label: 'Ask a question',
  description: 'Ask the user a question. This does not save Profile fields.',
  parameters: Question,
  async execute(_toolCallId, args: Static<typeof Question>, _onUpdate, { interactions }, _invocation, { abortSignal }) {
    // Not every run has someone to ask.
    if (!interactions) throw new Error('Questions are unavailable.');
    const { question, field_label: fieldLabel, attribute_name: attributeName, pii, options } = args;
    // Options that were not given are left out altogether, while an empty list is kept.
    const request = { question, fieldLabel, attributeName, pii, ...(options && { options }) };
    return jsonResult(await interactions.ask(request, abortSignal));
  },
};

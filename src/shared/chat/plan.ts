import Type, { type Static } from 'typebox';
import { closed, oneOf } from '../sdk/schemas.ts';
import { chatText } from './chat-text.ts';

/** The agent's own report of its plan; no proof that work was done. */
export const chatPlanSchema = closed({
  explanation: Type.Optional(chatText(0, 1000)),
  plan: Type.Array(closed({ step: chatText(1, 500), status: oneOf('pending', 'in_progress', 'completed') }), {
    minItems: 1,
    maxItems: 20,
  }),
});
export type ChatPlan = Static<typeof chatPlanSchema>;

import Type, { type Static } from 'typebox';
import { mutate, subscribe } from '../contract.ts';
import { closed, IdText, oneOf, RequestKey, text } from '../schemas.ts';

/** One approval or question that waits for the user. Private values in its texts are masked. */
export const InteractionView = closed({
  execution: closed({ kind: oneOf('harness', 'script', 'call'), runId: Type.String() }),
  id: Type.String(),
  appId: Type.String(),
  runId: Type.String(),
  kind: oneOf('approval', 'question'),
  title: Type.String(),
  summary: Type.String(),
  connection: Type.String(),
  options: Type.Array(Type.String()),
  pii: Type.Boolean(),
  createdAt: Type.Number(),
  expiresAt: Type.Number(),
});
export type InteractionView = Static<typeof InteractionView>;

/** For the owner alone: an app gets no more than the view. */
const PendingInteraction = closed({
  ...InteractionView.properties,
  /** What an approval of a run is about: what the call does, in words where there are some. Long texts are cut. */
  call: Type.Optional(
    closed({ name: Type.String(), args: Type.Array(closed({ name: Type.String(), text: Type.String() })) }),
  ),
});
export type PendingInteraction = Static<typeof PendingInteraction>;

/** A decision settles an approval, an answer a question. */
const InteractionReply = closed({
  interactionId: IdText,
  requestKey: RequestKey,
  answer: Type.Optional(text(1, 65_536)),
  decision: Type.Optional(oneOf('approved', 'denied')),
});
export type InteractionReply = Static<typeof InteractionReply>;

export const interactionsContracts = {
  'interactions.pending': subscribe(closed({}), closed({ interactions: Type.Array(PendingInteraction) }), 'latest'),
  'interactions.resolve': mutate(InteractionReply, closed({ state: Type.Literal('answered') })),
};

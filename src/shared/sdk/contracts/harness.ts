/*
 * Sets the shapes of harness sessions and their runs. `harness.start` opens a session with its
 * first run and `harness.continue` adds a run to a session; both return a receipt at once, whose
 * `runId` serves to read, watch or cancel the run. Questions and approvals of a run come through
 * `harness.interactions` and are settled with `harness.answer`.
 */
import Type, { type Static } from 'typebox';
import { mutate, read, subscribe } from '../contract.ts';
import {
  CancelOutcome,
  closed,
  IdText,
  MAX_INTEGER,
  ModelCatalog,
  NextCursor,
  oneOf,
  orNull,
  PageCursor,
  PageLimit,
  RequestKey,
  text,
} from '../schemas.ts';
import { InteractionView } from './interactions.ts';

/**
 * `pendingInteractions` holds ids alone; their texts come from `harness.interactions`. `error` is
 * null where there is none.
 */
export const RunSnapshot = closed({
  sessionId: IdText,
  runId: IdText,
  appId: IdText,
  profile: IdText,
  definitionRevision: Type.String(),
  model: Type.String(),
  state: oneOf('queued', 'running', 'completed', 'failed', 'cancelled', 'interrupted'),
  createdAt: Type.Number(),
  updatedAt: Type.Number(),
  revision: Type.Integer({ maximum: MAX_INTEGER }),
  pendingInteractions: Type.Array(IdText),
  output: Type.String(),
  partial: Type.Boolean(),
  error: orNull(Type.String()),
});
export type RunSnapshot = Static<typeof RunSnapshot>;

/**
 * `latestRun` is not nullable, so a session without a run cannot be expressed.
 */
export const SessionSnapshot = closed({
  sessionId: IdText,
  appId: IdText,
  profile: IdText,
  createdAt: Type.Number(),
  latestRun: RunSnapshot,
});
export type SessionSnapshot = Static<typeof SessionSnapshot>;

const RunReceipt = closed({ sessionId: IdText, runId: IdText });
const RunAddress = closed({ runId: IdText });
/**
 * A plain object, not a schema, so that both calls can spread it. Only `harness.start` adds a
 * profile; `harness.continue` names a session, which already has one.
 */
const startFields = { model: IdText, message: text(1, 262_144), requestKey: RequestKey };

export const harnessContracts = {
  'harness.models': read(closed({}), ModelCatalog),
  'harness.start': mutate(closed({ ...startFields, profile: IdText }), RunReceipt),
  'harness.continue': mutate(closed({ ...startFields, sessionId: IdText }), RunReceipt),
  'harness.get': read(closed({ sessionId: IdText }), SessionSnapshot),
  'harness.list': read(
    closed({ cursor: Type.Optional(PageCursor), limit: Type.Optional(PageLimit) }),
    closed({ sessions: Type.Array(SessionSnapshot), nextCursor: NextCursor }),
  ),
  'harness.getRun': read(RunAddress, RunSnapshot),
  'harness.watch': subscribe(RunAddress, RunSnapshot, 'latest'),
  'harness.cancel': mutate(RunAddress, CancelOutcome),
  'harness.interactions': subscribe(RunAddress, closed({ interactions: Type.Array(InteractionView) }), 'latest'),
  'harness.answer': mutate(
    closed({ interactionId: IdText, answer: text(1, 65_536), requestKey: RequestKey }),
    closed({ state: Type.Literal('answered') }),
  ),
};

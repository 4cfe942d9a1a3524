/*
 * Defines the schemas of script runs and builds two tables of entry contracts from them. A run
 * starts with an answer that holds only its `runId`; that id, together with an `appId`, then
 * addresses reading, watching and cancelling. Listings carry summaries, while the result comes
 * only with the view of a single run. The second table reuses the contract objects of the first
 * under other names, so a change to one of those reaches both.
 */
import Type, { type Static } from 'typebox';
import { mutate, read, subscribe } from '../contract.ts';
import {
  CancelOutcome,
  closed,
  IdText,
  integer,
  MAX_INTEGER,
  NextCursor,
  oneOf,
  orNull,
  PageCursor,
  PageLimit,
  RequestKey,
  ScalarRecord,
  text,
} from '../schemas.ts';

/**
 * Both numbers start at 1, so a step 0 is refused. Each is bounded on its own: the schema does not
 * compare `current` with `total`.
 */
export const scriptProgressSchema = closed({
  current: integer(1, 10_000),
  total: integer(1, 10_000),
  label: Type.Optional(text(0, 512)),
});
export type ScriptProgress = Static<typeof scriptProgressSchema>;

/**
 * A state missing from this list fails the check of the whole summary, and with it the page of
 * runs that holds it.
 */
export const ScriptRunState = oneOf(
  'queued',
  'running',
  'finishing',
  'cancelling',
  'completed',
  'cancelled',
  'failed',
  'interrupted',
);

/** A script run as listings show it. */
export const ScriptRunSummary = closed({
  runId: IdText,
  appId: IdText,
  initiatorAppId: orNull(IdText),
  script: IdText,
  definitionRevision: IdText,
  state: ScriptRunState,
  revision: Type.Integer({ maximum: MAX_INTEGER }),
  createdAt: Type.Number(),
  updatedAt: Type.Number(),
  deadlineAt: Type.Number(),
  childRunIds: Type.Array(IdText),
  pendingInteractions: Type.Array(IdText),
  cleanupError: Type.Boolean(),
  progress: Type.Optional(scriptProgressSchema),
  error: orNull(
    oneOf(
      'load_failed',
      'runtime_failed',
      'invalid_result',
      'deadline_exceeded',
      'child_failed',
      'storage_failed',
      'interrupted',
    ),
  ),
});
export type ScriptRunSummary = Static<typeof ScriptRunSummary>;

/**
 * The fields are spread into a new closed object because the summary is closed itself and would
 * refuse `result`.
 */
export const ScriptRunView = closed({ ...ScriptRunSummary.properties, result: orNull(ScalarRecord) });
export type ScriptRunView = Static<typeof ScriptRunView>;

/**
 * Plain fields rather than a schema, so that each listing can spread them beside its own arguments
 * into one closed object.
 */
const page = { cursor: Type.Optional(PageCursor), limit: Type.Optional(PageLimit) };
const RunPage = closed({ runs: Type.Array(ScriptRunSummary), nextCursor: NextCursor });
const RunAddress = closed({ appId: IdText, runId: IdText });

/** An app's runs of scripts: its own, or those of another app that it uses. */
export const scriptsContracts = {
  'scripts.run': mutate(
    closed({
      appId: IdText,
      script: IdText,
      definitionRevision: IdText,
      input: ScalarRecord,
      requestKey: RequestKey,
    }),
    closed({ runId: IdText }),
  ),
  'scripts.get': read(RunAddress, ScriptRunView),
  'scripts.list': read(closed({ appId: IdText, ...page }), RunPage),
  'scripts.watch': subscribe(RunAddress, ScriptRunView, 'latest'),
  'scripts.cancel': mutate(RunAddress, CancelOutcome),
};

/** The owner's own script runs, never offered to apps. */
export const scriptShellContracts = {
  'scriptRuns.run': scriptsContracts['scripts.run'],
  'scriptRuns.get': scriptsContracts['scripts.get'],
  'scriptRuns.list': scriptsContracts['scripts.list'],
  'scriptRuns.newest': read(closed({ appId: IdText, script: IdText, ...page }), RunPage), // of one script
  'scriptRuns.watch': scriptsContracts['scripts.watch'],
  'scriptRuns.cancel': scriptsContracts['scripts.cancel'],
  'scriptRuns.active': subscribe(closed({}), closed({ runs: Type.Array(ScriptRunSummary) }), 'latest'),
};

import { type EntryCaller, EntryError } from '../../../../platform/registry/index.ts';
import { type ImagePart, NoRuntimeError } from '../../../../platform/tool-base/index.ts';
import { parseModelRef } from '../../../../shared/models/model-ref.ts';
import type { ThinkingLevel } from '../../../../shared/models/thinking-levels.ts';
import { type AppDefinition, matchesSchema, RequestKey } from '../../../../shared/sdk/index.ts';
import type { AgentSessionId, AppRunId, AppSessionId, ParentRunId } from '../ids.ts';
import { redactedPrompt } from '../privacy/redacted-prompt.ts';
import { active } from '../run-state.ts';
import { KnownValues } from '../tools/known-values.ts';
import type { AppProfile } from '../workload-profile.ts';
import type { AppExecutionOptions } from './app-execution-options.ts';
import { checkHostTools, type HostTools, runProfile, withThinking } from './host-tools.ts';
import type { RunReceipt, RunStore } from './run-store.ts';
import { requireOffered } from './scheduled-target.ts';

const MESSAGE_LIMIT_BYTES = 256 * 1024;

/** An app's own code that asks for a run. Hosts have no caller. */
export type AppCaller = Extract<EntryCaller, { kind: 'app-view' | 'app-script' }>;

export interface RunInput {
  /** `<connection>/<model id>` */
  model: string;
  message: string;
  /** Names the request. Sent again, it gives the first receipt and starts nothing. */
  requestKey: string;
  /** For this run only, and only from a host. */
  thinkingLevel?: ThinkingLevel | undefined;
  /** Go to the model with the message and are not stored with the run. */
  images?: readonly ImagePart[] | undefined;
}

export interface AppRunRequest {
  appId: string;
  /** Of a new session. */
  profileName?: string;
  /** The session that continues. */
  appSessionId?: AppSessionId;
  input: RunInput;
  caller?: AppCaller | undefined;
  /** Whether the run is still wanted, asked up to the moment in which it is recorded. */
  guard?: (() => boolean) | undefined;
}

/** A recorded run that is still to be executed. */
export interface AdmittedRun {
  appSessionId: AppSessionId;
  appRunId: AppRunId;
  appId: string;
  requestKey: string;
  /** The script run that started this run. */
  parentRunId: ParentRunId | undefined;
  profile: AppProfile;
  definitionRevision: string;
  model: string;
  /** Without the user's own values. */
  message: string;
  /** What the app knows of them. */
  knownValues: KnownValues;
  images: readonly ImagePart[] | undefined;
  thinkingLevel: ThinkingLevel | undefined;
  /** Of the session's earlier runs. */
  agentSessionId: AgentSessionId | undefined;
}

export interface AdmissionDeps {
  options: AppExecutionOptions;
  store: RunStore;
  redact(text: string): string;
  /** Throws unless the app is registered and available. */
  registered(appId: string): { definition: AppDefinition; revision: string };
  /** Called at once with each newly recorded run. */
  begin(run: AdmittedRun): void;
}

/**
 * Records the requested run, or gives the receipt of the run that its request key already has. While the models are
 * listed anything may change, so what was true before is asked again afterwards.
 */
export async function admitRun(
  { options, store, redact, registered, begin }: AdmissionDeps,
  { appId, profileName, appSessionId, input, caller, guard = () => true }: AppRunRequest,
): Promise<RunReceipt> {
  const { message, requestKey, thinkingLevel, images } = input;
  const operation = appSessionId ? 'continue' : 'start';
  const parentRunId: ParentRunId | undefined = caller?.kind === 'app-script' ? caller.runId : undefined;
  const isCallerLive = () =>
    !caller ||
    (caller.appId === appId &&
      caller.isLive() &&
      (parentRunId === undefined || options.parentLive?.(appId, parentRunId) === true));

  if (!guard()) throw new EntryError('unavailable');
  const app = registered(appId);
  if (!isMessage(message) || !matchesSchema(RequestKey, requestKey)) throw new EntryError('invalid_args');
  if (!isCallerLive()) throw new EntryError('unauthorized');
  if (appSessionId) store.checkSessionParent(appId, appSessionId, parentRunId);

  // The order of the fields counts: the result is compared with stored ones.
  const fingerprint = store.fingerprint({
    operation,
    profile: profileName ?? null,
    sessionId: appSessionId ?? null,
    model: input.model,
    message,
    ...(thinkingLevel && { thinkingLevel }),
    ...(parentRunId && { parentRunId }),
  });
  const earlier = () => store.retry(appId, operation, requestKey, fingerprint);
  const receipt = earlier();
  if (receipt) return receipt;

  const session = appSessionId ? store.session(appId, appSessionId) : undefined;
  const refresh = session !== undefined && options.currentProfileOnContinue?.(appId) === true;
  const chosen = runProfile(app.definition, profileName, session, refresh);
  const profile = withThinking(chosen, thinkingLevel, caller !== undefined);
  if (!profile) throw new EntryError('not_found');
  requireTools(app.definition, profile, options.tools());

  const model = parseModelRef(input.model);
  const mayUseModel = () => model && options.access.check(appId, model.connection, 'ai.use') !== 'off';
  if (!model || !mayUseModel()) throw new EntryError('unauthorized');
  const offered = await options.runtime.modelPicker(appId);

  if (!guard()) throw new EntryError('unavailable');
  requireOffered(offered, model);
  if (registered(appId) !== app || !isCallerLive() || !mayUseModel()) throw new EntryError('unauthorized');
  const known = earlier();
  if (known) return known;

  const current = session && store.session(appId, session.id);
  const agentSessionId = current?.runtime_session_id ?? undefined;
  if (current && !agentSessionId && !active(store.latest(appId, current.id).state)) {
    throw new NoRuntimeError();
  }
  const run = {
    appId,
    requestKey,
    profile: { ...profile, instructions: redactedPrompt(profile.instructions, profile.tools, redact) },
    definitionRevision: current && !refresh ? current.definition_revision : app.revision,
    model: input.model,
    message: redact(message),
  };
  const mark = (token: string) => store.fingerprint({ token, value: options.redactor.restore(token) });
  const knownValues = new KnownValues(mark, current && store.knownValues(current.id));
  knownValues.note(profile.instructions, run.profile.instructions);
  knownValues.note(message, run.message);
  const newReceipt = store.admit({
    ...run,
    knownValues: knownValues.marks,
    operation,
    fingerprint,
    refresh,
    appSessionId,
    parent: parentRunId === undefined ? undefined : { id: parentRunId, isLive: isCallerLive },
    admissionGuard: guard,
  });
  begin({
    ...run,
    knownValues,
    appSessionId: newReceipt.sessionId,
    appRunId: newReceipt.runId,
    parentRunId,
    images,
    thinkingLevel,
    agentSessionId,
  });
  return newReceipt;
}

function isMessage(text: string): boolean {
  return text.trim() !== '' && Buffer.byteLength(text) <= MESSAGE_LIMIT_BYTES;
}

/** What a session kept of its profile may name tools that are gone by now. */
function requireTools(definition: AppDefinition, profile: AppProfile, tools: HostTools): void {
  try {
    checkHostTools({ ...definition, profiles: [profile] }, tools);
  } catch {
    throw new EntryError('unavailable', 'This retained profile is unavailable.');
  }
}

/*
 * Turns a stored or new session into a runtime that is ready for a run. It checks AI access,
 * gathers skills and tools, wraps the tools and the models, creates the toolkit's harness with its
 * hooks and brings the lane to this run's settings. Several local variables outlive the build: the
 * request listener, the compaction settings and the returned runtime share them through closures.
 * If the build fails, the session is given back in the way it was obtained.
 */
import type { AgentHarnessTool, AgentLane } from '@earendil-works/pi-agent-core';
import type { AccessService } from '../../../../platform/access/index.ts';
import { createLogger } from '../../../../platform/logging/index.ts';
import type { ModelTool, ToolContext } from '../../../../platform/tool-base/index.ts';
import { errorMessage } from '../../../../shared/error-message.ts';
import type { ModelFailureKind } from '../../../../shared/models/model-failure.ts';
import { RECORDED_EVENT_TYPES, type RunEvent } from '../agent-runs/run-events.ts';
import type { PiSessionId } from '../ids.ts';
import { reasoningSummaryMode, withReasoningSummary } from '../models/reasoning-summary.ts';
import { guardedModels, type RequestListener, SURE_WINDOW } from '../models/run-models.ts';
import { type ContentRedactor, IDENTITY_REDACTOR } from '../privacy/content-redactor.ts';
import { type SkillSource, skillResources } from '../skills/run-skills.ts';
import { accessForModel, accessHook, allowedTools, bindConnections } from '../tools/access-gate.ts';
import { bindTools, limitResults } from '../tools/run-tools.ts';
import { sendsPrivateValues, withWrittenAddress } from '../tools/sent-values.ts';
import type { WorkloadProfile } from '../workload-profile.ts';
import { PiHarnessSessionRuntime } from './lane-runtime.ts';
import { charactersPerToken, textsIn } from './text-density.ts';
import { loadToolkit, type ModelSelection, type ToolkitContext, type ToolkitSession } from './toolkit.ts';
import type { PiSqliteSessionStore } from './toolkit-sessions.ts';

export interface RuntimeOptions {
  piSessionId: PiSessionId;
  profile: WorkloadProfile;
  model: ModelSelection;
  /** Wins over the profile's own. */
  thinkingLevel?: WorkloadProfile['thinkingLevel'];
  toolContext: ToolContext;
  /**
   * Receives only the types in RECORDED_EVENT_TYPES.
   */
  onEvent?(event: RunEvent): void;
}

export interface RuntimeFactoryDeps {
  sessions: Pick<PiSqliteSessionStore, 'create' | 'open' | 'release' | 'delete'>;
  access: Pick<AccessService, 'actionForTool' | 'appName' | 'check' | 'connections'>;
  /**
   * Without one, even a profile that wants redaction runs with the identity redactor.
   */
  redactor?: ContentRedactor;
  skills?: SkillSource;
}

const log = createLogger('pi-session-runtime');

/** Builds the toolkit's harness of one run, with its tools behind access control and the user's data kept from the model. */
export class PiSessionRuntimeFactory {
  readonly #deps: RuntimeFactoryDeps;

  constructor(deps: RuntimeFactoryDeps) {
    this.#deps = deps;
  }

  /**
   * The session is new, so after a failed build it is deleted and leaves no empty one behind.
   */
  async create(options: RuntimeOptions): Promise<PiHarnessSessionRuntime> {
    const { sessions } = this.#deps;
    const { piSessionId } = options;
    const session = await sessions.create(piSessionId);
    return this.#build(session, options).catch(async (error) => {
      // A failure to clean up is only logged, so that the caller gets the error that caused it.
      await sessions.delete(piSessionId).catch((failure) => {
        log.error(`failed to delete orphaned Pi session '${piSessionId}':`, errorMessage(failure));
      });
      throw error;
    });
  }

  /**
   * The session holds earlier history, so a failed build releases it and does not delete it.
   */
  async open(options: RuntimeOptions): Promise<PiHarnessSessionRuntime> {
    const { sessions } = this.#deps;
    const { piSessionId } = options;
    const session = await sessions.open(piSessionId);
    return this.#build(session, options).catch(async (error) => {
      await sessions.release(piSessionId).catch((failure) => {
        log.error(`failed to release Pi session '${piSessionId}' after runtime failure:`, errorMessage(failure));
      });
      throw error;
    });
  }

  async #build(session: ToolkitSession, options: RuntimeOptions): Promise<PiHarnessSessionRuntime> {
    const { sessions, skills } = this.#deps;
    const { piSessionId, profile, model, toolContext, onEvent } = options;
    const { appId, toolExecution } = profile;
    const redactor = (profile.piiPolicy === 'redact' && this.#deps.redactor) || IDENTITY_REDACTOR;
    const access = accessForModel(this.#deps.access, (name) => redactor.name(name));
    // Called here before anything is loaded, and handed to the guarded models as well, so that
    // access can also be refused after the build. Only off refuses; the level ask goes on.
    const refuseWithoutAccess = () => {
      if (access.check(appId, model.connection, 'ai.use') === 'off') throw new Error('AI access is off.');
    };
    refuseWithoutAccess();

    const { AgentHarness, BACKGROUND_CONTEXT: context, DEFAULT_COMPACTION_SETTINGS } = await loadToolkit();
    const { resources, systemPrompt } = await skillResources(profile, skills, redactor, context);
    const thinkingLevel = options.thinkingLevel ?? profile.thinkingLevel;
    const tools = allowedTools(profile.tools, appId, access);
    // A tool that access control removed must not stay active by name.
    const activeToolNames = profile.activeToolNames.filter((name) => tools.some((tool) => tool.name === name));
    const boundTools = bindTools(bindConnections(tools, appId, access), profile, redactor);
    // Where the model's window is larger, compaction() adds the difference to the reserve, so the
    // history is shortened as if the window ended here.
    const contextWindow = Math.min(model.model.contextWindow, SURE_WINDOW);
    // Written by the listener and read through modelFailure; the two share this variable.
    let failure: ModelFailureKind | undefined;
    const room = { tokens: 0 }; // for all that tools answer until the next request
    let leftOutSummary: string | undefined;
    let perToken = 4; // characters, in the language of the history
    const listener: RequestListener = {
      onRequest() {
        // A new request clears the failure of the one before, so an error that a retry overcame is
        // not reported.
        failure = undefined;
        // With a window of 100,000 this gives 25,000 at four characters per token, but 8,000 at
        // one.
        room.tokens = contextWindow * (perToken === 4 ? 0.25 : 0.08 * perToken);
      },
      onFailure(kind) {
        failure = kind;
      },
    };
    // More than those answers and the beginnings of a dozen others: a history that ends with more cannot be shortened. The
    // toolkit takes four characters for a token in every language, and what it keeps must fit the window.
    const compaction = () => ({
      ...DEFAULT_COMPACTION_SETTINGS,
      reserveTokens: DEFAULT_COMPACTION_SETTINGS.reserveTokens + model.model.contextWindow - contextWindow,
      keepRecentTokens: Math.ceil(contextWindow * (perToken === 4 ? 0.35 : 0.18 * perToken)),
    });
    // The history has not been measured yet, so compaction() starts from four characters per
    // token; expect() corrects it later.
    const { harness, open } = await AgentHarness.create<ToolContext>(
      {
        session,
        models: guardedModels(model.models, redactor, refuseWithoutAccess, listener, () => leftOutSummary),
        model: model.model,
        systemPrompt,
        tools: toolkitTools(limitResults(boundTools, room)),
        activeToolNames,
        toolContext,
        ...(thinkingLevel && { thinkingLevel }),
        ...(toolExecution && { toolExecution }),
        resources,
        compaction: compaction(),
      },
      context,
    );
    harness.hooks.on(
      'before_tool',
      accessHook(profile, toolContext, access, (name, args) =>
        sendsPrivateValues(name, withWrittenAddress(args, toolContext), redactor, toolContext),
      ),
    );
    // The toolkit forgets the last summary where the history begins with the very message whose turn it shortens.
    harness.hooks.on('before_compaction', ({ preparation: { isSplitTurn, messagesToSummarize, previousSummary } }) => {
      // Set anew at every compaction, so a summary kept for one does not leak into the next.
      leftOutSummary = isSplitTurn && messagesToSummarize.length === 0 ? previousSummary : undefined;
      return undefined;
    });
    // Read once, so all requests of this runtime use the same mode.
    const summaryMode = reasoningSummaryMode();
    harness.hooks.on('before_payload', ({ payload, model: { api } }) => {
      const replacement = withReasoningSummary(payload, api, summaryMode);
      // Without a replacement the payload goes out unchanged.
      return replacement && { payload: replacement };
    });

    const lane = await harness.lane('main', context);
    // A killed process leaves its operation open, and the lane would take no new one.
    if (open.length > 0) await lane.abort(context);
    // The explicit off matters: without it, a level stored by an earlier run would stay in force.
    await alignLane(lane, { model: model.model, thinkingLevel: thinkingLevel ?? 'off', activeToolNames }, context);
    // Subscribed only now, so that aborting the leftover operation is not recorded as part of this
    // run.
    if (onEvent) for (const type of RECORDED_EVENT_TYPES) harness.events.on(type, (event) => onEvent(event));
    return new PiHarnessSessionRuntime({
      lane,
      harness,
      context,
      redactor,
      // Has to run before the messages are sent, because it fits the compaction settings to their
      // language.
      async expect(messages) {
        const seen = await lane.findEntries({ stopAtType: 'compaction' }, context); // all that the model sees of the history
        // At one character per token and a window of 100,000, compaction() keeps 18,000 of the
        // toolkit's tokens. The toolkit counts four characters for each, so that is 72,000
        // characters, or 72,000 real tokens, which still fit.
        perToken = charactersPerToken(textsIn([seen, messages]).join(' '));
        await harness.setCompactionSettings(compaction(), context);
      },
      modelFailure: () => failure,
      // From here on the session is released through the runtime, no longer by the factory.
      release: () => sessions.release(piSessionId),
    });
  }
}

/** A stored lane keeps the settings of the session's earlier runs. */
async function alignLane(
  lane: AgentLane,
  {
    model,
    thinkingLevel,
    activeToolNames,
  }: {
    model: ModelSelection['model'];
    thinkingLevel: NonNullable<WorkloadProfile['thinkingLevel']>;
    activeToolNames: string[];
  },
  context: ToolkitContext,
): Promise<void> {
  const stored = await lane.getModel(context);
  // A lane without a stored model differs too, so it is set in that case.
  if (stored?.provider !== model.provider || stored.id !== model.id) {
    await lane.setModel({ provider: model.provider, modelId: model.id }, context);
  }
  if ((await lane.getThinkingLevel(context)) !== thinkingLevel) await lane.setThinkingLevel(thinkingLevel, context);
  const active = new Set(await lane.getActiveTools(context));
  // Compares as sets: another order of the same names causes no write.
  if (active.size !== activeToolNames.length || activeToolNames.some((name) => !active.has(name))) {
    await lane.setActiveTools(activeToolNames, context);
  }
}

/** The toolkit's type asks for `details` in every result, though it takes results without. */
function toolkitTools(tools: ModelTool[]): AgentHarnessTool<ToolContext>[] {
  // Changes the type only; the tools are passed on as they are.
  return tools as AgentHarnessTool<ToolContext>[];
}

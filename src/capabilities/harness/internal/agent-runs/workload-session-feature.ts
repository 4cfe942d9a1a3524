import type { AccessService } from '../../../../platform/access/index.ts';
import { createLogger } from '../../../../platform/logging/index.ts';
import type { RegistrationHandle } from '../../../../platform/registry/index.ts';
import type { ImagePart, RunResource } from '../../../../platform/tool-base/index.ts';
import { errorMessage } from '../../../../shared/error-message.ts';
import { type ModelRef, parseModelRef } from '../../../../shared/models/model-ref.ts';
import type { ThinkingLevel } from '../../../../shared/models/thinking-levels.ts';
import type { ModelCatalog } from '../../../../shared/sdk/index.ts';
import type { AgentSessionId } from '../ids.ts';
import type { ModelSelection } from '../toolkit/toolkit.ts';
import type { PiSqliteSessionStore } from '../toolkit/toolkit-sessions.ts';
import { messageFor, type PromptInput } from '../toolkit/user-message.ts';
import type { WorkloadProfile, WorkloadProfileRegistry } from '../workload-profile.ts';
import type { SqliteProductSessionRepo } from './product-sessions.ts';
import type { RunEventListener } from './run-events.ts';
import type { RunScheduler } from './run-scheduler.ts';
import type { CancelResult, SessionService, StartedRun } from './session-service.ts';
import type { SqliteWorkloadThinkingPreferenceRepo } from './thinking-preferences.ts';

/** The AI connections of the user and the models that they offer. */
export interface ModelSource {
  resolve(ref: ModelRef): Promise<ModelSelection>;
  workloadModels(): Promise<ModelCatalog['connections']>;
}

export interface WorkloadRunRequest {
  profile: WorkloadProfile;
  /** Each text of a list is a message of its own. */
  message: string | readonly string[];
  /** Messages of earlier runs that ended before an agent had them. They go before a message of one text. */
  unread?: readonly string[] | undefined;
  /** Go with a message of one text. */
  images?: readonly ImagePart[] | undefined;
  /** `<connection>/<model id>` */
  model: string;
  /** Wins over the level that the user chose for the profile. */
  thinkingLevel?: ThinkingLevel | undefined;
  resources?: readonly RunResource[] | undefined;
  onEvent?: RunEventListener | undefined;
}

export interface WorkloadSessionParts {
  sessions: SessionService;
  records: SqliteProductSessionRepo;
  toolkitSessions: PiSqliteSessionStore;
  scheduler: RunScheduler;
  profiles: WorkloadProfileRegistry;
  thinking: SqliteWorkloadThinkingPreferenceRepo;
  models: ModelSource;
  access: Pick<AccessService, 'check' | 'appName'>;
}

const log = createLogger('harness');

/** The harness as its hosts use it: agent sessions by app, with their models and thinking levels. */
export class WorkloadSessionFeature {
  readonly #parts: WorkloadSessionParts;
  #closing: Promise<void> | null = null;

  constructor(parts: WorkloadSessionParts) {
    this.#parts = parts;
  }

  /** Lists the profiles in the settings, all or none of them. Runs take their profile as a value. */
  registerProfiles(profiles: readonly WorkloadProfile[]): RegistrationHandle {
    const registry = this.#parts.profiles;
    const added: string[] = [];
    const unregister = () => {
      for (const id of added.splice(0)) registry.unregister(id);
    };
    try {
      for (const profile of profiles) {
        registry.register(profile);
        added.push(profile.id);
      }
    } catch (error) {
      unregister();
      throw error;
    }
    return { unregister };
  }

  async start(request: WorkloadRunRequest): Promise<StartedRun> {
    const model = await this.#modelFor(request.profile.appId, request.model);
    return this.#parts.sessions.start(this.#runRequest(request, model));
  }

  async resume({
    agentSessionId,
    ...request
  }: WorkloadRunRequest & { agentSessionId: AgentSessionId }): Promise<StartedRun> {
    const { sessions } = this.#parts;
    if (!sessions.get(agentSessionId)) throw new Error(`Unknown agent session '${agentSessionId}'`);
    const model = await this.#modelFor(request.profile.appId, request.model);
    return sessions.resume({ ...this.#runRequest(request, model), agentSessionId });
  }

  cancel(agentSessionId: AgentSessionId): Promise<CancelResult> {
    return this.#parts.sessions.cancel(agentSessionId);
  }

  /** The models that the app may run on: those of the AI connections that are not off for it. */
  async modelPicker(appId: string): Promise<{ connections: ModelCatalog['connections'] }> {
    const groups = await this.#parts.models.workloadModels();
    return { connections: groups.filter(({ connection }) => this.#mayUse(appId, connection)) };
  }

  /** Fails as a run on the model would before it begins. */
  async checkModel(appId: string, model: string): Promise<void> {
    await this.#modelFor(appId, model);
  }

  async discard(agentSessionId: AgentSessionId): Promise<void> {
    const { sessions, toolkitSessions } = this.#parts;
    const session = sessions.get(agentSessionId);
    if (!session) return;
    await sessions.deleteSession(agentSessionId);
    try {
      await toolkitSessions.delete(session.piSessionId);
    } catch (error) {
      // A session whose only run never began has none.
      log.debug(`no toolkit session deleted for session ${agentSessionId}:`, errorMessage(error));
    }
    log.info(`discarded agent session ${agentSessionId}`);
  }

  async discardApp(appId: string): Promise<void> {
    for (const agentSessionId of this.#parts.records.agentSessionIds(appId)) await this.discard(agentSessionId);
    this.#parts.thinking.deleteApp(appId);
  }

  async discardAll(): Promise<void> {
    await this.#parts.sessions.deleteAllSessions();
    await this.#parts.toolkitSessions.deleteAll();
    log.info('discarded every agent session');
  }

  holdsExclusiveResource(): boolean {
    return this.#parts.scheduler.hasExclusiveClaim();
  }

  close(): Promise<void> {
    this.#closing ??= this.#close();
    return this.#closing;
  }

  async #close(): Promise<void> {
    try {
      await this.#parts.sessions.shutdown();
    } finally {
      await this.#parts.toolkitSessions.close();
    }
  }

  async #modelFor(appId: string, model: string): Promise<ModelSelection> {
    const { models, access } = this.#parts;
    const ref = parseModelRef(model);
    if (!ref) throw new Error(`Invalid model reference '${model}'`);
    const selection = await models.resolve(ref);
    if (!this.#mayUse(appId, selection.connection)) {
      throw new Error(`${access.appName(appId)} needs an AI connection. Turn one on in Access.`);
    }
    return selection;
  }

  #mayUse(appId: string, connectionId: string): boolean {
    return this.#parts.access.check(appId, connectionId, 'ai.use') !== 'off';
  }

  #runRequest(request: WorkloadRunRequest, model: ModelSelection) {
    const { profile, resources, onEvent, thinkingLevel = this.#parts.thinking.get(profile.id) } = request;
    return { profile, model, message: promptFor(request), thinkingLevel, resources, onEvent };
  }
}

function promptFor({ unread = [], message, images = [] }: WorkloadRunRequest): PromptInput {
  if (typeof message !== 'string') return message.map((text) => messageFor(text));
  if (unread.length === 0 && images.length === 0) return message;
  const late = unread.map((text) => messageFor(`You were stopped before you could read this message:\n\n${text}`));
  return [...late, messageFor(message, images)];
}

import type { InteractionService } from '../../../../platform/interactions/index.ts';
import { createLogger } from '../../../../platform/logging/index.ts';
import { EntryError } from '../../../../platform/registry/index.ts';
import { errorMessage } from '../../../../shared/error-message.ts';
import { guarded } from '../../../../shared/guarded.ts';
import { thrownFailureKind } from '../../../../shared/models/model-failure.ts';
import { parseModelRef } from '../../../../shared/models/model-ref.ts';
import type {
  AppDefinition,
  InteractionReply,
  InteractionView,
  ModelCatalog,
  RunSnapshot,
  SessionSnapshot,
} from '../../../../shared/sdk/index.ts';
import { loadWorkloadImageKey } from '../../workload-image-key.ts';
import type { AppRunId, AppSessionId, ParentRunId } from '../ids.ts';
import { active, type RunState } from '../run-state.ts';
import { type AdmissionDeps, type AdmittedRun, type AppCaller, admitRun, type RunInput } from './admission.ts';
import type { AppExecutionOptions } from './app-execution-options.ts';
import { AppRun, type AppRunDeps } from './app-run.ts';
import { checkHostTools, workloadProfile } from './host-tools.ts';
import { publicFailure } from './public-failure.ts';
import { type RecentRun, type RunReceipt, RunStore } from './run-store.ts';
import { RunToolEvents } from './run-tool-events.ts';
import { RunUpdates } from './run-updates.ts';
import { checkScheduledTarget } from './scheduled-target.ts';

const log = createLogger('app-execution');

interface Registration {
  definition: AppDefinition;
  revision: string;
}

/** For a change of its pending interactions. A run that cannot be stored holds up neither the others nor the question. */
const refresh = guarded((run: AppRun) => run.save());

/**
 * Runs agents on behalf of apps: for their views and scripts, for the chat and for schedules. A receipt means that a
 * run was accepted; how it fares is read, watched or heard of here.
 */
export class AppExecutionService {
  readonly interactions: InteractionService;
  readonly toolEvents = new RunToolEvents();
  readonly #options: AppExecutionOptions;
  readonly #store: RunStore;
  readonly #registrations = new Map<string, Registration>();
  /** By run id, the runs whose execution has not ended. */
  readonly #runs = new Map<AppRunId, AppRun>();
  readonly #updates = new RunUpdates((appId, appRunId) => this.history(appId, appRunId));
  readonly #deps: AdmissionDeps & AppRunDeps;
  readonly #stopListening: (() => void)[];

  constructor(options: AppExecutionOptions) {
    const { db, interactions, access } = options;
    this.#options = options;
    this.interactions = interactions;
    this.#store = new RunStore(db, loadWorkloadImageKey(db));
    this.#store.interrupt(); // no run survives a restart
    this.#deps = {
      options,
      store: this.#store,
      toolEvents: this.toolEvents,
      redact: (text) => this.#redact(text),
      redactError: (text) => this.#redact(this.#withoutAccounts(text)),
      registered: (appId) => this.#registered(appId),
      begin: (run) => this.#begin(run),
      publish: (run) => this.#publish(run),
      forget: (run) => void this.#runs.delete(run.admitted.appRunId),
    };
    this.#stopListening = [
      access.onChange(() => this.#cancelRefused()),
      interactions.onChange(() => {
        for (const run of [...this.#runs.values()]) refresh(run);
      }),
    ];
  }

  validate(definition: AppDefinition): void {
    checkHostTools(definition, this.#options.tools());
  }

  register(definition: AppDefinition, revision: string): { stop(): Promise<void>; unregister(): void } {
    this.validate(definition);
    const { runtime, tools, sequentialTools } = this.#options;
    const appId = definition.id;
    const isSequential = sequentialTools?.(appId) === true;
    const profiles = runtime.registerProfiles(
      definition.profiles.map((profile) =>
        workloadProfile(appId, profile, tools(), (text) => this.#redact(text), isSequential),
      ),
    );
    const registration = { definition, revision };
    this.#registrations.set(appId, registration);
    return {
      stop: () => this.#settle((run) => run.admitted.appId === appId, true),
      unregister: () => {
        profiles.unregister();
        if (this.#registrations.get(appId) === registration) this.#registrations.delete(appId);
      },
    };
  }

  busy(appId: string): boolean {
    return this.#store.busy(appId);
  }

  async models(appId: string): Promise<ModelCatalog> {
    if (!this.#registered(appId).definition.actions.includes('ai.use')) throw new EntryError('unauthorized');
    return this.#options.runtime.modelPicker(appId);
  }

  /** Whether a schedule could run this now. Creates nothing. */
  async checkTarget(appId: string, target: { profile: string; model: string }): Promise<void> {
    const { access, runtime } = this.#options;
    const registration = this.#registered(appId);
    const isCurrent = () => this.#registrations.get(appId) === registration;
    await checkScheduledTarget(appId, target, registration.definition, access, runtime, isCurrent);
  }

  /** Whether a run could begin on the model now. Refuses with what the run's error would tell the user. */
  async checkModel(appId: string, model: string): Promise<void> {
    try {
      await this.#options.runtime.checkModel(appId, model);
    } catch (error) {
      log.warn(`model not ready: ${this.#deps.redactError(errorMessage(error))}`);
      const kind = thrownFailureKind(error);
      throw new EntryError('unavailable', kind && publicFailure('', kind));
    }
  }

  /** A host may give a guard, which ends the admission when the run is no longer wanted. */
  start(
    appId: string,
    { profile, ...input }: RunInput & { profile: string },
    caller?: AppCaller,
    guard?: () => boolean,
  ): Promise<RunReceipt> {
    return admitRun(this.#deps, { appId, profileName: profile, input, caller, guard });
  }

  continue(
    appId: string,
    { sessionId, ...input }: RunInput & { sessionId: AppSessionId },
    caller?: AppCaller,
  ): Promise<RunReceipt> {
    return admitRun(this.#deps, { appId, appSessionId: sessionId, input, caller });
  }

  get(appId: string, appSessionId: AppSessionId): SessionSnapshot {
    this.#registered(appId);
    const { profile, created_at: createdAt } = this.#store.session(appId, appSessionId);
    const latestRun = this.#withPending(this.#store.latest(appId, appSessionId));
    return { sessionId: appSessionId, appId, profile, createdAt, latestRun };
  }

  list(appId: string, cursor?: string, limit?: number): { sessions: SessionSnapshot[]; nextCursor: string | null } {
    this.#registered(appId);
    return this.#store.list(appId, cursor, limit);
  }

  getRun(appId: string, appRunId: AppRunId): RunSnapshot {
    this.#registered(appId);
    return this.history(appId, appRunId);
  }

  watch(appId: string, appRunId: AppRunId, emit: (run: RunSnapshot) => void): { initial: RunSnapshot; close(): void } {
    this.#registered(appId);
    return this.#updates.watch(appId, appRunId, emit);
  }

  /** A script names its own run and reaches only its children. */
  cancel(
    appId: string,
    appRunId: AppRunId,
    parentRunId?: ParentRunId,
  ): { state: 'cancel_requested' | 'already_terminal' } {
    this.#registered(appId);
    this.#requireChild(appId, appRunId, parentRunId);
    if (!active(this.#store.snapshot(appId, appRunId).state)) return { state: 'already_terminal' };
    this.#runs.get(appRunId)?.cancel();
    return { state: 'cancel_requested' };
  }

  pending(appId: string, appRunId: AppRunId): { interactions: InteractionView[] } {
    this.getRun(appId, appRunId);
    return { interactions: this.interactions.pending(appId, appRunId) };
  }

  answer(appId: string, reply: InteractionReply, parentRunId?: ParentRunId): { state: 'answered' } {
    this.#registered(appId);
    const { kind, runId } = this.interactions.owner(appId, reply.interactionId);
    if (kind !== 'harness') throw new EntryError('unauthorized');
    this.#requireChild(appId, runId, parentRunId);
    return this.interactions.resolve(reply, appId);
  }

  /** The run as hosts read it, also when its app is gone. */
  history(appId: string, appRunId: AppRunId): RunSnapshot {
    return this.#withPending(this.#store.snapshot(appId, appRunId));
  }

  /** The redacted message of the run. */
  input(appId: string, appRunId: AppRunId): string {
    return this.#store.input(appId, appRunId);
  }

  /** The messages that the session's next run takes along, as the user wrote them. */
  unread(appSessionId: AppSessionId): string[] {
    return this.#store.unread(appSessionId).map((message) => this.#options.redactor.restore(message));
  }

  appOf(appRunId: AppRunId): string | null {
    return this.#store.appOf(appRunId);
  }

  recent(query: Parameters<RunStore['recent']>[0]): RecentRun[] {
    return this.#store.recent(query);
  }

  findRequest(appId: string, requestKey: string): RunReceipt | undefined {
    return this.#store.findRequest(appId, requestKey);
  }

  /** Some run of some app has changed. */
  onChange(listener: () => void): () => void {
    return this.#updates.onChange(listener);
  }

  /** Whether the run goes on and may ask the user something. */
  live(appId: string, appRunId: AppRunId): boolean {
    const run = this.#runs.get(appRunId);
    if (run?.admitted.appId !== appId || run.isCancelled) return false;
    try {
      return this.#options.access.available(appId) && active(this.#store.snapshot(appId, appRunId).state);
    } catch {
      return false;
    }
  }

  /** A run whose end could not be stored is open for the store alone: it has failed. */
  children(appId: string, parentRunId: ParentRunId): { runId: AppRunId; state: RunState }[] {
    return this.#store.children(appId, parentRunId).map((runId) => {
      const { state } = this.#store.snapshot(appId, runId);
      return { runId, state: active(state) && !this.#runs.has(runId) ? 'failed' : state };
    });
  }

  /** Waits until every child run of a script run has ended. */
  async settleChildren(appId: string, parentRunId: ParentRunId, cancel: boolean): Promise<void> {
    const isChild = ({ admitted }: AppRun) => admitted.appId === appId && admitted.parentRunId === parentRunId;
    await this.#settle(isChild, cancel);
  }

  /** Ends every run. Whoever watches hears nothing of it any more. */
  async close(): Promise<void> {
    for (const stop of this.#stopListening) stop();
    this.#updates.clear();
    this.toolEvents.clear();
    await this.#settle(() => true, true);
  }

  async discardAll(): Promise<void> {
    await this.#settle(() => true, true);
    await this.#store.deleteAll();
  }

  async purgeApp(appId: string): Promise<void> {
    await this.#settle(({ admitted }) => admitted.appId === appId, true);
    await this.#options.runtime.discardApp(appId);
    this.#store.deleteApp(appId);
  }

  #registered(appId: string): Registration {
    const registration = this.#registrations.get(appId);
    if (!registration || !this.#options.access.available(appId)) throw new EntryError('unauthorized');
    return registration;
  }

  #requireChild(appId: string, appRunId: AppRunId, parentRunId: ParentRunId | undefined): void {
    if (parentRunId !== undefined && this.#store.parent(appId, appRunId) !== parentRunId) {
      throw new EntryError('unauthorized');
    }
  }

  #begin(admitted: AdmittedRun): void {
    const run = new AppRun(admitted, this.#deps);
    this.#runs.set(admitted.appRunId, run);
    this.#publish(run);
  }

  #publish({ admitted: { appId, appRunId, parentRunId } }: AppRun): void {
    if (parentRunId !== undefined) this.#options.parentChanged?.(appId, parentRunId);
    this.#updates.publish(appId, appRunId);
  }

  #withPending(run: RunSnapshot): RunSnapshot {
    return { ...run, pendingInteractions: this.interactions.pending(run.appId, run.runId).map(({ id }) => id) };
  }

  /** A run ends when its app or its model is taken from it. */
  #cancelRefused(): void {
    const { access } = this.#options;
    for (const run of [...this.#runs.values()]) {
      const { appId, model } = run.admitted;
      const connection = parseModelRef(model)?.connection;
      if (!connection || access.check(appId, connection, 'ai.use') === 'off') run.cancel();
    }
  }

  async #settle(isMeant: (run: AppRun) => boolean, cancel: boolean): Promise<void> {
    const runs = [...this.#runs.values()].filter(isMeant);
    if (cancel) for (const run of runs) run.cancel();
    await Promise.all(runs.map((run) => run.done));
  }

  /** Neither the values of the user's profile nor private answers. */
  #redact(text: string): string {
    return this.interactions.redact(this.#options.redactor.redact(text));
  }

  /** An error can name the AI account by its owner's address. */
  #withoutAccounts(text: string): string {
    return this.#options.access
      .connections('ai')
      .reduce((rest, { id, account }) => (account ? rest.replaceAll(account, id) : rest), text);
  }
}

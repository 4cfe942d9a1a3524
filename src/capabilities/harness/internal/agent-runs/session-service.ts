/*
 * Takes each message to an agent session from a queued row to a stored final state. start and
 * resume write the row and share one sequence: wait for a lease, get a runtime, send the message,
 * commit the outcome; an error on the way becomes a failed or cancelled result. A cancel works
 * from outside on the run's handle, with a flag that the sequence checks once it has the lease and
 * again once it has the runtime. A run stays in the map of active runs until its cleanup is over,
 * which keeps a second run out of its session.
 */
import { randomUUID } from 'node:crypto';
import { whenDiskHasSpace } from '../../../../platform/db/index.ts';
import { createLogger } from '../../../../platform/logging/index.ts';
import type { RunResource, ToolContext } from '../../../../platform/tool-base/index.ts';
import { endsWithin } from '../../../../shared/ends-within.ts';
import { errorKind, errorMessage } from '../../../../shared/error-message.ts';
import type { ModelFailureKind } from '../../../../shared/models/model-failure.ts';
import type { ThinkingLevel } from '../../../../shared/models/thinking-levels.ts';
import type { AgentRunId, AgentSessionId, PiSessionId } from '../ids.ts';
import type { PolicyTextPrivacy } from '../privacy/policy-text-privacy.ts';
import { active, type EndState } from '../run-state.ts';
import type { PiHarnessSessionRuntime } from '../toolkit/lane-runtime.ts';
import type { PiSessionRuntimeFactory } from '../toolkit/lane-runtime-factory.ts';
import { hasAnswered, replyText, stateFor } from '../toolkit/lane-turn.ts';
import type { LaneResult, ModelSelection } from '../toolkit/toolkit.ts';
import type { PromptInput } from '../toolkit/user-message.ts';
import { profileSnapshot, type WorkloadProfile } from '../workload-profile.ts';
import type { AgentSession, SqliteProductSessionRepo } from './product-sessions.ts';
import { type RunEvent, type RunEventListener, runEvents } from './run-events.ts';
import { type RunLease, type RunScheduler, toolContextFrom } from './run-scheduler.ts';

export interface AgentRunRequest {
  profile: WorkloadProfile;
  model: ModelSelection;
  message: PromptInput;
  thinkingLevel?: ThinkingLevel | undefined;
  /**
   * Disposed by the service when the run ends, also when it never got its turn.
   */
  resources?: readonly RunResource[] | undefined;
  onEvent?: RunEventListener | undefined;
}

export interface RunResult {
  state: EndState;
  /** What the lane answered, when it did. */
  runResult?: LaneResult;
  /** Redacted, as is the text of the reply. */
  error?: string;
  /** What the model's part in the error was. */
  modelFailure?: ModelFailureKind;
  /**
   * Absent when the run failed or the reply is empty.
   */
  outputText?: string;
}

export interface StartedRun {
  agentSessionId: AgentSessionId;
  agentRunId: AgentRunId;
  /** Never rejects. */
  done: Promise<RunResult>;
}

/** What a cancel met: nothing that runs, a run that waited for its turn, one about to begin, or a lane at work. */
export type CancelResult = false | 'queued-cancelled' | 'cancel-requested' | LaneResult<unknown>;

interface RunHandle {
  readonly agentSessionId: AgentSessionId;
  readonly piSessionId: PiSessionId;
  readonly agentRunId: AgentRunId;
  /**
   * Decides whether the runtime is created or opened, and which of its methods takes the message.
   */
  readonly operation: 'prompt' | 'resume';
  /** The only sign that a cancel gives to the run's own sequence. */
  cancelRequested: boolean;
  /**
   * Stays unset when the run ends while it is still queued.
   */
  lease?: RunLease;
  /** Set once the run is accepted. Until then a cancel goes to the scheduler. */
  runtime?: PiHarnessSessionRuntime;
}

interface ActiveRun {
  handle: RunHandle;
  /**
   * Settles after the cleanup, so later than the final state is stored.
   */
  done: Promise<RunResult>;
}

export interface SessionServiceDeps {
  sessions: SqliteProductSessionRepo;
  scheduler: RunScheduler;
  runtimes: Pick<PiSessionRuntimeFactory, 'create' | 'open'>;
  privacy: PolicyTextPrivacy;
}

const SHUTDOWN_LIMIT_MS = 5_000;

const log = createLogger('agent-sessions');

/**
 * Runs the turns of agent sessions. A session is one lasting conversation of one workload profile, and each message
 * into it is a run of its own, which ends with a state and a text whatever happens to it.
 */
export class SessionService {
  readonly #deps: SessionServiceDeps;
  readonly #newId: () => string;
  /**
   * Holds at most one entry for a session, as start makes a new session and resume refuses one
   * with open work.
   */
  readonly #active = new Map<AgentRunId, ActiveRun>();
  #isShuttingDown = false;

  constructor(deps: SessionServiceDeps, newId: () => string = randomUUID) {
    this.#deps = deps;
    this.#newId = newId;
  }

  start(request: AgentRunRequest): StartedRun {
    this.#refuseAfterShutdown();
    const ids = {
      agentSessionId: `session-${this.#newId()}`,
      piSessionId: `pi-${this.#newId()}`,
      agentRunId: `run-${this.#newId()}`,
    };
    // Written before the run begins, so the sequence has a row to finish; if this throws, nothing
    // has been started.
    this.#deps.sessions.createSessionWithQueuedRun({
      ...ids,
      profileId: request.profile.id,
      ...storedFields(request),
    });
    return this.#begin({ ...ids, operation: 'prompt', cancelRequested: false }, request);
  }

  resume({ agentSessionId, ...request }: AgentRunRequest & { agentSessionId: AgentSessionId }): StartedRun {
    this.#refuseAfterShutdown();
    const session = this.get(agentSessionId);
    if (!session) throw new Error(`Unknown agent session '${agentSessionId}'`);
    const { piSessionId, profileId } = session;
    if (request.profile.id !== profileId) {
      throw new Error(`Session '${agentSessionId}' belongs to profile '${profileId}', not '${request.profile.id}'`);
    }
    // A run that has its final state may still hold the toolkit's session.
    if (this.#activeRun(agentSessionId)) throw new Error(`Session '${agentSessionId}' already has open work`);
    // Nothing is awaited between the check above and the entry in the map, so two calls cannot
    // both find the session free.
    const agentRunId = `run-${this.#newId()}`;
    this.#deps.sessions.createQueuedRun({ agentRunId, agentSessionId, ...storedFields(request) });
    return this.#begin(
      { agentSessionId, piSessionId, agentRunId, operation: 'resume', cancelRequested: false },
      request,
    );
  }

  async cancel(agentSessionId: AgentSessionId): Promise<CancelResult> {
    const handle = this.#activeRun(agentSessionId)?.handle;
    return handle ? this.#cancelRun(handle) : false;
  }

  get(agentSessionId: AgentSessionId): AgentSession | undefined {
    return this.#deps.sessions.getSession(agentSessionId);
  }

  /** For the start of the process: no run goes on from the one before. */
  markRunningInterrupted(): number {
    return this.#deps.sessions.markRunningInterrupted();
  }

  async deleteSession(agentSessionId: AgentSessionId): Promise<void> {
    const run = this.#activeRun(agentSessionId);
    // Stopped and awaited first, so that the run does not write its end after its session is
    // deleted.
    if (run) await this.#stop([run]);
    this.#deps.sessions.deleteSession(agentSessionId);
  }

  async deleteAllSessions(): Promise<void> {
    // A copy, because runs remove themselves from the map as they end.
    await this.#stop([...this.#active.values()]);
    await this.#deps.sessions.deleteAllSessions();
  }

  async shutdown(timeoutMs = SHUTDOWN_LIMIT_MS): Promise<void> {
    if (this.#isShuttingDown) return;
    this.#isShuttingDown = true;
    // #stop flags each run and takes the waiting ones out of the queue before it first waits, so
    // the scheduler shuts down with none of these runs left in its queue.
    const stopped = this.#stop([...this.#active.values()]);
    this.#deps.scheduler.shutdown();
    // Past the limit the runs are left as they are, and markRunningInterrupted deals with their
    // rows at the next start.
    if (!(await endsWithin(timeoutMs, stopped))) log.warn(`session shutdown timed out after ${timeoutMs}ms`);
  }

  #refuseAfterShutdown(): void {
    if (this.#isShuttingDown) throw new Error('Session service is shutting down');
  }

  #activeRun(agentSessionId: AgentSessionId): ActiveRun | undefined {
    return this.#active.values().find(({ handle }) => handle.agentSessionId === agentSessionId);
  }

  async #cancelRun(handle: RunHandle): Promise<CancelResult> {
    // Comes first, because a run between two steps learns of the cancel only from this flag.
    handle.cancelRequested = true;
    if (handle.runtime) return handle.runtime.abort();
    // False from the scheduler means that the run has left the queue but has no runtime yet; it
    // then ends at its next check of the flag.
    return this.#deps.scheduler.cancel(handle.agentRunId) ? 'queued-cancelled' : 'cancel-requested';
  }

  /** Cancels the runs and waits for their end. */
  async #stop(runs: readonly ActiveRun[]): Promise<void> {
    // A cancel that fails is logged and goes no further, so the other runs are still awaited.
    const cancels = runs.map(({ handle }) =>
      this.#cancelRun(handle).catch((error) => {
        log.error(`run '${handle.agentRunId}' could not be cancelled:`, errorMessage(error));
      }),
    );
    // The cancels alone would be too early, as done also covers the disposal of resources and the
    // release of the lease.
    await Promise.all([...cancels, ...runs.map(({ done }) => done)]);
  }

  #begin(handle: RunHandle, request: AgentRunRequest): StartedRun {
    const done = this.#execute(handle, request);
    // #execute has already run up to its first wait here. Its cleanup waits at least once before
    // it deletes the entry, so the deletion cannot come before this line.
    this.#active.set(handle.agentRunId, { handle, done });
    return { agentSessionId: handle.agentSessionId, agentRunId: handle.agentRunId, done };
  }

  async #execute(handle: RunHandle, request: AgentRunRequest): Promise<RunResult> {
    const events = runEvents(handle, request.onEvent);
    try {
      // Without the await, a rejection would pass by the catch block and done would reject.
      return await this.#runTurn(handle, request, events.emit);
    } catch (error) {
      return await this.#fail(handle, request.profile, error);
    } finally {
      const { resources = [] } = request;
      // The order counts: the runtime closes while the run still has its resources, and the lease
      // goes last, so that the next run gets a resource only after this one has disposed of it.
      await this.#endingStep(handle, () => handle.runtime?.close());
      for (const resource of resources) await this.#endingStep(handle, () => resource.dispose?.());
      await this.#endingStep(handle, () => handle.lease?.release());
      // From here on the session accepts its next run.
      this.#active.delete(handle.agentRunId);
      events.close(); // nobody hears of a run whose result is known
    }
  }

  async #runTurn(handle: RunHandle, request: AgentRunRequest, onEvent: (event: RunEvent) => void): Promise<RunResult> {
    const { sessions, scheduler, runtimes } = this.#deps;
    const { agentRunId, piSessionId, operation } = handle;
    const { profile, model, message, thinkingLevel, resources } = request;
    // Kept on the handle at once, so that the cleanup releases it however the run ends.
    handle.lease = await scheduler.acquire(agentRunId, resources);
    // A cancel between the grant and this line found the run no longer queued, and could only set
    // the flag.
    if (handle.cancelRequested) return this.#endCancelled(agentRunId);

    // claimResource stands after the spread, so the context of a resource cannot replace it.
    const toolContext: ToolContext = {
      ...toolContextFrom(handle.lease),
      claimResource(resource) {
        // The scheduler would still lend to a cancelled run, which stays active until its cleanup.
        if (handle.cancelRequested) throw new Error('Chat turn was cancelled');
        scheduler.claim(agentRunId, resource);
      },
    };
    const options = { piSessionId, profile, model, thinkingLevel, onEvent, toolContext };
    const runtime = await (operation === 'prompt' ? runtimes.create(options) : runtimes.open(options));
    handle.runtime = runtime;
    // A cancel that came while the runtime was being made had nothing to abort. From this check to
    // the prompt nothing is awaited, so no cancel can fall between them.
    if (handle.cancelRequested) return this.#endCancelled(agentRunId);

    sessions.markRunning(agentRunId);
    const result = await (operation === 'prompt' ? runtime.prompt(message) : runtime.resumeWith(message));
    return this.#commit(agentRunId, profile, runtime, result);
  }

  /**
   * Used before the message is sent, so there is neither a reply nor a lane result to return.
   */
  #endCancelled(agentRunId: AgentRunId): RunResult {
    this.#deps.sessions.finish(agentRunId, 'cancelled');
    return { state: 'cancelled' };
  }

  async #commit(
    agentRunId: AgentRunId,
    profile: WorkloadProfile,
    runtime: PiHarnessSessionRuntime,
    result: LaneResult,
  ): Promise<RunResult> {
    const { sessions, privacy } = this.#deps;
    // A turn that failed after the model had answered counts as completed, and its failure is then
    // neither stored nor returned.
    const hasReply = result.ok && result.value.status === 'failed' && (await hasAnswered(runtime, result.value));
    const state = hasReply ? 'completed' : result.ok ? stateFor(result.value.status) : 'failed';
    const failure = hasReply ? undefined : failureOf(result);
    const error = failure && (await this.#safeMessage(profile, failure));
    // Stored before the reply is read: should that throw, #fail finds the run already ended and
    // leaves its row alone.
    sessions.finish(agentRunId, state, error);
    // A cancelled run keeps what the model had written so far; a failed one gives no text.
    const reply = result.ok && state !== 'failed' ? await replyText(runtime, result.value) : '';
    return {
      state,
      runResult: result,
      ...(error && { error }),
      ...(error && runtime.modelFailure && { modelFailure: runtime.modelFailure }),
      ...(reply && { outputText: await privacy.redact(profile.piiPolicy, reply) }),
    };
  }

  async #fail(
    { agentRunId, cancelRequested }: RunHandle,
    profile: WorkloadProfile,
    error: unknown,
  ): Promise<RunResult> {
    const { sessions } = this.#deps;
    // An error after a cancel is taken as its consequence. A run refused while queued thus ends as
    // cancelled, not failed.
    const state = cancelRequested ? 'cancelled' : 'failed';
    const text = await this.#safeMessage(profile, errorMessage(error));
    if (state === 'failed') log.error(`run '${agentRunId}' failed:`, text);
    const finish = () => {
      const run = sessions.getRun(agentRunId);
      // A run that already has its final state keeps it, also when finish is called again later.
      if (run && active(run.state)) sessions.finish(agentRunId, state, text);
    };
    try {
      finish();
    } catch (unwritten) {
      log.error(`the end of run '${agentRunId}' could not be written:`, errorMessage(unwritten));
      void whenDiskHasSpace(unwritten, finish); // without its end the session stays busy
    }
    // The text of a cancelled run goes into its row but not into the result.
    return state === 'failed' ? { state, error: text } : { state };
  }

  async #safeMessage({ piiPolicy }: WorkloadProfile, text: string): Promise<string> {
    try {
      return await this.#deps.privacy.redact(piiPolicy, text);
    } catch (error) {
      // Only the kind is logged, since the message could quote the text that was to be redacted.
      log.error('an error text could not be redacted:', errorKind(error));
      return 'Workload failed (error details unavailable)';
    }
  }

  /**
   * Catches for each step alone, so that a failing one does not keep the later ones, above all the
   * release of the lease, from running.
   */
  async #endingStep({ agentRunId }: RunHandle, step: () => unknown): Promise<void> {
    try {
      await step();
    } catch (error) {
      log.error(`run '${agentRunId}' did not end cleanly:`, errorMessage(error));
    }
  }
}

function failureOf(result: LaneResult): string | undefined {
  if (!result.ok) return errorMessage(result.error);
  const outcome = result.value;
  if (outcome.status === 'declined') return 'Pi declined the resume operation';
  // A failed outcome without an error gives undefined, and the run then ends as failed with no
  // text.
  return outcome.status === 'failed' ? outcome.error?.message : undefined;
}

/**
 * Stored by start and resume alike, so each run has the model and profile it was given, even if a
 * later run of the session brings others.
 */
function storedFields({ profile, model }: AgentRunRequest) {
  return {
    connection: model.connection,
    modelId: model.modelId,
    piiPolicy: profile.piiPolicy,
    profileSnapshot: profileSnapshot(profile),
  };
}

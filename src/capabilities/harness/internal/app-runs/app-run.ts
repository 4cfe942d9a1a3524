/*
 * Carries one admitted run through an agent run and keeps the app's row in step with it. The
 * constructor schedules the work, which starts or resumes the agent session and waits for its end,
 * while incoming events store and publish the newest visible text. A cancellation and a failure
 * found here are only noted as flags and passed on to the agent; they take effect when the end is
 * written, where they outrank what the agent reports. The end is stored before it is published.
 */
import { setImmediate } from 'node:timers/promises';
import { whenDiskHasSpace } from '../../../../platform/db/index.ts';
import { createLogger } from '../../../../platform/logging/index.ts';
import type { RunResource } from '../../../../platform/tool-base/index.ts';
import { errorMessage } from '../../../../shared/error-message.ts';
import { thrownFailureKind } from '../../../../shared/models/model-failure.ts';
import type { RunEventEnvelope } from '../agent-runs/run-events.ts';
import type { RunResult, StartedRun } from '../agent-runs/session-service.ts';
import type { AgentSessionId } from '../ids.ts';
import type { EndState } from '../run-state.ts';
import type { AdmittedRun } from './admission.ts';
import type { AppExecutionOptions } from './app-execution-options.ts';
import { eventText } from './event-text.ts';
import { workloadProfile } from './host-tools.ts';
import { interactionsResource } from './interactions-resource.ts';
import { publicFailure } from './public-failure.ts';
import type { RunStore } from './run-store.ts';
import type { RunToolEvents } from './run-tool-events.ts';

/**
 * Output of exactly this size still passes; one byte more fails the run.
 */
const OUTPUT_LIMIT_BYTES = 1024 * 1024;
const OUTPUT_TOO_LONG = 'Run output exceeded 1 MiB.';

const log = createLogger('app-execution');

export interface AppRunDeps {
  options: AppExecutionOptions;
  store: RunStore;
  toolEvents: RunToolEvents;
  redact(text: string): string;
  /** For the log, which is to hold nothing of the user's accounts either. */
  redactError(text: string): string;
  publish(run: AppRun): void;
  /** The run has ended and is about to be published for the last time. */
  forget(run: AppRun): void;
}

/** The execution of one admitted run, from its place in the queue to its end. Only it writes the run's row. */
export class AppRun {
  readonly admitted: AdmittedRun;
  /** Never rejects. */
  readonly done: Promise<void>;
  readonly #deps: AppRunDeps;
  /**
   * Aborted once the execution has settled, whatever the outcome. The resources of the run hold
   * its signal.
   */
  readonly #ended = new AbortController();
  /**
   * Never takes an end state. The end goes straight to the store, which then refuses later saves.
   */
  #state: 'queued' | 'running' = 'queued';
  #isCancelled = false;
  /** Why this run fails, whatever the agent reports. */
  #failure: string | undefined;
  /**
   * Unknown until the start has resolved, which is how a cancellation tells whether there is an
   * agent run to stop.
   */
  #agentSessionId: AgentSessionId | undefined;
  /** The visible text of the newest assistant message. */
  #text: string | undefined;
  /** The same without the user's own values, as it is stored. */
  #output = '';

  constructor(admitted: AdmittedRun, deps: AppRunDeps) {
    this.admitted = admitted;
    this.#deps = deps;
    this.done = setImmediate().then(() => this.#run()); // both in one go would hold up the program
  }

  get isCancelled(): boolean {
    return this.#isCancelled;
  }

  /** While the agent run is still being started, its start completes the cancellation. */
  cancel(): void {
    // A second cancellation does nothing, so a failure that cancels an already cancelled run sends
    // no further request.
    if (this.#isCancelled) return;
    this.#isCancelled = true;
    if (this.#agentSessionId) void this.#cancelAgentRun(this.#agentSessionId);
    this.#deps.options.interactions.cancelRun(this.admitted.appId, this.admitted.appRunId);
  }

  /** Stores the run as it stands, under a new revision, unless it has ended. */
  save(): void {
    if (this.#deps.store.update(this.admitted.appRunId, this.#state, this.#output)) this.#deps.publish(this);
  }

  async #run(): Promise<void> {
    const { appId, appRunId } = this.admitted;
    try {
      // The cleanup also happens when writing the end throws. Forgetting the run belongs here,
      // since it has to precede the last publication.
      await this.#execute().finally(() => {
        this.#ended.abort();
        this.#deps.forget(this);
        this.#deps.options.interactions.cancelRun(appId, appRunId);
      });
      this.#deps.publish(this);
    } catch (error) {
      // Reached when the end could not be stored. The promise resolves without waiting for the
      // second attempt in the callback below.
      log.error(`could not retain run state (run=${appRunId})`);
      void whenDiskHasSpace(error, () => {
        this.#end('failed', publicFailure());
        this.#deps.publish(this);
      });
    }
  }

  async #execute(): Promise<void> {
    // Cancelled while still in the queue: no agent run is started at all.
    if (this.#isCancelled) return this.#end('cancelled', null);
    let started: StartedRun | undefined;
    try {
      started = await this.#start();
      this.#agentSessionId = started.agentSessionId;
      this.#deps.store.bindSession(this.admitted.appSessionId, started.agentSessionId);
      // A cancellation during the start found no session id to act on, so it is carried out now.
      if (this.#isCancelled) {
        await this.#cancelAgentRun(started.agentSessionId);
      } else {
        this.#state = 'running';
        this.save();
      }
      // Awaited after a cancellation too, so that the text written up to then is kept.
      this.#finish(await started.done);
    } catch (error) {
      this.#warn('could not finish', errorMessage(error));
      // The agent run may still be going when a step after its start throws, for example binding
      // the session. It is stopped and awaited first, so that it does not outlive the app's run.
      if (started) {
        await this.#cancelAgentRun(started.agentSessionId);
        await started.done;
      }
      this.#end('failed', this.#isCancelled ? null : publicFailure('', thrownFailureKind(error)));
    }
  }

  /** Whatever becomes of the request, the end of the agent run is awaited. */
  async #cancelAgentRun(agentSessionId: AgentSessionId): Promise<void> {
    await this.#deps.options.runtime.cancel(agentSessionId).catch(() => {});
  }

  #start(): Promise<StartedRun> {
    const { options, store, redact } = this.#deps;
    const { appId, appSessionId, profile, model, message, images, thinkingLevel, agentSessionId } = this.admitted;
    const request = {
      profile: workloadProfile(appId, profile, options.tools(), redact, options.sequentialTools?.(appId) === true),
      model,
      unread: store.unread(appSessionId),
      message,
      images,
      thinkingLevel,
      resources: this.#resources(),
      onEvent: (envelope: RunEventEnvelope) => this.#onEvent(envelope),
    };
    return agentSessionId ? options.runtime.resume({ ...request, agentSessionId }) : options.runtime.start(request);
  }

  #resources(): RunResource[] {
    const { interactions, hidesProfile, parentDeadline, parentLive, runResources } = this.#deps.options;
    const { appId, appSessionId, appRunId, requestKey, parentRunId, definitionRevision, knownValues } = this.admitted;
    const { signal } = this.#ended;
    // A parent without a known deadline counts as due now rather than as unlimited. Liveness is
    // computed at each question, so a cancellation shows in it at once.
    const parent =
      parentRunId === undefined
        ? undefined
        : {
            id: parentRunId,
            deadlineAt: parentDeadline?.(appId, parentRunId) ?? Date.now(),
            isLive: () => !this.#isCancelled && parentLive?.(appId, parentRunId) === true,
          };
    return [
      interactionsResource({ appId, appRunId, interactions, signal, definitionRevision, parent }),
      ...(hidesProfile?.(appId) ? [{ key: `values:${appRunId}`, exclusive: false, context: { knownValues } }] : []),
      ...(runResources?.({ appId, sessionId: appSessionId, runId: appRunId, requestKey, parentRunId, signal }) ?? []),
    ];
  }

  #onEvent(envelope: RunEventEnvelope): void {
    const { toolEvents, store, redact } = this.#deps;
    // Marked only when the agent run has really begun. A start that fails before this leaves the
    // messages unread for the next run.
    if (envelope.event.type === 'run_start') store.markRead(this.admitted.appSessionId);
    toolEvents.emit(this.admitted.appId, this.admitted.appRunId, envelope.event, redact);
    const text = eventText(envelope);
    if (!text || text === this.#text) return; // thinking and tool calls leave the text as it was
    this.#text = text;
    const output = redact(text);
    // Measured after redaction, since that is what would be stored. Returning here keeps the last
    // output that fitted.
    if (isTooLong(output)) {
      this.#fail(OUTPUT_TOO_LONG);
      return;
    }
    this.#output = output;
    this.#state = 'running';
    try {
      // A store that fails must not throw into the agent's event delivery, so it becomes the
      // failure of this run instead.
      this.save();
    } catch {
      this.#fail('Could not store run output.');
    }
  }

  #fail(reason: string): void {
    this.#failure = reason;
    this.cancel();
  }

  #finish({ state, outputText, error, modelFailure }: RunResult): void {
    // Without a final text the last streamed output stands.
    if (outputText) this.#output = this.#deps.redact(outputText);
    // Checked again because the final text replaces whatever the events had delivered.
    if (isTooLong(this.#output)) {
      this.#failure = OUTPUT_TOO_LONG;
      this.#output = '';
    }
    if (error) this.#warn('failed', error);
    this.#end(state, error ? publicFailure(error, modelFailure) : null);
  }

  #end(state: EndState, error: string | null): void {
    const { appRunId, appSessionId, knownValues } = this.admitted;
    // If the output grows too long, the agent is cancelled and may report "cancelled", yet the run
    // is stored as "failed" with the reason noted here. Likewise, an answer completed just after a
    // cancellation is stored as "cancelled".
    const ended = this.#failure ? 'failed' : this.#isCancelled ? 'cancelled' : state;
    this.#deps.store.addKnownValues(appSessionId, knownValues.marks);
    this.#deps.store.update(appRunId, ended, this.#output, this.#failure ?? error);
  }

  #warn(what: string, error: string): void {
    log.warn(`run ${this.admitted.appRunId} ${what}: ${this.#deps.redactError(error)}`);
  }
}

function isTooLong(output: string): boolean {
  // Bytes, not characters: 600,000 times "é" has a length of 600,000 but takes 1,200,000 bytes and
  // is too long.
  return Buffer.byteLength(output) > OUTPUT_LIMIT_BYTES;
}

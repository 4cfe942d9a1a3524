/*
 * Carries one admitted script run from its sandbox to a stored end. The normal path goes from
 * queued through running to finishing, waits for the child runs and reaches `#end`, which cleans
 * up and stores the outcome. A cancellation can come from the caller, the deadline, the sandbox or
 * a failed write; it rejects the promise that the normal path races against, so both paths meet in
 * `#end`. Once the state is `cancelling` it stays so, and the error beside it decides between
 * failed and cancelled.
 */
import { setTimeout as sleep } from 'node:timers/promises';
import { isDeepStrictEqual } from 'node:util';
import type { ActiveRunState } from '../../../shared/active-run.ts';
import { endsWithin } from '../../../shared/ends-within.ts';
import { errorMessage } from '../../../shared/error-message.ts';
import type { ScalarRecord, ScriptProgress } from '../../../shared/sdk/index.ts';
import type { PackageDefinition } from '../../app-host/index.ts';
import { isDiskFullError, whenDiskHasSpace } from '../../db/index.ts';
import type { AccessPrompt } from '../../ingress/ipc/index.ts';
import type { InteractionService, RunInteractions } from '../../interactions/index.ts';
import { createLogger } from '../../logging/index.ts';
import type { SandboxHandle, SandboxOptions } from '../../sandbox/index.ts';
import { scriptObject } from './script-object.ts';
import { scriptProgress } from './script-progress.ts';
import type { ScriptError, ScriptStore } from './script-store.ts';

const log = createLogger('scripts');

/** The agent runs that scripts start. */
export interface ChildRuns {
  children(appId: string, parentRunId: string): { runId: string; state: string }[];
  /** Waits until every child run has ended. */
  settleChildren(appId: string, parentRunId: string, cancel: boolean): Promise<void>;
}

export interface LiveScriptRunDeps {
  store: ScriptStore;
  sandbox: { create(appId: string, options: SandboxOptions): SandboxHandle };
  children: ChildRuns;
  interactions: Pick<InteractionService, 'forRun' | 'cancelRun'>;
  redact(text: string): string;
  isLive(run: LiveScriptRun): boolean;
  changed(): void;
  /** The run has ended and its end is stored. */
  forget(run: LiveScriptRun): void;
  /**
   * How long the run may last, counted from the constructor, so time spent loading the sandbox is
   * included.
   */
  deadlineMs: number;
  cancelMs: number;
  /**
   * How long `#end` waits for the cleanup before it records a cleanup error.
   */
  cleanupMs: number;
}

export interface AdmittedScript {
  appId: string;
  runId: string;
  script: PackageDefinition['scripts'][number];
  /** Without the user's own values. */
  input: ScalarRecord;
  /**
   * Handed to the interactions. The run's own timer uses `deadlineMs` instead.
   */
  deadlineAt: number;
}

/**
 * A result comes only with `completed`, and an error only with `failed`.
 */
interface Outcome {
  state: 'completed' | 'failed' | 'cancelled';
  result: ScalarRecord | null;
  error: ScriptError | null;
}

/** The execution of one admitted run, from the making of its sandbox to its end. Only it writes the run's row. */
export class LiveScriptRun {
  readonly admitted: AdmittedScript;
  /** Never rejects. */
  readonly done: Promise<void>;
  readonly #deps: LiveScriptRunDeps;
  readonly #deadline: NodeJS.Timeout;
  /** What the script returned. */
  readonly #returned = Promise.withResolvers<unknown>();
  /** Rejects when the run is cancelled. */
  readonly #cancelled = Promise.withResolvers<never>();
  #state: ActiveRunState = 'queued';
  #error: ScriptError | null = null;
  /**
   * Set when the cleanup fails or takes too long, or when the end cannot be stored. It is not
   * reset afterwards.
   */
  #cleanupError = false;
  #progress: ScriptProgress | undefined;
  #sandbox: SandboxHandle | undefined;

  constructor(admitted: AdmittedScript, deps: LiveScriptRunDeps) {
    this.admitted = admitted;
    this.#deps = deps;
    // Unreferenced, so a waiting deadline does not keep the process alive.
    this.#deadline = setTimeout(() => this.cancel('deadline_exceeded'), deps.deadlineMs).unref();
    this.#cancelled.promise.catch(() => {}); // the run may just not be waiting for anything
    this.done = Promise.resolve().then(() => this.#run()); // never within the admission
  }

  /** How the run stands now, also when that could not be stored. */
  get status(): { state: ActiveRunState; error: ScriptError | null; cleanupError: boolean } {
    return { state: this.#state, error: this.#error, cleanupError: this.#cleanupError };
  }

  /** Takes every right from the run before anything is awaited. The first reason stands. */
  cancel(error: ScriptError | null = null): void {
    if (this.#state === 'cancelling') return;
    const { appId, runId } = this.admitted;
    const { interactions, children, changed } = this.#deps;
    // Set before the calls below, so that a cancellation they set off returns at once.
    this.#state = 'cancelling';
    this.#error = error;
    try {
      this.#store();
    } catch {
      // A failed write does not stop the cancellation. It replaces the reason, so the run ends as
      // failed even if a person cancelled it.
      this.#error = 'storage_failed';
    }
    this.#cancelled.reject(new Error(`script run ${runId} is cancelled`));
    this.#sandbox?.abort();
    interactions.cancelRun(appId, runId);
    children.settleChildren(appId, runId, true).catch(() => {}); // awaited, and judged, when the run cleans up
    changed();
  }

  /** Stores the run as it stands, under a new revision. */
  save(): void {
    try {
      this.#store();
    } catch {
      // `cancel` catches its own failed write, so the caller sees no storage error.
      this.cancel('storage_failed');
    }
  }

  async #run(): Promise<void> {
    let result: ScalarRecord | null = null;
    try {
      // A run cancelled right after its construction is no longer queued here and goes to its end
      // without a sandbox.
      if (this.#state === 'queued') result = await this.#execute();
    } catch (error) {
      if (this.#state !== 'cancelling') log.warn(`run ${this.admitted.runId} failed:`, errorMessage(error));
      // Does nothing if the run is already cancelled, as the error is then usually just the
      // rejected race. Without a sandbox its creation failed; any later error counts as
      // `storage_failed`.
      this.cancel(this.#sandbox ? 'storage_failed' : 'load_failed');
    }
    await this.#end(result);
  }

  async #execute(): Promise<ScalarRecord | null> {
    const { appId, runId, script } = this.admitted;
    const { sandbox, children, redact } = this.#deps;
    // Kept before the wait for `ready`, so that `cancel` can abort a sandbox that is still
    // loading.
    this.#sandbox = sandbox.create(appId, this.#sandboxOptions());
    await this.#unlessCancelled(this.#sandbox.ready);
    this.#enter('running');
    // The script may have returned before this line; the promise holds the first value and ignores
    // later ones.
    const returned = await this.#unlessCancelled(this.#returned.promise);
    let result: ScalarRecord;
    try {
      result = scriptObject(returned, script.resultSchema, redact);
    } catch {
      this.cancel('invalid_result');
      return null;
    }
    this.#sandbox.quiesce();
    this.#enter('finishing');
    await this.#unlessCancelled(this.#sandbox.drain());
    await this.#unlessCancelled(children.settleChildren(appId, runId, false));
    // One child that did not complete fails the run although the script returned. The result still
    // goes back, but `#outcome` drops it.
    if (children.children(appId, runId).some(({ state }) => state !== 'completed')) this.cancel('child_failed');
    return result;
  }

  #unlessCancelled<Value>(work: Promise<Value>): Promise<Value> {
    // A cancellation ends the waiting, not the work. The race also handles a rejection of the work
    // that comes later.
    return Promise.race([work, this.#cancelled.promise]);
  }

  #enter(state: 'running' | 'finishing'): void {
    // The awaited work can win the race just before a cancellation, and without this check the run
    // would leave `cancelling` again.
    if (this.#state === 'cancelling') throw new Error(`script run ${this.admitted.runId} is cancelled`);
    this.#state = state;
    this.#store();
    this.#deps.changed();
  }

  #sandboxOptions(): SandboxOptions {
    const { appId, runId, script, input, deadlineAt } = this.admitted;
    const interactions = this.#deps.interactions.forRun(appId, runId, 'script', deadlineAt);
    return {
      kind: 'script',
      entry: script.entry,
      input,
      runId,
      isLive: () => this.#deps.isLive(this),
      result: (value) => this.#returned.resolve(value),
      progress: (report) => this.#report(report),
      failed: (code) => this.cancel(code),
      confirm: (prompt, signal) => isApproved(interactions, prompt, signal),
    };
  }

  #report(report: unknown): void {
    // A script can report before the run has noticed that its sandbox is ready, so `queued` is
    // accepted too. Reports after the return are dropped.
    if ((this.#state !== 'queued' && this.#state !== 'running') || !this.#deps.isLive(this)) return;
    const progress = scriptProgress(report, this.#progress, this.#deps.redact);
    if (isDeepStrictEqual(progress, this.#progress)) return;
    try {
      this.#deps.store.setProgress(this.admitted.appId, this.admitted.runId, progress);
    } catch {
      this.cancel('storage_failed');
      return;
    }
    // Changed only after the write, so the next report builds on what is stored.
    this.#progress = progress;
    this.#deps.changed();
  }

  async #end(result: ScalarRecord | null): Promise<void> {
    const { runId } = this.admitted;
    const { cancelMs, cleanupMs, changed } = this.#deps;
    // For what the script does when it hears of the cancellation.
    if (this.#state === 'cancelling' && this.#sandbox) await sleep(cancelMs);
    // Kept as a promise because a timeout ends only the waiting, and `#endLate` follows the same
    // cleanup further.
    const cleanUp = this.#cleanUp();
    try {
      if (!(await endsWithin(cleanupMs, cleanUp))) {
        // The outcome is taken before the throw, since the handler below sets `cancelling`. A
        // completed run whose cleanup is merely slow can so still end as completed, with its
        // result.
        this.#endLate(cleanUp, this.#outcome(result));
        throw new Error('Cleanup timed out');
      }
      this.#storeEnd(this.#outcome(result));
    } catch (error) {
      log.error(`could not clean up (run=${runId}):`, errorMessage(error));
      this.#state = 'cancelling';
      // An earlier reason stands. A plain cancellation has none, so a failed cleanup turns it into
      // a failure.
      this.#error ??= 'storage_failed';
      this.#cleanupError = true;
      try {
        this.#store();
      } catch {
        // The next start finds the row open and ends it.
      }
      // A timeout is no disk error, so this does not compete with `#endLate`. The state is
      // `cancelling` by now, so the run ends as failed and without a result.
      if (isDiskFullError(error)) this.#endWithSpace(error, this.#outcome(null));
    }
    // Until here the deadline can still cancel a run that is cleaning up.
    clearTimeout(this.#deadline);
    changed();
  }

  /** On a busy machine, a page can take long to end. Nothing is lost by that but time. */
  #endLate(cleanUp: Promise<void>, outcome: Outcome): void {
    cleanUp.then(
      () => this.#endWithSpace(null, outcome),
      () => {}, // the run stays as it is
    );
  }

  #endWithSpace(failure: unknown, outcome: Outcome): void {
    void whenDiskHasSpace(failure, () => {
      this.#storeEnd(outcome);
      this.#deps.changed();
    });
  }

  /**
   * In `cancelling`, an error such as `child_failed` gives failed, and null gives cancelled.
   */
  #outcome(result: ScalarRecord | null): Outcome {
    if (this.#state !== 'cancelling') return { state: 'completed', result, error: null };
    return { state: this.#error ? 'failed' : 'cancelled', result: null, error: this.#error };
  }

  #storeEnd({ state, result, error }: Outcome): void {
    const { appId, runId } = this.admitted;
    const { store, forget } = this.#deps;
    store.update(appId, runId, state, result, error);
    // Skipped when the update throws, so a run is not forgotten before its end is stored.
    forget(this);
  }

  async #cleanUp(): Promise<void> {
    const { appId, runId } = this.admitted;
    const { children, interactions } = this.#deps;
    await this.#sandbox?.close();
    // Children are cancelled only if the run is; otherwise this waits for them to end by
    // themselves.
    await Promise.all([this.#sandbox?.drain(), children.settleChildren(appId, runId, this.#state === 'cancelling')]);
    const isOpen = ({ state }: { state: string }) => state === 'queued' || state === 'running';
    // A child may have ended in any way, but one still queued or running makes the cleanup fail.
    if (children.children(appId, runId).some(isOpen)) throw new Error('Child cleanup incomplete');
    interactions.cancelRun(appId, runId);
  }

  #store(): void {
    const { appId, runId } = this.admitted;
    // Passes no result, because only `#storeEnd` writes one.
    this.#deps.store.update(appId, runId, this.#state, null, this.#error, this.#cleanupError);
  }
}

async function isApproved(
  interactions: RunInteractions,
  { name, args, action, connectionId, actionLabel, connectionName }: AccessPrompt,
  signal: AbortSignal,
): Promise<boolean> {
  // The label "Send mail" gives "Allow send mail?".
  const summary = `Allow ${actionLabel.toLowerCase()}?`;
  const request = { toolCallId: '', name, args, actionId: action, connectionId, actionLabel, connectionName, summary };
  // Every answer other than `approved` counts as a no.
  return (await interactions.approve(request, signal)) === 'approved';
}

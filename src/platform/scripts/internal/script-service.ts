import { isDeepStrictEqual } from 'node:util';
import { isActiveRun } from '../../../shared/active-run.ts';
import { errorMessage } from '../../../shared/error-message.ts';
import { guarded } from '../../../shared/guarded.ts';
import { Listeners } from '../../../shared/listeners.ts';
import {
  type AppDefinition,
  type CancelOutcome,
  matchesSchema,
  RequestKey,
  type ScalarRecord,
  type ScriptRunSummary,
  type ScriptRunView,
} from '../../../shared/sdk/index.ts';
import type { AppHostService, AppServiceHandle } from '../../app-host/index.ts';
import type { Connection } from '../../db/index.ts';
import type { InteractionService } from '../../interactions/index.ts';
import { createLogger } from '../../logging/index.ts';
import { EntryError, type OpenedStream } from '../../registry/index.ts';
import { type ChildRuns, LiveScriptRun, type LiveScriptRunDeps } from './live-script-run.ts';
import { isTooLarge, scriptObject } from './script-object.ts';
import { keyedDigest, type RecentQuery, ScriptStore } from './script-store.ts';

const DEADLINE_MS = 900_000;
const CANCEL_MS = 2_000;
const CLEANUP_MS = 5_000;

const log = createLogger('scripts');

export interface ScriptServiceDeps {
  /** The open `chat.db`. */
  db: Connection;
  /** The installation's own key, under which requests are remembered. */
  key: Uint8Array;
  interactions: InteractionService;
  sandbox: LiveScriptRunDeps['sandbox'];
  children: ChildRuns;
  available(appId: string): boolean;
  onAccessChange(listener: () => void): () => void;
  /** Replaces the values of the user's profile. */
  redact(text: string): string;
  deadlineMs?: number;
  cancelMs?: number;
  cleanupMs?: number;
}

export interface ScriptRequest {
  script: string;
  definitionRevision: string;
  input: ScalarRecord;
  /** Names the request. Sent again, it gives the first run and starts nothing. */
  requestKey: string;
}

interface Registration {
  definition: AppDefinition;
  revision: string;
}

/**
 * Runs the scripts of apps, each in a sandbox of its own. An app runs one at a time. A receipt means that the run was
 * accepted; how it fares is read, watched or heard of here.
 */
export class ScriptService implements AppHostService {
  readonly #deps: ScriptServiceDeps;
  readonly #store: ScriptStore;
  readonly #runDeps: LiveScriptRunDeps;
  readonly #registrations = new Map<string, Registration>();
  /** By run id, the runs that are executed or cleaned up, and those whose cleanup failed. */
  readonly #runs = new Map<string, LiveScriptRun>();
  readonly #listeners = new Listeners();
  readonly #stopListening: (() => void)[];

  constructor(deps: ScriptServiceDeps) {
    this.#deps = deps;
    this.#store = new ScriptStore(deps.db, deps.key);
    this.#store.interrupt(); // no run survives a restart
    this.#runDeps = {
      store: this.#store,
      sandbox: deps.sandbox,
      children: deps.children,
      interactions: deps.interactions,
      redact: (text) => deps.interactions.redact(deps.redact(text)),
      isLive: ({ admitted }) => this.live(admitted.appId, admitted.runId),
      changed: () => this.#listeners.emit(),
      forget: (run) => this.#forget(run),
      deadlineMs: deps.deadlineMs ?? DEADLINE_MS,
      cancelMs: deps.cancelMs ?? CANCEL_MS,
      cleanupMs: deps.cleanupMs ?? CLEANUP_MS,
    };
    this.#stopListening = [
      deps.onAccessChange(() => this.#cancelUnavailable()),
      deps.interactions.onChange(() => this.#saveAll()),
    ];
  }

  /** Every package has scripts that can run: their schemas were checked when it was made. */
  validate(): void {}

  register(definition: AppDefinition, revision: string): AppServiceHandle {
    const registration = { definition, revision };
    this.#registrations.set(definition.id, registration);
    return {
      stop: () => this.stopApp(definition.id),
      unregister: () => {
        if (this.#registrations.get(definition.id) === registration) this.#registrations.delete(definition.id);
      },
    };
  }

  busy(appId: string): boolean {
    return this.#runsOf(appId).length > 0 || this.#store.busy(appId);
  }

  /** Whether the run goes on and may still do something. */
  live(appId: string, runId: string): boolean {
    const run = this.#runs.get(runId);
    return run?.admitted.appId === appId && run.status.state !== 'cancelling' && this.#deps.available(appId);
  }

  revision(appId: string): string {
    return this.#registered(appId).revision;
  }

  deadline(appId: string, runId: string): number {
    return this.#store.get(appId, runId).deadlineAt;
  }

  start(
    appId: string,
    { script: name, definitionRevision, input, requestKey }: ScriptRequest,
    initiatorAppId = appId,
  ): { runId: string } {
    const { definition, revision } = this.#registered(appId);
    if (!matchesSchema(RequestKey, requestKey) || isTooLarge(input)) throw new EntryError('invalid_args');
    if (definitionRevision !== revision) throw new EntryError('unavailable');
    const fingerprint = this.#store.digest(name, input, revision);
    const receiptKey = this.#receiptKey(initiatorAppId, requestKey);
    const earlier = this.#store.retry(appId, receiptKey, fingerprint);
    if (earlier) return earlier;

    if (this.#runsOf(appId).length > 0) {
      throw new EntryError('rate_limited', 'This app is still running a script. Wait, or cancel it first.');
    }
    const scripts = definition.formatVersion === 2 ? definition.scripts : [];
    const script = scripts.find((it) => it.name === name);
    if (!script) throw new EntryError('not_found');
    const { deadlineMs } = this.#runDeps;
    const checked = scriptObject(input, script.inputSchema); // with the user's own values, or it would work with wrong ones
    const admission = { deadlineMs, initiatorAppId };
    const { runId } = this.#store.admit(appId, name, revision, receiptKey, fingerprint, admission);
    const admitted = { appId, runId, script, input: checked, deadlineAt: this.deadline(appId, runId) };
    this.#runs.set(runId, new LiveScriptRun(admitted, this.#runDeps));
    this.#listeners.emit();
    return { runId };
  }

  get(appId: string, runId: string): ScriptRunView {
    this.#registered(appId);
    return this.history(appId, runId);
  }

  /** The run as hosts read it, also when its app is gone. */
  history(appId: string, runId: string): ScriptRunView {
    const run = this.#store.get(appId, runId);
    const childRunIds = this.#deps.children.children(appId, runId).map((child) => child.runId);
    const pendingInteractions = this.#deps.interactions
      .pending(appId)
      .filter((it) => it.runId === runId || childRunIds.includes(it.runId))
      .map(({ id }) => id);
    return { ...run, ...this.#runs.get(runId)?.status, childRunIds, pendingInteractions };
  }

  /** The run that a request key admitted, for a host that does not know whether its request arrived. */
  findRequest(appId: string, requestKey: string, initiatorAppId = appId): { runId: string } | undefined {
    return this.#store.findRequest(appId, this.#receiptKey(initiatorAppId, requestKey));
  }

  /** All runs of the app, or those that one app started. */
  list(
    appId: string,
    cursor?: string,
    limit?: number,
    initiatorAppId?: string,
  ): { runs: ScriptRunSummary[]; nextCursor: string | null } {
    this.#registered(appId);
    return this.#store.list(appId, cursor, limit, initiatorAppId);
  }

  /** The runs of one script. */
  newest(
    appId: string,
    script: string,
    cursor?: string,
    limit?: number,
  ): { runs: ScriptRunSummary[]; nextCursor: string | null } {
    this.#registered(appId);
    return this.#store.newest(appId, script, cursor, limit);
  }

  appOf(runId: string): string | null {
    return this.#store.appOf(runId);
  }

  recent(query: RecentQuery): ScriptRunSummary[] {
    return this.#store.recent(query).map((run) => this.#asItStands(run));
  }

  active(): { runs: ScriptRunSummary[] } {
    return { runs: this.#store.active().map((run) => this.#asItStands(run)) };
  }

  watch(appId: string, runId: string, emit: (value: () => ScriptRunView | null) => void): OpenedStream<ScriptRunView> {
    const initial = this.get(appId, runId);
    let last = initial;
    const next = () => {
      const run = this.#readable(appId, runId);
      if (!run || isDeepStrictEqual(run, last)) return null;
      last = run;
      return run;
    };
    return { initial, close: this.onChange(() => emit(next)) };
  }

  /** Some run of some app has changed. */
  onChange(listener: () => void): () => void {
    return this.#listeners.listen(guarded(listener));
  }

  cancel(appId: string, runId: string): CancelOutcome {
    this.#registered(appId);
    if (!isActiveRun(this.#store.get(appId, runId).state)) return { state: 'already_terminal' };
    this.#runs.get(runId)?.cancel();
    return { state: 'cancel_requested' };
  }

  /** An agent run that the script run started has changed, which gives the run a new revision. */
  childrenChanged(appId: string, runId: string): void {
    const run = this.#runs.get(runId);
    if (run?.admitted.appId !== appId) return;
    run.save();
    this.#listeners.emit();
  }

  stopApp(appId: string): Promise<void> {
    return this.#stop(this.#runsOf(appId));
  }

  async purgeApp(appId: string): Promise<void> {
    await this.stopApp(appId);
    this.#store.deleteApp(appId);
    this.#listeners.emit();
  }

  stopAll(): Promise<void> {
    return this.#stop([...this.#runs.values()]);
  }

  close(): Promise<void> {
    for (const stop of this.#stopListening) stop();
    return this.stopAll();
  }

  #registered(appId: string): Registration {
    const registration = this.#registrations.get(appId);
    if (!registration || !this.#deps.available(appId)) throw new EntryError('unauthorized');
    return registration;
  }

  /** Two apps that use the same key have asked for two things. */
  #receiptKey(initiatorAppId: string, requestKey: string): string {
    return keyedDigest(this.#deps.key, JSON.stringify([initiatorAppId, requestKey]));
  }

  #runsOf(appId: string): LiveScriptRun[] {
    return [...this.#runs.values()].filter(({ admitted }) => admitted.appId === appId);
  }

  #asItStands(run: ScriptRunSummary): ScriptRunSummary {
    return { ...run, ...this.#runs.get(run.runId)?.status };
  }

  #readable(appId: string, runId: string): ScriptRunView | null {
    try {
      return this.get(appId, runId);
    } catch {
      return null;
    }
  }

  #cancelUnavailable(): void {
    for (const run of [...this.#runs.values()]) if (!this.#deps.available(run.admitted.appId)) run.cancel();
  }

  /** Whoever watches a run hears of its questions. */
  #saveAll(): void {
    if (this.#runs.size === 0) return;
    for (const run of [...this.#runs.values()]) run.save();
    this.#listeners.emit();
  }

  async #stop(runs: readonly LiveScriptRun[]): Promise<void> {
    for (const run of runs) run.cancel();
    await Promise.all(runs.map((run) => run.done));
    if (runs.some((run) => run.status.cleanupError)) {
      throw new EntryError('unavailable', 'Script cleanup failed. Restart Desktop.');
    }
  }

  #forget({ admitted: { appId, runId } }: LiveScriptRun): void {
    this.#runs.delete(runId);
    try {
      this.#store.dropOldest(appId);
    } catch (error) {
      log.warn('old runs were not dropped:', errorMessage(error)); // the next run tries it again
    }
  }
}

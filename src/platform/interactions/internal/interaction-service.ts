import { createHmac, randomUUID } from 'node:crypto';
import { errorMessage } from '../../../shared/error-message.ts';
import { Listeners } from '../../../shared/listeners.ts';
import type { InteractionReply, InteractionView, PendingInteraction } from '../../../shared/sdk/index.ts';
import { type Connection, transaction } from '../../db/index.ts';
import { createLogger } from '../../logging/index.ts';
import { EntryError } from '../../registry/index.ts';
import { CallApprovals } from './call-approvals.ts';
import { type EndState, type ExecutionKind, InteractionStore } from './interaction-store.ts';
import { PrivateAnswers, type StoredAnswer } from './private-answers.ts';
import { shownArgs } from './shown-args.ts';

const EXPIRY_MS = 600_000;
const MAX_ANSWER_BYTES = 65_536;

const log = createLogger('interactions');

export interface ApprovalRequest {
  toolCallId: string;
  name: string;
  args: unknown;
  actionId: string;
  connectionId: string;
  actionLabel: string;
  connectionName: string;
  summary: string;
}

export interface QuestionRequest {
  question: string;
  fieldLabel: string;
  attributeName?: string;
  options?: readonly string[];
  /** The answer is private: the run receives a token in its place. */
  pii: boolean;
}

export interface CallApprovalPrompt {
  actionLabel: string;
  summary: string;
  connectionName: string;
}

/** Only `approved` is consent. */
export type ApprovalOutcome = 'approved' | 'denied' | EndState;
export type QuestionOutcome = { state: 'answered'; answer: string; pii: boolean } | { state: EndState };

/** How one run asks the user. */
export interface RunInteractions {
  approve(request: ApprovalRequest, signal?: AbortSignal): Promise<ApprovalOutcome>;
  ask(request: QuestionRequest, signal?: AbortSignal): Promise<QuestionOutcome>;
}

export interface InteractionDeps {
  key: Uint8Array;
  /** Replaces the values of the user's profile. */
  redact(text: string): string;
  /** What a call does, in the words of the chat. */
  phrase?(callName: string): string | undefined;
  live(appId: string, runId: string, kind: ExecutionKind): boolean;
  now?: () => number;
  expiryMs?: number;
}

type Outcome = ApprovalOutcome | QuestionOutcome;

interface Waiter {
  view: InteractionView;
  call?: PendingInteraction['call'];
  settle(outcome: Outcome): void;
}

/**
 * Puts decisions of running work to the user and waits for them. The desktop, the apps and the phone
 * see the same list, and the first answer wins.
 */
export class InteractionService {
  readonly #db: Connection;
  readonly #deps: InteractionDeps;
  readonly #now: () => number;
  readonly #store: InteractionStore;
  readonly #privateAnswers: PrivateAnswers;
  readonly #calls = new CallApprovals(() => this.#listeners.emit());
  /** The pending interactions by id, oldest first. Nothing but a waiting run makes an interaction pending. */
  readonly #waiters = new Map<string, Waiter>();
  readonly #listeners = new Listeners();

  constructor(db: Connection, deps: InteractionDeps) {
    this.#db = db;
    this.#deps = deps;
    this.#now = deps.now ?? Date.now;
    this.#store = new InteractionStore(db);
    this.#privateAnswers = new PrivateAnswers(db, deps.redact);
    this.#store.cancelPending(); // no run survives a restart, so nobody waits for these
  }

  forRun(
    appId: string,
    runId: string,
    kind: ExecutionKind = 'harness',
    deadlineAt: number = Number.POSITIVE_INFINITY,
  ): RunInteractions {
    const run = { appId, runId, kind, deadlineAt };
    const redact = (text: string) => this.#deps.redact(text);
    return {
      approve: async (request, signal) =>
        this.#wait(
          run,
          signal,
          request,
          {
            kind: 'approval',
            title: redact(request.actionLabel),
            summary: redact(request.summary),
            connection: request.connectionName,
            options: [],
            pii: false,
          },
          this.#shownCall(request),
        ) as Promise<ApprovalOutcome>,
      ask: async (request, signal) =>
        this.#wait(run, signal, request, {
          kind: 'question',
          title: redact(request.question),
          summary: redact(request.fieldLabel),
          connection: '',
          options: (request.options ?? []).map(redact),
          pii: request.pii,
        }) as Promise<QuestionOutcome>,
    };
  }

  /** Asks for one call that waits right now. Resolves to true only when the owner allowed it in time. */
  async approveCall(
    appId: string,
    prompt: CallApprovalPrompt,
    signal: AbortSignal,
    expiresAt: number,
  ): Promise<boolean> {
    const redacted = {
      title: this.#deps.redact(prompt.actionLabel),
      summary: this.#deps.redact(prompt.summary),
      connection: prompt.connectionName,
    };
    return this.#calls.ask(appId, redacted, signal, this.#now(), expiresAt);
  }

  pending(appId?: string, runId?: string): InteractionView[] {
    this.expire();
    const views = this.#waitingViews(appId, runId);
    return runId ? views : [...views, ...this.#calls.views(appId)];
  }

  /** Ends what is overdue. Timers stand still while the computer sleeps, so this has to run when it wakes. */
  expire(): void {
    const now = this.#now();
    for (const view of this.#waitingViews()) if (view.expiresAt <= now) this.#end(view, 'expired');
  }

  /** With what each call is about, so that the owner knows what to decide. */
  pendingForOwner(): PendingInteraction[] {
    return this.pending().map((view) => {
      const call = this.#waiters.get(view.id)?.call;
      return call ? { ...view, call } : view;
    });
  }

  /** Without an app id the owner answers, who may answer everything; an app may answer only its own questions. */
  resolve(reply: InteractionReply, appId?: string): { state: 'answered' } {
    const answered = { state: 'answered' } as const;
    const call = this.#calls.get(reply.interactionId);
    if (call) {
      if (appId) throw new EntryError('unauthorized');
      if (!reply.decision || reply.answer !== undefined) throw new EntryError('invalid_args');
      call.settle(reply.decision === 'approved');
      return answered;
    }

    const row = this.#store.get(reply.interactionId);
    if (!row || (appId && row.app_id !== appId)) throw new EntryError('not_found');
    if (appId && row.kind === 'approval') throw new EntryError('unauthorized');
    const digest = this.#digest({ answer: reply.answer ?? null, decision: reply.decision ?? null });
    if (row.response_key === reply.requestKey) {
      if (row.response_digest === digest) return answered;
      throw new EntryError('invalid_args');
    }
    const view = this.#waiters.get(row.id)?.view;
    if (!view) throw new EntryError('invalid_args');
    const isOverdue = view.expiresAt <= this.#now();
    if (isOverdue || !this.#deps.live(row.app_id, row.run_id, row.execution_kind)) {
      this.#end(view, isOverdue ? 'expired' : 'cancelled');
      throw new EntryError('invalid_args');
    }

    let outcome: Outcome;
    try {
      outcome = transaction(this.#db, () => {
        const accepted = this.#outcomeOf(view, reply);
        this.#store.answer(row.id, { key: reply.requestKey, digest, outcome: accepted });
        return accepted;
      });
    } catch (error) {
      // After a refusal the question stays open for a better reply; after a fault nobody could answer it any more.
      if (!(error instanceof EntryError)) this.#end(view, 'cancelled');
      throw error;
    }
    this.#settle(row.id, outcome);
    this.#listeners.emit();
    return answered;
  }

  owner(appId: string, interactionId: string): { kind: ExecutionKind; runId: string } {
    const row = this.#store.get(interactionId);
    if (row?.app_id !== appId) throw new EntryError('not_found');
    return { kind: row.execution_kind, runId: row.run_id };
  }

  cancelRun(appId: string, runId: string): void {
    for (const view of this.#waitingViews(appId, runId)) this.#end(view, 'cancelled');
  }

  purgeApp(appId: string): void {
    for (const view of this.#waitingViews(appId)) this.#end(view, 'cancelled');
    this.#store.deleteApp(appId);
  }

  redact(text: string): string {
    return this.#privateAnswers.redact(text);
  }

  restore(text: string): string {
    return this.#privateAnswers.restore(text);
  }

  /** The oldest first. */
  privateAnswers(): readonly StoredAnswer[] {
    return this.#privateAnswers.all();
  }

  onChange(listener: () => void): () => void {
    return this.#listeners.listen(listener);
  }

  close(): void {
    this.#calls.refuseAll();
    if (this.#waiters.size === 0) return;
    try {
      this.#store.cancelPending();
    } finally {
      for (const { id, kind } of this.#waitingViews()) this.#settle(id, endOf(kind, 'cancelled'));
      this.#listeners.emit();
    }
  }

  #wait(
    run: { appId: string; runId: string; kind: ExecutionKind; deadlineAt: number },
    signal: AbortSignal | undefined,
    request: unknown,
    display: Pick<InteractionView, 'kind' | 'title' | 'summary' | 'connection' | 'options' | 'pii'>,
    call?: PendingInteraction['call'],
  ): Promise<Outcome> {
    const { appId, runId, kind } = run;
    if (signal?.aborted || !this.#deps.live(appId, runId, kind)) {
      return Promise.resolve(endOf(display.kind, 'cancelled'));
    }
    const id = randomUUID();
    const createdAt = this.#now();
    const expiresAt = Math.min(run.deadlineAt, createdAt + (this.#deps.expiryMs ?? EXPIRY_MS));
    const view = { id, execution: { kind, runId }, appId, runId, ...display, createdAt, expiresAt };
    this.#store.insert(view, this.#digest(request));

    const { promise, resolve } = Promise.withResolvers<Outcome>();
    // Not by the sweep: a timer can fire a moment before the clock shows its time, and there is no second one.
    const timer = setTimeout(() => this.#end(view, 'expired'), Math.max(1, expiresAt - createdAt)).unref();
    const cancel = () => this.#end(view, 'cancelled');
    signal?.addEventListener('abort', cancel, { once: true });
    this.#waiters.set(id, {
      view,
      ...(call && { call }),
      settle(outcome) {
        clearTimeout(timer);
        signal?.removeEventListener('abort', cancel);
        resolve(outcome);
      },
    });
    this.#listeners.emit();
    return promise;
  }

  #shownCall({ name, args }: ApprovalRequest): PendingInteraction['call'] {
    const redact = (text: string) => this.redact(this.#deps.redact(text));
    return { name: this.#deps.phrase?.(name) ?? name, args: shownArgs(args, redact) };
  }

  #outcomeOf({ kind, pii }: InteractionView, { answer, decision }: InteractionReply): Outcome {
    if (kind === 'approval') {
      if (!decision || answer !== undefined) throw new EntryError('invalid_args');
      return decision;
    }
    if (answer === undefined || decision) throw new EntryError('invalid_args');
    if (!answer.trim() || Buffer.byteLength(answer) > MAX_ANSWER_BYTES) throw new EntryError('invalid_args');
    return { state: 'answered', answer: pii ? this.#privateAnswers.store(answer) : this.#deps.redact(answer), pii };
  }

  #waitingViews(appId?: string, runId?: string): InteractionView[] {
    return [...this.#waiters.values()]
      .map((it) => it.view)
      .filter((view) => (!appId || view.appId === appId) && (!runId || view.runId === runId));
  }

  /** Does nothing once the interaction has ended. */
  #end({ id, kind }: InteractionView, state: EndState): void {
    if (!this.#waiters.has(id)) return;
    try {
      this.#store.end(id, state);
    } catch (error) {
      // It has ended all the same: whoever waits is told, and the next start finds the row and cancels it.
      log.error(`the end of interaction ${id} was not stored:`, errorMessage(error));
    }
    this.#settle(id, endOf(kind, state));
    this.#listeners.emit();
  }

  #settle(id: string, outcome: Outcome): void {
    const waiter = this.#waiters.get(id);
    this.#waiters.delete(id);
    waiter?.settle(outcome);
  }

  #digest(value: unknown): string {
    return createHmac('sha256', this.#deps.key).update(JSON.stringify(value)).digest('hex');
  }
}

function endOf(kind: 'approval' | 'question', state: EndState): Outcome {
  return kind === 'approval' ? state : { state };
}

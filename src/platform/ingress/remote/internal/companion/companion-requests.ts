/*
 * Puts schema-checked questions to a phone through a message transport and pairs each result with
 * its question by request id. A question first passes a row of refusals, then gets an entry in a
 * shared map of waiting ones. That entry is the right to end it: whoever deletes it settles the
 * promise, and later answers, aborts and timers find nothing to do. Until then the session, the
 * holder's authority and the deadline are checked on abort events, on a short repeating timer and
 * around each answer.
 */
import { randomUUID } from 'node:crypto';
import type { TObject } from 'typebox';
import { holds } from '../../../../../shared/guarded.ts';
import { matchesSchema } from '../../../../../shared/sdk/index.ts';
import type { ClockPort } from '../connector/clock.ts';
import { EntryName } from '../protocol/fields.ts';
import type { CompanionOperation } from '../protocol/health-operations.ts';
import { type ApplicationMessage, COMPANION_LIMITS } from '../protocol/messages.ts';
import { parseStrictJson } from '../protocol/strict-json.ts';
import type { CompanionAnswer, CompanionAuthority } from './companion-lease.ts';

/** An authority can vanish without a word. */
const GUARD_MS = 25;
const { argsBytes, resultBytes, deadlineMs, pending: MAX_WAITING, since: FLOOR } = COMPANION_LIMITS;

export type CompanionResult = Extract<ApplicationMessage, { type: 'source.result' }>;

export interface CompanionTransport {
  clock: ClockPort;
  /** False when nobody took it. */
  send(message: ApplicationMessage): boolean;
}

interface RequestsOptions extends CompanionTransport {
  sessionId: string;
  minor: number;
  signal: AbortSignal;
  isLive(): boolean;
}

/** Asks one phone, during one session. Each request ends once, with an answer or with a code. */
export class CompanionRequests {
  readonly #options: RequestsOptions;
  readonly #waiting = new Map<string, (message: CompanionResult) => void>();

  constructor(options: RequestsOptions) {
    this.#options = options;
  }

  async request(operation: CompanionOperation, input: object, authority: CompanionAuthority): Promise<CompanionAnswer> {
    const { isLive, minor } = this.#options;
    if (!isLive()) return { ok: false, code: 'unavailable' };
    // FLOOR is the least version for every operation, so a lower `since` cannot go beneath it. An
    // operation with `since` 6 is refused at minor 5 whenever the floor is no higher.
    if (minor < Math.max(FLOOR, operation.since ?? FLOOR)) return { ok: false, code: 'upgrade_required' };
    if (!isAllowed(authority)) return { ok: false, code: 'denied' };
    const args = strictCopy(operation.args, input, argsBytes);
    // An open result schema is refused before anything is sent, because strictCopy would turn down
    // each answer to it anyway.
    const isSound =
      args &&
      isClosed(operation.result) &&
      matchesSchema(EntryName, operation.action) &&
      holds(() => operation.acceptsArgs?.(args) ?? true);
    if (!isSound) return { ok: false, code: 'invalid_args' };
    // Nothing is awaited between this check and the new entry in the map, so calls made together
    // cannot pass the limit.
    if (this.#waiting.size >= MAX_WAITING) return { ok: false, code: 'rate_limited' };
    return this.#ask(operation, args, authority);
  }

  receive(message: CompanionResult): void {
    if (message.sessionId === this.#options.sessionId) this.#waiting.get(message.requestId)?.(message);
  }

  #ask(
    operation: CompanionOperation,
    args: Record<string, unknown>,
    authority: CompanionAuthority,
  ): Promise<CompanionAnswer> {
    const { clock, send, sessionId, signal, isLive } = this.#options;
    const requestId = randomUUID();
    const startedAt = clock.steadyMs();
    const { promise, resolve } = Promise.withResolvers<CompanionAnswer>();
    let cancelGuard = () => {};
    const finish = (answer: CompanionAnswer, tellsPhone = false) => {
      // Only the first call finds the entry, which keeps the answer, the cancel message and the
      // clean-up to one time each.
      if (!this.#waiting.delete(requestId)) return;
      cancelGuard();
      signal.removeEventListener('abort', guard);
      authority.signal.removeEventListener('abort', guard);
      if (tellsPhone && isLive()) send({ v: 1, type: 'source.cancel', sessionId, requestId });
      resolve(answer);
    };
    // Ends the request itself when one of its conditions has failed, then tells whether it still
    // waits. The deadline is measured on the steady clock and counts as reached at exactly
    // deadlineMs.
    const mayWait = () => {
      if (!isLive()) finish({ ok: false, code: 'unavailable' });
      else if (!isAllowed(authority)) finish({ ok: false, code: 'denied' }, true);
      else if (clock.steadyMs() - startedAt >= deadlineMs) finish({ ok: false, code: 'deadline_expired' }, true);
      return this.#waiting.has(requestId);
    };
    const guard = () => {
      // An abort event can come while a timer is pending; cancelling first leaves at most one
      // timer per request.
      cancelGuard();
      if (mayWait()) cancelGuard = clock.setTimer(GUARD_MS, guard);
    };
    this.#waiting.set(requestId, (message) => {
      if (!mayWait()) return;
      if (message.outcome === 'error') {
        finish({ ok: false, code: message.code });
        return;
      }
      const data = strictCopy(operation.result, message.data, resultBytes);
      const isAccepted = data && holds(() => operation.acceptsResult?.(data, args) ?? true);
      // The schema check and acceptsResult take time and run code of the operation, so the
      // conditions are checked once more before the answer counts.
      if (mayWait()) finish(isAccepted ? { ok: true, data } : { ok: false, code: 'internal' });
    });
    signal.addEventListener('abort', guard);
    authority.signal.addEventListener('abort', guard);
    // Runs before sending: a signal that aborted earlier fires no event for the new listeners. It
    // also starts the timer.
    guard();
    const { action } = operation;
    const isSent =
      this.#waiting.has(requestId) &&
      send({ v: 1, type: 'source.request', sessionId, requestId, action, args, deadlineMs });
    if (!isSent) finish({ ok: false, code: 'unavailable' });
    return promise;
  }
}

function isAllowed({ signal, isLive }: CompanionAuthority): boolean {
  return holds(() => !signal.aborted && isLive());
}

function isClosed(schema: TObject & { additionalProperties?: unknown }): boolean {
  return schema.type === 'object' && schema.additionalProperties === false;
}

/** What both ends can hold, and nothing that the other side keeps a hand on. */
function strictCopy(schema: TObject, value: unknown, maxBytes: number): Record<string, unknown> | null {
  try {
    // A value that JSON cannot write, such as a cycle or a bigint, throws here and gives null like
    // a wrong one.
    const copy = parseStrictJson(Buffer.from(JSON.stringify(value)), maxBytes);
    return isClosed(schema) && matchesSchema(schema, copy) ? (copy as Record<string, unknown>) : null;
  } catch {
    return null;
  }
}

/*
 * Keeps one lease per phone and ties its life to a secure session. Opening a session ends the
 * phone's earlier lease, then joins a new abort signal, a liveness check and a set of requests in
 * one record. Results from the phone are passed to the requests of the live record with the same
 * route and session. However a lease ends, it goes through the record's `end`, whose signal also
 * ends the questions that still wait.
 */
import { holds } from '../../../../../shared/guarded.ts';
import type { SessionScope } from '../policy/handlers.ts';
import type { CompanionIdentity, CompanionLease, RemoteSessionRegistry } from './companion-lease.ts';
import { CompanionRequests, type CompanionResult, type CompanionTransport } from './companion-requests.ts';

interface SessionIdentity extends CompanionIdentity {
  routeId: string;
  sessionId: string;
  generation: number;
}

interface LeaseRecord {
  lease: CompanionLease;
  identity: SessionIdentity;
  requests: CompanionRequests;
  end(): void;
}

/** The phones that the desktop can ask now: each once, with its newest session. */
export class SessionLeases implements RemoteSessionRegistry {
  readonly #records = new Map<string, LeaseRecord>();
  #isClosed = false;

  list(): CompanionLease[] {
    return [...this.#records.values()].map(({ lease }) => lease).filter((lease) => lease.isLive());
  }

  open(identity: SessionIdentity, scope: SessionScope, isCurrent: () => boolean, transport: CompanionTransport): void {
    if (this.#isClosed) return;
    const { phoneInstallationId: phone, sessionId, minor } = identity;
    this.#records.get(phone)?.end();
    const ending = new AbortController();
    const isLive = () => {
      // Asking is also what notices a lost right: the first check that fails ends the lease, and
      // it stays ended even if the right comes back.
      if (!ending.signal.aborted && !holds(() => scope.live() && isCurrent())) record.end();
      return !ending.signal.aborted;
    };
    const requests = new CompanionRequests({ ...transport, sessionId, minor, signal: ending.signal, isLive });
    const lease: CompanionLease = Object.freeze({
      identity: Object.freeze({ ...identity }),
      signal: ending.signal,
      isLive,
      request: (...args: Parameters<CompanionLease['request']>) => requests.request(...args),
    });
    const record: LeaseRecord = {
      ...{ lease, identity, requests },
      end: () => {
        // Compares the record, not just the phone, so that a late end of an old lease leaves its
        // successor in the map.
        if (this.#records.get(phone) === record) this.#records.delete(phone);
        stopListening();
        // Last, because abort listeners run at once and should find the lease already gone from
        // the list.
        ending.abort();
      },
    };
    this.#records.set(phone, record);
    const stopListening = scope.onClose(record.end);
    // A session may be over before it is opened here. This must follow the line above, since `end`
    // uses stopListening.
    isLive();
  }

  receive(routeId: string, sessionId: string, message: CompanionResult): void {
    for (const { lease, identity, requests } of this.#records.values()) {
      if (identity.routeId === routeId && identity.sessionId === sessionId && lease.isLive()) requests.receive(message);
    }
  }

  /** For good: nothing may ask a phone while the program quits. */
  close(): void {
    this.#isClosed = true;
    // Goes through a copy, because each end deletes from the map.
    for (const record of [...this.#records.values()]) record.end();
  }
}

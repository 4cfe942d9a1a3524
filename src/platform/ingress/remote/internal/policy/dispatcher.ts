/*
 * Decides whether a phone gets a session and keeps the set of those that are open. `openSession`
 * checks the connector's generation and the policy once, then hands the session the same checks as
 * `isAllowed`, so that a later change also counts. A session leaves the set through its `ended`
 * callback.
 */
import type { ClockPort } from '../connector/clock.ts';
import { PROTOCOL_VERSION } from '../protocol/messages.ts';
import type { PhoneRegistry } from './phone-registry.ts';
import { PhoneSession, type VerifiedPeer } from './phone-session.ts';
import type { SessionOutbox } from './subscription.ts';

/** Whom main serves now. A failure to find out counts as no. */
export interface PolicyPort {
  ready(): boolean;
  peerActive(fingerprint: string): boolean;
}

interface DispatcherDeps {
  registry: PhoneRegistry;
  policy: PolicyPort;
  clock: ClockPort;
  connectorGeneration(): number;
  warn(text: string): void;
}

export type SessionOpening =
  { ok: true; session: PhoneSession } | { ok: false; reason: 'unauthorized' | 'unavailable' };

/** The one gate through which phones reach the program. */
export class Dispatcher {
  readonly #deps: DispatcherDeps;
  readonly #sessions = new Set<PhoneSession>();

  constructor(deps: DispatcherDeps) {
    this.#deps = deps;
  }

  openSession(peer: VerifiedPeer, requestedMinor: number, outbox: SessionOutbox): SessionOpening {
    const { registry, clock, policy, connectorGeneration, warn } = this.#deps;
    // A function, not a value, since the generation can change while the session lives.
    const isCurrent = () => peer.generation === connectorGeneration();
    if (!isCurrent()) return { ok: false, reason: 'unauthorized' };
    if (!policy.ready()) return { ok: false, reason: 'unavailable' };
    if (!policy.peerActive(peer.fingerprint)) return { ok: false, reason: 'unauthorized' };
    // The lower of the two versions counts: a phone that asks for 99 gets
    // `PROTOCOL_VERSION.minor`.
    const session: PhoneSession = new PhoneSession({
      ...{ peer, registry, clock, outbox, warn, minor: Math.min(requestedMinor, PROTOCOL_VERSION.minor) },
      isAllowed: () => isCurrent() && policy.ready() && policy.peerActive(peer.fingerprint),
      ended: () => void this.#sessions.delete(session),
    });
    this.#sessions.add(session);
    return { ok: true, session };
  }

  /** A phone was removed: it is served no longer. */
  policyChanged(fingerprint: string): void {
    // Goes through a copy, because a session that ends here is deleted from the set. `live` has
    // the session ask again whether it is allowed, so one that still is stays open.
    for (const session of [...this.#sessions]) if (session.fingerprint === fingerprint) session.live();
  }

  endAll(): void {
    // Ends them whatever the policy says.
    for (const session of [...this.#sessions]) session.end();
  }
}

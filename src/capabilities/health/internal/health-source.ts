import { createHash } from 'node:crypto';
import type { AccessService, UserConnectionHandle } from '../../../platform/access/index.ts';
import type { CompanionLease, HealthSharingStatus } from '../../../platform/ingress/remote/index.ts';

const CONNECTOR = 'apple-health';

/** One phone, with the last that it said of its sharing. It is a resource while it shares. */
export class HealthSource {
  readonly lease: CompanionLease;
  readonly id: string;
  readonly #ref: string;
  readonly #access: AccessService;
  readonly #lifetime = new AbortController();
  #epoch = new AbortController();
  #handle: UserConnectionHandle | null = null;
  status: HealthSharingStatus | null = null;
  /** When the phone last confirmed its status. */
  checkedAt = Number.NEGATIVE_INFINITY;
  probedAt = Number.NEGATIVE_INFINITY;
  work: 'status' | 'read' | null = null;

  constructor(lease: CompanionLease, access: AccessService) {
    const key = resourceIdentity(lease);
    this.lease = lease;
    this.id = `${CONNECTOR}:${key}`;
    this.#ref = `companion-health:${key}`;
    this.#access = access;
  }

  /** Aborts once the phone is gone. */
  get lifetime(): AbortSignal {
    return this.#lifetime.signal;
  }

  /** Aborts with every change of what the phone shares. */
  get epoch(): AbortSignal {
    return this.#epoch.signal;
  }

  get isOffered(): boolean {
    return this.#handle !== null;
  }

  /** Whether access control knows this very resource. */
  isOwned(): boolean {
    const connection = this.#access.connections(CONNECTOR).find(({ id }) => id === this.id);
    return connection?.owner === 'user' && connection.ref === this.#ref;
  }

  offer(): void {
    if (this.#handle) return;
    this.#handle = this.#access.registerUserConnection({
      id: this.id,
      connectorId: CONNECTOR,
      name: `Health · Phone ${this.lease.identity.phoneInstallationId.slice(0, 8)}`,
      owner: 'user',
      ref: this.#ref,
      isDefault: this.#access.connections(CONNECTOR).length === 0,
    });
  }

  /** Ends what reads from the phone. The levels that apps have stay for when it shares again. */
  invalidate(): void {
    this.#epoch.abort();
    this.#epoch = new AbortController();
    this.#handle?.unregister({ retain: true });
    this.#handle = null;
  }

  end(): void {
    this.#lifetime.abort();
    this.invalidate();
  }
}

/** Another account, desktop, phone or key is another resource, which inherits no levels. */
function resourceIdentity({ identity }: CompanionLease): string {
  const { environment, accountId, desktopId, phoneInstallationId, fingerprint } = identity;
  const parts = JSON.stringify([environment, accountId, desktopId, phoneInstallationId, fingerprint]);
  return createHash('sha256').update(parts).digest('hex');
}

/*
 * Answers the calls of a desktop as a web service would, but as plain method calls with a status
 * and a body. Registration gives a credential, which every other call has to carry. From there an
 * invitation leads to a grant for a phone, and a ticket leads to one connection, for which
 * `takeTicket` uses it up. Invitations, tickets and grants live in maps, while registered desktops
 * are stored nowhere: their credentials are computed again from the key.
 */
import { createHmac, randomBytes, randomUUID } from 'node:crypto';
import type { IceServer } from '../../src/shared/live-view-host.ts';

const INVITATION_MS = 300_000;
const TICKET_MS = 60_000;
const ICE_MS = 3_600_000;

interface Grant {
  grantId: string;
  desktopId: string;
  phoneInstallationId: string;
  phoneKeyFingerprint: string;
}

export interface ServiceRequest {
  method: string;
  path: string;
  authorization: string;
  body: Record<string, string>;
}

export interface ServiceAnswer {
  status: number;
  body?: unknown;
}

/** The service with which a desktop registers, invites phones and gets its tickets for the relay. All in memory. */
export class AccessService {
  /**
   * Read whenever a ticket is issued, so a change counts from the next one on.
   */
  leaseMs = 900_000;
  /** Gives the status with which a call fails, whatever it asks for. */
  failing: (request: ServiceRequest) => number | undefined = () => undefined;
  /** Gives the servers that help a video on its way. Without it there are none. */
  issueIce: (() => IceServer[]) | null = null;
  readonly grants = new Map<string, Grant>();
  readonly requests: ServiceRequest[] = [];
  readonly #invitations = new Map<string, { desktopId: string; expiresAt: number }>();
  readonly #tickets = new Map<string, string>();
  readonly #key: string | Buffer;

  /** A service with the key of an earlier one knows the desktops that registered there. */
  constructor(key: string | Buffer = randomBytes(32)) {
    this.#key = key;
  }

  answer(request: ServiceRequest): ServiceAnswer {
    // Noted before anything is decided, so calls that fail are in the list too.
    this.requests.push(request);
    const failure = this.failing(request);
    if (failure) return { status: failure };
    const { method, path, authorization, body } = request;
    const call = `${method} ${path}`;
    // Stands before the credential check, since a desktop that registers has no credential yet.
    if (call === 'POST /v1/installations') return this.#register(authorization);
    const desktopId = this.#desktopOf(authorization);
    // Comes before the path is looked at, so an unknown path without a valid credential gives 401
    // and not 503.
    if (!desktopId) return { status: 401 };
    if (call === 'POST /v1/pairing-invitations') return this.#invite(desktopId);
    if (call === 'POST /v1/relay-tickets') return this.#issueTicket(desktopId);
    // Without a match the id is empty and the next step is tried. "POST
    // /v1/pairing-invitations/abc/activate" gives "abc".
    const [, invitationId = ''] = call.match(/^POST \/v1\/pairing-invitations\/([^/]+)\/activate$/) ?? [];
    if (invitationId) return this.#activate(invitationId, desktopId, body);
    const [, grantId = ''] = call.match(/^DELETE \/v1\/grants\/([^/]+)$/) ?? [];
    // `delete` tells whether the grant was there, so ending it a second time gives 404.
    if (grantId) return this.grants.delete(grantId) ? { status: 200, body: { grantVersion: 2 } } : { status: 404 };
    // The last known call, and also the end for every unknown one. Without `issueIce` it fails in
    // the same way.
    if (call !== 'POST /v1/desktop/turn-credentials' || !this.issueIce) return { status: 503 };
    const expiresAt = new Date(Date.now() + ICE_MS).toISOString();
    return { status: 200, body: { iceServers: this.issueIce(), expiresAt } };
  }

  /** A ticket opens one connection. */
  ticketFor(desktopId: string): string {
    const ticket = randomBytes(24).toString('base64url');
    this.#tickets.set(ticket, desktopId);
    return ticket;
  }

  takeTicket(ticket: string, desktopId: string): boolean {
    const isValid = this.#tickets.get(ticket) === desktopId;
    // Removed whether or not it fitted, so a ticket shown for the wrong desktop is spent as well.
    this.#tickets.delete(ticket);
    return isValid;
  }

  #register(authorization: string): ServiceAnswer {
    // Any bearer token without spaces will do; what it says isn't looked at.
    if (!/^Bearer \S+$/.test(authorization)) return { status: 401 };
    const installationId = randomUUID();
    return { status: 200, body: { installationId, credential: this.#credentialOf(installationId) } };
  }

  #desktopOf(authorization: string): string | undefined {
    // The id ends at the first dot and the rest is the credential. If the header has another form,
    // the credential is undefined, which equals no computed one.
    const [, id = '', credential] = authorization.match(/^Installation ([^.]+)\.(.+)$/) ?? [];
    return credential === this.#credentialOf(id) ? id : undefined;
  }

  #credentialOf(installationId: string): string {
    // The same key and id always give the same text. That is why a service started with an earlier
    // key knows its desktops without a list.
    return createHmac('sha256', this.#key).update(installationId).digest('base64url');
  }

  #invite(desktopId: string): ServiceAnswer {
    const invitationId = randomUUID();
    const expiresAt = Date.now() + INVITATION_MS;
    this.#invitations.set(invitationId, { desktopId, expiresAt });
    return { status: 200, body: { invitationId, expiresAt: new Date(expiresAt).toISOString() } };
  }

  #issueTicket(desktopId: string): ServiceAnswer {
    const after = (ms: number) => new Date(Date.now() + ms).toISOString();
    // With the defaults the ticket is stated to last one minute, and the lease 15 minutes, both
    // from now.
    const body = { ticket: this.ticketFor(desktopId), expiresAt: after(TICKET_MS), leaseDeadline: after(this.leaseMs) };
    return { status: 200, body };
  }

  /** A phone has one grant, so an older one ends. */
  #activate(invitationId: string, desktopId: string, body: Record<string, string>): ServiceAnswer {
    const invitation = this.#invitations.get(invitationId);
    // An unknown invitation and one of another desktop get the same answer, since a missing one
    // has no `desktopId` to compare.
    if (invitation?.desktopId !== desktopId) return { status: 404 };
    const { phoneInstallationId = '', phoneKeyFingerprint = '' } = body;
    // Runs before the new grant is stored, which would otherwise be deleted with the old. A Map
    // allows deleting while it is walked through.
    for (const [id, grant] of this.grants)
      if (grant.phoneInstallationId === phoneInstallationId) this.grants.delete(id);
    const grantId = randomUUID();
    this.grants.set(grantId, { grantId, desktopId, phoneInstallationId, phoneKeyFingerprint });
    return { status: 200, body: { grantId, grantVersion: 1 } };
  }
}

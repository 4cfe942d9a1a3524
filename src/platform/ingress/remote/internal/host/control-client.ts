/*
 * Talks over HTTP to the service that registers desktops, keeps pairing invitations and grants,
 * and issues relay tickets and TURN credentials. Each public method builds a request and passes it
 * to #call with the schema that the answer must match. #call does the network work and turns a
 * failure there into a ControlError with a short code. Expiry times arrive as text and are
 * returned as milliseconds. registerDesktop has to come first, since the credential it returns
 * authorizes the other calls.
 */
import Type, { type Static, type TObject, type TSchema } from 'typebox';
import { matchesSchema } from '../../../../../shared/sdk/index.ts';
import { closed, integer, shortText } from '../../../../../shared/sdk/schemas.ts';
import { Timestamp, Uuid } from '../protocol/fields.ts';
import type { InstallationCredential } from './vault.ts';

const REQUEST_TIMEOUT_MS = 15_000;
const MAX_RESPONSE_BYTES = 16_384;

/**
 * Statuses that tell the caller something. A status missing here, such as 403 or 500, comes out of
 * #call as 'unavailable'.
 */
const CODES = new Map([
  [400, 'invalid_request'],
  [401, 'unauthorized'],
  [404, 'not_found'],
  [409, 'conflict'],
  [429, 'rate_limited'],
] as const);
export type ControlCode =
  typeof CODES extends Map<number, infer Code> ? Code | 'unavailable' | 'invalid_response' : never;

/** Carries no cause: what was sent holds secrets. */
export class ControlError extends Error {
  override readonly name = 'ControlError';
  readonly code: ControlCode;

  constructor(code: ControlCode) {
    super(code);
    this.code = code;
  }
}

const Registered = closed({ installationId: Uuid, credential: Type.String({ pattern: '^[A-Za-z0-9_-]{43}$' }) });
const Invitation = closed({ invitationId: Uuid, expiresAt: Timestamp });
const Grant = closed({ grantId: Uuid, grantVersion: integer(0) });
const Ticket = closed({ ticket: shortText(1, 2_048), expiresAt: Timestamp, leaseDeadline: Timestamp });
const Revoked = closed({ grantVersion: integer(0) });
const IceServer = closed({
  urls: Type.Array(Type.String(), { minItems: 1, maxItems: 16 }),
  username: Type.Optional(shortText(1, 512)),
  credential: Type.Optional(shortText(1, 512)),
});
export type IceServer = Static<typeof IceServer>;
const Turn = closed({ iceServers: Type.Array(IceServer, { minItems: 1, maxItems: 8 }), expiresAt: Timestamp });

export interface TurnCredentials {
  iceServers: IceServer[];
  expiresAt: number;
}

/** Where videos may be relayed. Null where the makers have no such service. */
export type IceHosts = { stun: string; turn: string } | null;

interface Call<Answer extends TSchema> {
  method?: 'POST' | 'DELETE';
  path: string;
  authorization: string;
  body?: object;
  answer: Answer;
}

/** The service that knows which phones may reach which desktop. */
export class ControlClient {
  readonly #baseUrl: string;
  readonly #iceHosts: IceHosts;
  readonly #timeoutMs: number;

  constructor(baseUrl: string, iceHosts: IceHosts = null, timeoutMs = REQUEST_TIMEOUT_MS) {
    this.#baseUrl = baseUrl;
    this.#iceHosts = iceHosts;
    this.#timeoutMs = timeoutMs;
  }

  async registerDesktop(
    accessToken: string,
    clientRequestId: string,
    displayName: string,
  ): Promise<InstallationCredential> {
    return this.#call({
      path: 'installations',
      authorization: `Bearer ${accessToken}`,
      body: { role: 'desktop', clientRequestId: checkedId(clientRequestId), displayName },
      answer: Registered,
    });
  }

  async createInvitation(credential: InstallationCredential): Promise<{ invitationId: string; expiresAt: number }> {
    const path = 'pairing-invitations';
    const { invitationId, expiresAt } = await this.#call({ ...as(credential), path, body: {}, answer: Invitation });
    return { invitationId, expiresAt: timeOf(expiresAt) };
  }

  async activateInvitation(
    credential: InstallationCredential,
    invitationId: string,
    phoneInstallationId: string,
    phoneKeyFingerprint: string,
  ): Promise<Static<typeof Grant>> {
    const path = `pairing-invitations/${checkedId(invitationId)}/activate`;
    return this.#call({ ...as(credential), path, body: { phoneInstallationId, phoneKeyFingerprint }, answer: Grant });
  }

  /** `socketId`: of the connection whose time is to be extended. */
  async relayTicket(
    credential: InstallationCredential,
    socketId: string | null,
  ): Promise<{ ticket: string; leaseDeadline: number }> {
    // Without a socketId the spread of false adds nothing, so the field is absent and not null.
    const body = {
      ...{ desktopId: credential.installationId, mode: 'paired' },
      ...(socketId !== null && { socketId: checkedId(socketId) }),
    };
    const answer = await this.#call({ ...as(credential), path: 'relay-tickets', body, answer: Ticket });
    return { ticket: answer.ticket, leaseDeadline: timeOf(answer.leaseDeadline) };
  }

  async revokeGrant(credential: InstallationCredential, grantId: string): Promise<void> {
    const path = `grants/${checkedId(grantId)}`;
    // The version in the answer is checked and then dropped. A success with an empty body would
    // still fail as 'invalid_response', since there is no JSON to match.
    await this.#call({ ...as(credential), method: 'DELETE', path, answer: Revoked });
  }

  async turnCredentials(credential: InstallationCredential): Promise<TurnCredentials> {
    const path = 'desktop/turn-credentials';
    const { iceServers, expiresAt } = await this.#call({ ...as(credential), path, body: {}, answer: Turn });
    const time = timeOf(expiresAt);
    // timeOf has refused an unreadable date by now, so toISOString cannot throw. The text must
    // come back unchanged: '2030-01-01T00:00:00Z' would return ending in '.000Z' and be refused.
    // STUN servers alone are not enough, one server at least must be a relay.
    const isSound =
      new Date(time).toISOString() === expiresAt &&
      iceServers.some(isTurn) &&
      iceServers.every((server) => this.#isAllowed(server));
    if (!isSound) throw new ControlError('invalid_response');
    return { iceServers, expiresAt: time };
  }

  /**
   * Without hosts no server is allowed, so turnCredentials cannot succeed then.
   */
  #isAllowed(server: IceServer): boolean {
    const hosts = this.#iceHosts;
    if (!hosts) return false;
    const [stun, turn] = [hosts.stun, hosts.turn].map((host) => RegExp.escape(host));
    const allowed = new RegExp(
      `^(?:stun:${stun}:3478|turn:${turn}:(?:3478|443|80)\\?transport=(?:udp|tcp)|turns:${turn}:(?:5349|443)\\?transport=tcp)$`,
    );
    // A relay needs both a user name and a credential, a plain STUN server must come with neither,
    // and one without the other is refused for both.
    const hasBoth = server.username !== undefined && server.credential !== undefined;
    const hasNone = server.username === undefined && server.credential === undefined;
    return server.urls.every((url) => allowed.test(url)) && (isTurn(server) ? hasBoth : hasNone);
  }

  /** Gives up after a while, the reading of the answer included. */
  async #call<Answer extends TObject>({
    method = 'POST',
    path,
    authorization,
    body,
    answer,
  }: Call<Answer>): Promise<Static<Answer>> {
    // The timeout keeps running while the body is read. If it strikes before the headers arrive
    // the result is 'unavailable', afterwards readJson fails and the result is 'invalid_response'.
    // A redirect counts as a failure, so the authorization does not follow it elsewhere.
    const response = await fetch(`${this.#baseUrl}/v1/${path}`, {
      method,
      headers: { authorization, ...(body && { 'content-type': 'application/json' }) },
      ...(body && { body: JSON.stringify(body) }),
      redirect: 'error',
      signal: AbortSignal.timeout(this.#timeoutMs),
    }).catch(() => {
      throw new ControlError('unavailable');
    });
    if (!response.ok) {
      void response.body?.cancel().catch(() => {});
      // The cast only satisfies the key type of the map; other numbers simply find nothing.
      throw new ControlError(CODES.get(response.status as 400) ?? 'unavailable');
    }
    // Null stands for every way of failing to read, and matches no answer schema, since those
    // describe objects.
    const value = await readJson(response).catch(() => null);
    if (!matchesSchema(answer, value)) throw new ControlError('invalid_response');
    return value;
  }
}

function as({ installationId, credential }: InstallationCredential): { authorization: string } {
  return { authorization: `Installation ${installationId}.${credential}` };
}

/**
 * Refuses an id that is no Uuid before a request is made, so that one put into a path cannot
 * change which path is called.
 */
function checkedId(id: string): string {
  if (!matchesSchema(Uuid, id)) throw new ControlError('invalid_request');
  return id;
}

function timeOf(text: string): number {
  const time = Date.parse(text);
  if (Number.isNaN(time)) throw new ControlError('invalid_response');
  return time;
}

/**
 * The prefix covers 'turn:' and 'turns:', but not 'stun:'.
 */
function isTurn({ urls }: IceServer): boolean {
  return urls.some((url) => url.startsWith('turn'));
}

async function readJson(response: Response): Promise<unknown> {
  const chunks: Uint8Array[] = [];
  let size = 0;
  for await (const chunk of response.body ?? []) {
    // Counts what was really read, whatever length the headers declare: 16,384 bytes pass, one
    // more gives null.
    size += chunk.length;
    if (size > MAX_RESPONSE_BYTES) return null; // leaving the loop ends the answer
    chunks.push(chunk);
  }
  // Decoded in one go, since a character may be split between two chunks. Broken UTF-8 throws, and
  // a leading byte order mark is kept, which JSON.parse then refuses. An empty body throws as
  // well.
  return JSON.parse(new TextDecoder('utf-8', { fatal: true, ignoreBOM: true }).decode(Buffer.concat(chunks)));
}

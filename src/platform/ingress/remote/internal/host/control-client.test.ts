/*
 * Runs `ControlClient` against a real HTTP server on this machine, to fix what it sends and which
 * answers it takes. The server notes each request in `requests` and leaves the reply to `answer`,
 * which a test sets before it calls. `requests` is emptied before each test, but `answer` keeps
 * its last value. Tables hold the cases: the agreed exchanges, odd answers, and relay servers that
 * must be refused.
 */
import assert from 'node:assert/strict';
import { randomUUID } from 'node:crypto';
import { once } from 'node:events';
import { createServer, type ServerResponse } from 'node:http';
import type { AddressInfo } from 'node:net';
import { text } from 'node:stream/consumers';
import { after, before, beforeEach, test } from 'node:test';
import { ControlClient, type ControlCode } from './control-client.ts';

/**
 * Fixed and with letters in it, so that its form in capitals is a different text.
 */
const ID = '3f2b8a54-9c1d-4e7f-8a6b-1c2d3e4f5a6b';
const OTHER_ID = randomUUID();
const CREDENTIAL = { installationId: ID, credential: 'c'.repeat(43) };
const TIME = '2030-01-01T10:00:00.000Z';
const FINGERPRINT = 'f'.repeat(64);

let client: ControlClient;
/** Soon gives up. */
let hasty: ControlClient;
let requests: unknown[];
let answer: (response: ServerResponse) => unknown;

/**
 * Makes an answer that can be given again and again, as it writes to whichever response it is
 * handed.
 */
const json =
  (value: unknown, status = 200) =>
  (response: ServerResponse) =>
    response.writeHead(status).end(JSON.stringify(value));

const server = createServer(async (request, response) => {
  const { method, url, headers } = request;
  const type = headers['content-type'];
  // The body is read to its end before the request is noted. The content type is listed only when
  // there is one, so a request without a body has four entries and not five.
  requests.push([method, url, headers.authorization, ...(type ? [type] : []), await text(request)]);
  // Comes after the noting, so a client that has its answer can count on its request being in the
  // list.
  answer(response);
});
before(async () => {
  // Port 0 lets the system choose a free port. It is known only once the server listens, which is
  // why the clients are made afterwards.
  await once(server.listen(0, '127.0.0.1'), 'listening');
  const { port } = server.address() as AddressInfo;
  // Relay servers are taken only from these hosts, and the answers below are measured against
  // them.
  const iceHosts = { stun: 'stun.example', turn: 'turn.example' };
  client = new ControlClient(`http://127.0.0.1:${port}`, iceHosts);
  // Gives up after 500 ms, for the answers that never end. The other tests keep the default limit,
  // so a slow machine does not fail them.
  hasty = new ControlClient(`http://127.0.0.1:${port}`, iceHosts, 500);
});
after(() => {
  server.close();
  // Some answers are never finished, and their open connections would keep the server from
  // closing.
  server.closeAllConnections();
});
beforeEach(() => {
  requests = [];
});

const OWN = `Installation ${ID}.${CREDENTIAL.credential}`;
const JSON_TYPE = 'application/json';
/**
 * `expiresAt` has to be in the answer, yet callers do not get it: the results below hold only the
 * ticket and the lease's deadline.
 */
const ticket = { ticket: 't', expiresAt: TIME, leaseDeadline: TIME };
const turn = { urls: ['turn:turn.example:443?transport=udp'], username: 'u', credential: 'c' };
const stun = { urls: ['stun:stun.example:3478'] };

interface Call {
  name: string;
  /**
   * A function, because the table is built before `client` exists.
   */
  call(): Promise<unknown>;
  /** Method, path, authorization, the type of the body and the body. */
  sends: string[];
  answer: object;
  /**
   * What the caller gets. Times come as text and are handed on in milliseconds, and fields the
   * caller has no use for are left out.
   */
  result: unknown;
}

const calls: Call[] = [
  {
    name: 'registering',
    call: () => client.registerDesktop('token', OTHER_ID, 'Desk'),
    sends: [
      ...['POST', '/v1/installations', 'Bearer token', JSON_TYPE],
      `{"role":"desktop","clientRequestId":"${OTHER_ID}","displayName":"Desk"}`,
    ],
    answer: CREDENTIAL,
    result: CREDENTIAL,
  },
  {
    name: 'inviting',
    call: () => client.createInvitation(CREDENTIAL),
    sends: ['POST', '/v1/pairing-invitations', OWN, JSON_TYPE, '{}'],
    answer: { invitationId: OTHER_ID, expiresAt: TIME },
    result: { invitationId: OTHER_ID, expiresAt: Date.parse(TIME) },
  },
  {
    name: 'activating',
    call: () => client.activateInvitation(CREDENTIAL, OTHER_ID, ID, FINGERPRINT),
    sends: [
      ...['POST', `/v1/pairing-invitations/${OTHER_ID}/activate`, OWN, JSON_TYPE],
      `{"phoneInstallationId":"${ID}","phoneKeyFingerprint":"${FINGERPRINT}"}`,
    ],
    answer: { grantId: ID, grantVersion: 0 },
    result: { grantId: ID, grantVersion: 0 },
  },
  {
    name: 'asking for an opening ticket',
    // With null, `socketId` is missing from the body and not sent as null. The renewal below
    // differs in just that field.
    call: () => client.relayTicket(CREDENTIAL, null),
    sends: ['POST', '/v1/relay-tickets', OWN, JSON_TYPE, `{"desktopId":"${ID}","mode":"paired"}`],
    answer: ticket,
    result: { ticket: 't', leaseDeadline: Date.parse(TIME) },
  },
  {
    name: 'asking for a renewal ticket',
    call: () => client.relayTicket(CREDENTIAL, OTHER_ID),
    sends: [
      ...['POST', '/v1/relay-tickets', OWN, JSON_TYPE],
      `{"desktopId":"${ID}","mode":"paired","socketId":"${OTHER_ID}"}`,
    ],
    answer: ticket,
    result: { ticket: 't', leaseDeadline: Date.parse(TIME) },
  },
  {
    name: 'withdrawing a grant',
    // Without a body there is no content type, so the list is one entry shorter. The version in
    // the answer is checked but not handed on.
    call: () => client.revokeGrant(CREDENTIAL, OTHER_ID),
    sends: ['DELETE', `/v1/grants/${OTHER_ID}`, OWN, ''],
    answer: { grantVersion: 2 },
    result: undefined,
  },
  {
    name: 'asking for relays of videos',
    call: () => client.turnCredentials(CREDENTIAL),
    sends: ['POST', '/v1/desktop/turn-credentials', OWN, JSON_TYPE, '{}'],
    answer: { iceServers: [stun, turn], expiresAt: TIME },
    result: { iceServers: [stun, turn], expiresAt: Date.parse(TIME) },
  },
];

for (const { name, call, sends, answer: given, result } of calls) {
  test(`${name} sends what the service expects, and takes only what was agreed`, async () => {
    answer = json(given);
    assert.deepEqual(await call(), result);
    assert.deepEqual(requests, [sends]);
    // One unknown field is enough for a refusal, in the answer to each of these calls. The
    // requests were compared before this, as the second call adds another.
    answer = json({ ...given, more: 1 });
    await assert.rejects(call(), { name: 'ControlError', code: 'invalid_response' });
  });
}

const invitation = (size: number) => {
  const body = JSON.stringify({ invitationId: ID, expiresAt: TIME });
  // Spaces after the JSON leave its meaning alone and bring the body to an exact size. So 16,384
  // bytes are taken and 16,385 are refused for their size and nothing else.
  return body + ' '.repeat(size - body.length);
};
/**
 * A `code` of null means that the answer is taken. `neverEnds` picks the client that soon gives
 * up.
 */
const odd: { name: string; code: ControlCode | null; answer: typeof answer; neverEnds?: true }[] = [
  { name: 'status 400', code: 'invalid_request', answer: json({}, 400) },
  { name: 'status 401', code: 'unauthorized', answer: json({}, 401) },
  { name: 'status 403', code: 'unavailable', answer: json({}, 403) },
  { name: 'status 404', code: 'not_found', answer: json({}, 404) },
  { name: 'status 409', code: 'conflict', answer: json({}, 409) },
  { name: 'status 429', code: 'rate_limited', answer: json({}, 429) },
  { name: 'status 503', code: 'unavailable', answer: json({}, 503) },
  { name: 'a redirect', code: 'unavailable', answer: (it) => it.writeHead(302, { location: '/elsewhere' }).end() },
  { name: 'a broken connection', code: 'unavailable', answer: (it) => it.destroy() },
  { name: 'silence', code: 'unavailable', answer: () => {}, neverEnds: true },
  {
    name: 'a body that never ends',
    code: 'invalid_response',
    // The status arrives but the body stays open. That counts as a bad answer, whereas silence,
    // with no status at all, counts as a service that is away.
    answer: (it) => it.writeHead(200).write('{'),
    neverEnds: true,
  },
  { name: 'no body', code: 'invalid_response', answer: (it) => it.writeHead(204).end() },
  { name: 'the largest body', code: null, answer: (it) => it.end(invitation(16_384)) },
  { name: 'a body too large', code: 'invalid_response', answer: (it) => it.end(invitation(16_385)) },
  { name: 'broken text', code: 'invalid_response', answer: (it) => it.end(Buffer.from([0x22, 0xff, 0x22])) },
  {
    name: 'an id in capitals',
    code: 'invalid_response',
    answer: json({ invitationId: ID.toUpperCase(), expiresAt: TIME }),
  },
  {
    name: 'a time without milliseconds',
    code: 'invalid_response',
    answer: json({ invitationId: ID, expiresAt: '2030-01-01T10:00:00Z' }),
  },
  {
    name: 'a time that is none',
    code: 'invalid_response',
    answer: json({ invitationId: ID, expiresAt: '2030-13-01T10:00:00.000Z' }),
  },
];

for (const { name, code, answer: given, neverEnds } of odd) {
  test(`the service answers with ${name}: ${code ?? 'taken'}`, async () => {
    answer = given;
    const invited = (neverEnds ? hasty : client).createInvitation(CREDENTIAL);
    if (code) await assert.rejects(invited, { name: 'ControlError', code });
    else assert.equal((await invited).invitationId, ID);
    // The client does not try again by itself. It does not follow the redirect either, as
    // `/elsewhere` would be a second request here.
    assert.equal(requests.length, 1);
  });
}

test('an id that is none goes nowhere', async () => {
  const bad = OTHER_ID.toUpperCase();
  // Each call has one bad id, in capitals or, for the grant, with a path in it. Put into the
  // address, `../installations` would lead out of `/v1/grants/`.
  for (const call of [
    client.registerDesktop('token', bad, 'Desk'),
    client.activateInvitation(CREDENTIAL, bad, ID, FINGERPRINT),
    client.relayTicket(CREDENTIAL, bad),
    client.revokeGrant(CREDENTIAL, '../installations'),
  ]) {
    await assert.rejects(call, { name: 'ControlError', code: 'invalid_request' });
  }
  // The refusal comes before anything is sent, so the server has seen nothing.
  assert.deepEqual(requests, []);
});

/**
 * Each entry spoils one thing in an answer that would otherwise do. `turnxexample` has an x in
 * place of the dot, so it passes only where the dot is read as a pattern for any character. The
 * last has good servers and a date in the right form, but February has no 30th day.
 */
const turnAnswers: { name: string; iceServers: object[]; expiresAt?: string }[] = [
  { name: 'no relay', iceServers: [stun] },
  { name: 'a relay without a password', iceServers: [{ urls: turn.urls, username: 'u' }] },
  { name: 'a name where none is asked', iceServers: [turn, { ...stun, username: 'u' }] },
  { name: 'another host', iceServers: [{ ...turn, urls: ['turn:turnxexample:443?transport=udp'] }] },
  { name: 'another port', iceServers: [{ ...turn, urls: ['turns:turn.example:80?transport=tcp'] }] },
  { name: 'more behind an address', iceServers: [{ ...turn, urls: [`${turn.urls[0]}&x=1`] }] },
  { name: 'too many servers', iceServers: Array(9).fill(turn) },
  { name: 'a day that is none', iceServers: [turn], expiresAt: '2030-02-30T10:00:00.000Z' },
];

for (const { name, iceServers, expiresAt = TIME } of turnAnswers) {
  test(`no video goes by ${name}`, async () => {
    // The time is a good one unless the entry brings its own, so the servers alone decide the
    // other cases.
    answer = json({ iceServers, expiresAt });
    await assert.rejects(client.turnCredentials(CREDENTIAL), { code: 'invalid_response' });
  });
}

/*
 * Measures a request from a phone that the desktop answers, beside a bare frame echoed through the
 * same relay. The benchmark forks this same module, and the child owns the relay and the phone and
 * does the timing. They talk in a fixed order: the child sends the relay's address, tickets and
 * pin, the parent returns the desktop's address, and the child sends the finished result.
 */
import { type ChildProcess, fork } from 'node:child_process';
import { randomUUID } from 'node:crypto';
import { once } from 'node:events';
import { WebSocket } from 'ws';
import { decodeMessage } from '../../src/platform/ingress/remote/internal/protocol/messages.ts';
import { measure, type Wait } from '../measure.ts';
import { Desktop, randomDesktop } from '../phone-link/desktop.ts';
import { Phone } from '../phone-link/phone.ts';
import { Relay } from '../phone-link/relay.ts';

const ROUNDS = 1_000;

// True only in a process started with this module, so importing the benchmark does not start a
// phone.
if (import.meta.main) await runPhone();

/** In the place of main. The relay and the phone have a process of their own, so that only main's work counts here. */
export default async function* (): AsyncGenerator<Wait> {
  const identity = randomDesktop();
  const bareId = randomUUID();
  const far = fork(import.meta.filename, [identity.desktopId, bareId]);
  const { url, tickets, pin } = await next(far);
  identity.pins.push(pin);
  const desktop = await Desktop.start({ url, access: { ticketFor: () => tickets[0] } }, identity);
  const bare = new WebSocket(`${url.replace('http', 'ws')}/v1/relay/${bareId}`, {
    ...{ perMessageDeflate: false, headers: { authorization: `Ticket ${tickets[1]}` } },
  });
  // Returns only frames with 2 as their second byte, which is what `runPhone` puts there.
  bare.on('message', (frame: Buffer) => frame[1] === 2 && bare.send(frame));
  await once(bare, 'open');

  far.send(desktop.address);
  // Loops without end, so awaiting it would keep the result below from ever being yielded.
  void answerAll(desktop);
  yield await next(far);
}

/**
 * Opens the session and then answers one request after another, giving each its own arguments
 * back. A message of any other type throws.
 */
async function answerAll(desktop: Desktop): Promise<void> {
  const { routeId, sessionId } = await desktop.open();
  while (true) {
    const { plaintext } = await desktop.next('session.message');
    const request = decodeMessage(Buffer.from(plaintext, 'base64url'));
    if (request.type !== 'request') throw new Error(request.type);
    const { requestId, args: data } = request;
    const message = { v: 1, type: 'result', requestId, outcome: 'ok', data };
    desktop.post({ t: 'send', routeId, sessionId, message });
  }
}

async function runPhone(): Promise<void> {
  // The child has no end of its own; it exits when the parent closes the channel or dies.
  process.on('disconnect', () => process.exit());
  const [desktopId = '', bareId = ''] = process.argv.slice(2);
  const relay = await Relay.start();
  const phone = new Phone();
  const { installationId: phoneInstallationId, publicKey } = phone;
  const tickets = [desktopId, bareId].map((id) => relay.access.ticketFor(id));
  process.send!({ url: relay.url, tickets, pin: { phoneInstallationId, publicKey } });
  // The phone has to know the desktop's address before it can open a session with it.
  await phone.know(await next(process));
  await phone.open();

  const socket = new WebSocket(`${relay.url.replace('http', 'ws')}/v1/phone/${bareId}?installation=${randomUUID()}`);
  const [routeId] = await once(socket, 'message');
  const header = Buffer.from(`01020000${routeId.toString().replaceAll('-', '')}`, 'hex');
  const frame = Buffer.concat([header, Buffer.alloc(200)]);
  const sendBare = async () => {
    // The wait begins in the same turn as the send, so the echo cannot arrive unnoticed.
    socket.send(frame);
    await once(socket, 'message');
  };
  const call = () => phone.request('bench.echo', {});
  process.send!(
    await measure('a call from a phone is answered', call, 'a bare frame by the same relay', sendBare, ROUNDS),
  );
}

async function next(other: ChildProcess | NodeJS.Process) {
  const [message] = await once(other, 'message');
  return message;
}

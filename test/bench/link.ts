/** What a message between a phone and main costs, beside a bare frame through the same relay. */
import { type ChildProcess, fork } from 'node:child_process';
import { randomUUID } from 'node:crypto';
import { once } from 'node:events';
import { WebSocket } from 'ws';
import { decodeMessage } from '../../src/platform/ingress/remote/internal/protocol/messages.ts';
import { Desktop, randomDesktop } from '../phone-link/desktop.ts';
import { Phone } from '../phone-link/phone.ts';
import { Relay } from '../phone-link/relay.ts';

const ROUNDS = 2_000;
const LARGE = { bytes: 48_000, atOnce: 10, batches: 100 };

// `process.send` exists only in a process that was forked with a channel, so one file plays main
// in the parent and the phone in the child.
if (process.send) await runPhone();
else await runDesktop();

/** In the place of main. The relay and the phone have a process of their own, so that only main's work counts here. */
async function runDesktop(): Promise<void> {
  const identity = randomDesktop();
  const bareId = randomUUID();
  const far = fork(import.meta.filename, [identity.desktopId, bareId]);
  const { url, tickets, pin } = await next(far);
  // The two processes take turns: the child sends the relay's address, tickets and pin, the parent
  // answers with the desktop's address, and the child later sends both medians. The first ticket
  // is for the desktop, the second for the bare socket.
  identity.pins.push(pin);
  const desktop = await Desktop.start({ url, access: { ticketFor: () => tickets[0] } }, identity);
  const bare = new WebSocket(`${url.replace('http', 'ws')}/v1/relay/${bareId}`, {
    ...{ perMessageDeflate: false, headers: { authorization: `Ticket ${tickets[1]}` } },
  });
  // Only frames whose second byte is 2 go back, as in the header that the phone builds; anything
  // else the relay sends is ignored.
  bare.on('message', (frame: Buffer) => frame[1] === 2 && bare.send(frame));
  await once(bare, 'open');

  far.send(desktop.address);
  const session = await desktop.open();
  // Not awaited, since it loops for as long as the process lives.
  void answerAll();
  const { link, bare: floor } = await next(far);
  const more = link - floor;
  console.log(`a small request: ${link.toFixed(2)} ms, ${more.toFixed(2)} ms more than a bare frame (limit 2)`);
  const longestTurn = watchTurns();
  const turns: number[] = [];
  // One message to the child sets off one batch, and its reply ends it. Reading `longestTurn`
  // after each reply also resets it, so every entry belongs to its own batch.
  for (let batch = 0; batch < LARGE.batches; batch++) {
    far.send('large');
    await next(far);
    turns.push(longestTurn());
  }
  // The median, since a computer that has other work lengthens some turns.
  console.log(`messages of 48 KB keep main busy for ${median(turns).toFixed(1)} ms at a time (limit 10)`);
  // Ends the loops of `answerAll` and `watchTurns`, which would keep the process alive. The child
  // sees the channel close and exits too.
  process.exit();

  async function answerAll(): Promise<void> {
    const { routeId, sessionId } = session;
    while (true) {
      const { plaintext } = await desktop.next('session.message');
      const request = decodeMessage(Buffer.from(plaintext, 'base64url'));
      if (request.type !== 'request') throw new Error(request.type);
      const { requestId, args: data } = request;
      // Large requests come ten at a time, so the result repeats requestId to say which one it
      // answers. The data are the request's own arguments.
      const message = { v: 1, type: 'result', requestId, outcome: 'ok', data };
      desktop.post({ t: 'send', routeId, sessionId, message });
    }
  }
}

/** Gives how long the event loop was busy at a time, at most, since the last call. */
function watchTurns(): () => number {
  let [longest, last] = [0, performance.now()];
  // Runs once per turn of the event loop, so the gap between two calls is the length of a turn.
  // The pending immediate also keeps the loop from sleeping, so a gap is not idle waiting. After
  // gaps of 1, 12 and 3 ms the reading is 12, and the next one starts again from 0.
  const watch = () => {
    longest = Math.max(longest, performance.now() - last);
    last = performance.now();
    setImmediate(watch);
  };
  watch();
  return () => {
    const found = longest;
    longest = 0;
    return found;
  };
}

async function runPhone(): Promise<void> {
  process.on('disconnect', () => process.exit());
  const [desktopId = '', bareId = ''] = process.argv.slice(2);
  const relay = await Relay.start();
  const phone = new Phone();
  const { installationId: phoneInstallationId, publicKey } = phone;
  const tickets = [desktopId, bareId].map((id) => relay.access.ticketFor(id));
  process.send!({ url: relay.url, tickets, pin: { phoneInstallationId, publicKey } });
  await phone.know(await next(process));
  await phone.open();

  const socket = new WebSocket(`${relay.url.replace('http', 'ws')}/v1/phone/${bareId}?installation=${randomUUID()}`);
  const [routeId] = await once(socket, 'message');
  // Four fixed bytes and then the route id: a UUID without its dashes has 32 hex digits, so the
  // header takes 4 + 16 = 20 bytes and the frame 220.
  const header = Buffer.from(`01020000${routeId.toString().replaceAll('-', '')}`, 'hex');
  const frame = Buffer.concat([header, Buffer.alloc(200)]);
  const sendBare = async () => {
    socket.send(frame);
    await once(socket, 'message');
  };
  const times = { link: [] as number[], bare: [] as number[] };
  for (let round = 0; round < ROUNDS; round++) {
    times.bare.push(await time(sendBare));
    times.link.push(await time(() => phone.request('bench.echo', {})));
  }
  process.send!({ link: median(times.link), bare: median(times.bare) });

  const text = 'x'.repeat(LARGE.bytes);
  // Added in the same turn as the send above, so no request for a batch can arrive before it.
  process.on('message', async () => {
    await Promise.all(Array.from({ length: LARGE.atOnce }, () => phone.request('bench.echo', { text })));
    process.send!('done');
  });
}

async function next(other: ChildProcess | NodeJS.Process) {
  // Takes a single message and then stops listening, so a caller has to be waiting before the
  // message arrives.
  const [message] = await once(other, 'message');
  return message;
}

/** Milliseconds of one run. */
async function time(run: () => Promise<unknown>): Promise<number> {
  const start = performance.now();
  await run();
  return performance.now() - start;
}

function median(times: number[]): number {
  return times.sort((a, b) => a - b)[Math.floor(times.length / 2)]!;
}

import assert from 'node:assert/strict';
import { join } from 'node:path';
import { after, test } from 'node:test';
import { Desktop, randomDesktop } from './phone-link/desktop.ts';
import { control, type Faults, Relay } from './phone-link/relay.ts';

const relay = await Relay.start();
after(() => relay[Symbol.asyncDispose]());

/** 90 seconds pass in the connector at each SIGUSR2. */
const JUMPING_CLOCK = { NODE_OPTIONS: `--import=${join(import.meta.dirname, 'phone-link/jumping-clock.ts')}` };

test('main hears how a connection to the relay ended, and the next one works', async (t) => {
  await using desktop = await Desktop.start(relay, randomDesktop(), { env: JUMPING_CLOCK });
  const { desktopId } = desktop.identity;
  let { socketId } = await desktop.connect();
  const endings: { name: string; end(): unknown; code: number; status?: number }[] = [
    { name: 'another connection replaced it', end: () => relay.dropDesktop(desktopId, 4002), code: 4002 },
    { name: 'its lease ran out', end: () => connectFor(50), code: 4005 },
    { name: 'a text that is no answer', end: () => relay.say(desktopId, 'PONG'), code: 4003 },
    { name: 'a frame that nobody can read', end: () => relay.say(desktopId, Buffer.alloc(30)), code: 4003 },
    { name: 'a second welcome', end: () => relay.say(desktopId, welcome()), code: 4003 },
    { name: 'a frame without end', end: () => relay.say(desktopId, Buffer.alloc(100_000)), code: 1006 },
    { name: 'silence', end: () => relay.misbehave({ isSilent: true }), code: 4010 },
    { name: 'no welcome', end: () => dial({ hasNoWelcome: true }), code: 4010 },
    { name: 'a ticket that does not count', end: () => dial({ refusal: 401 }), code: 0, status: 401 },
    { name: 'a redirect', end: () => dial({ refusal: 302 }), code: 0, status: 302 },
    { name: 'a status that there is not', end: () => dial({ refusal: 799 }), code: 0, status: 0 },
  ];
  const welcome = () =>
    control(socketId, { type: 'relay.welcome', socketId, generation: 1, leaseDeadline: Date.now() });
  const dial = (faults: Partial<Faults>) => {
    relay.misbehave(faults);
    desktop.post({ t: 'connect', ticket: desktop.ticket() });
  };
  const connectFor = async (leaseMs: number) => {
    relay.access.leaseMs = leaseMs;
    await desktop.connect();
    relay.access.leaseMs = 900_000;
  };
  for (const { name, end, code, status = 0 } of endings) {
    await t.test(name, async () => {
      await end();
      await desktop.settled();
      if (code === 4010) process.kill(desktop.pid, 'SIGUSR2');
      assert.deepEqual(await desktop.next('relay.closed'), { t: 'relay.closed', code, status });
      relay.misbehave({});
      ({ socketId } = await desktop.connect());
    });
  }
});

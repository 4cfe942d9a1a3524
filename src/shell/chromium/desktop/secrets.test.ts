import assert from 'node:assert/strict';
import { type ChildProcess, spawn } from 'node:child_process';
import { once } from 'node:events';
import { mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { after, before, test } from 'node:test';
import { KeyringSecrets } from './secrets.ts';

const SERVICE = 'shell-test';
const linux = { skip: process.platform !== 'linux' };
const home = mkdtempSync(join(tmpdir(), 'keyring-'));
const pids = join(home, 'pids');
let bus: ChildProcess | undefined;

const KEYRING = 'exec gnome-keyring-daemon --foreground --components=secrets';
const UNLOCKED = `${KEYRING} --unlock < ${home}/password`;

before(() => {
  writeFileSync(join(home, 'password'), 'password');
  writeFileSync(pids, '');
  Object.assign(process.env, { HOME: home, XDG_RUNTIME_DIR: home, XDG_DATA_HOME: home });
  delete process.env.DBUS_SESSION_BUS_ADDRESS;
  delete process.env.DISPLAY; // no prompt appears on the screen of whoever runs the tests
  delete process.env.WAYLAND_DISPLAY;
});
after(async () => {
  await stopBus();
  rmSync(home, { recursive: true, force: true, maxRetries: 5 });
});

test('without a keyring nothing can be sealed', async () => {
  const secrets = new KeyringSecrets();
  await secrets.open(SERVICE);
  assert.equal(secrets.isAvailable(), false);
  assert.equal(secrets.backend(), 'none');
  assert.throws(() => secrets.encrypt('text'));
});

test('what was sealed opens again after a restart, and only unchanged', linux, async () => {
  await startBus(UNLOCKED);
  const secrets = new KeyringSecrets();
  await secrets.open(SERVICE);
  assert.equal(secrets.backend(), 'secret-service');
  const sealed = secrets.encrypt('grüße');
  assert.notDeepEqual(secrets.encrypt('grüße'), sealed);

  await stopBus();
  await startBus(KEYRING); // locked, and nobody there to ask for the password
  await secrets.open(SERVICE);
  assert.equal(secrets.isAvailable(), false);

  await stopBus();
  await startBus(UNLOCKED);
  await secrets.open(SERVICE);
  assert.equal(secrets.decrypt(sealed), 'grüße');
  sealed[sealed.length - 1]! ^= 1;
  assert.throws(() => secrets.decrypt(sealed));
  await stopBus();
});

test('a keyring that never answers does not hold the program up', linux, async () => {
  await startBus('exec sleep 10');
  const secrets = new KeyringSecrets();
  let turns = 0;
  const turning = setInterval(() => turns++, 10);
  await secrets.open(SERVICE, { connect: 300, unlock: 300 });
  clearInterval(turning);
  assert.equal(secrets.isAvailable(), false);
  assert.ok(turns > 10, 'the event loop went on');
});

/** A session bus of our own, on which asking for the keyring runs `command` and starts no service of the machine. */
async function startBus(command: string): Promise<void> {
  const service = join(home, 'org.freedesktop.secrets.service');
  writeFileSync(service, `[D-BUS Service]\nName=org.freedesktop.secrets\nExec=/bin/sh ${home}/keyring.sh\n`);
  writeFileSync(join(home, 'keyring.sh'), `echo $$ >> ${pids}\n${command}\n`);
  writeFileSync(
    join(home, 'session.conf'),
    `<busconfig><type>session</type><listen>unix:dir=${home}</listen><servicedir>${home}</servicedir>
    <policy context="default"><allow send_destination="*"/><allow receive_sender="*"/><allow own="*"/></policy></busconfig>`,
  );
  bus = spawn('dbus-daemon', [`--config-file=${home}/session.conf`, '--nofork', '--print-address'], {
    stdio: ['ignore', 'pipe', 'ignore'],
  });
  const [address] = await once(bus.stdout!, 'data');
  process.env.DBUS_SESSION_BUS_ADDRESS = String(address).trim();
}

async function stopBus(): Promise<void> {
  if (!bus) return;
  for (const pid of readFileSync(pids, 'utf8').match(/\d+/g) ?? []) {
    try {
      process.kill(Number(pid));
    } catch {} // it has ended with an earlier bus
  }
  writeFileSync(pids, '');
  bus.kill();
  await once(bus, 'exit');
  bus = undefined;
}

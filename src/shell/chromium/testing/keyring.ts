import { type ChildProcess, spawn } from 'node:child_process';
import { once } from 'node:events';
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';

const DAEMON = 'exec gnome-keyring-daemon --foreground --components=secrets';

/** A keyring of the test's own, on a session bus of its own that starts no service of the machine. */
export class TestKeyring {
  readonly #home = mkdtempSync(join(tmpdir(), 'keyring-'));
  #bus: ChildProcess | null = null;

  /**
   * Starts the bus and gives its address. `locked`: and nobody is there to ask for the password. Any other text is the
   * command that runs in place of a keyring.
   */
  async start(keyring: 'unlocked' | 'locked' | (string & {})): Promise<string> {
    const home = this.#home;
    const commands: Record<string, string> = { unlocked: `${DAEMON} --unlock < ${home}/password`, locked: DAEMON };
    writeFileSync(join(home, 'password'), 'password');
    const service = join(home, 'org.freedesktop.secrets.service');
    writeFileSync(service, `[D-BUS Service]\nName=org.freedesktop.secrets\nExec=/bin/sh ${home}/keyring.sh\n`);
    writeFileSync(join(home, 'keyring.sh'), commands[keyring] ?? keyring);
    writeFileSync(
      join(home, 'session.conf'),
      `<busconfig><type>session</type><listen>unix:dir=${home}</listen><servicedir>${home}</servicedir>
      <policy context="default"><allow send_destination="*"/><allow receive_sender="*"/><allow own="*"/></policy></busconfig>`,
    );
    this.#bus = spawn('dbus-daemon', [`--config-file=${home}/session.conf`, '--nofork', '--print-address'], {
      env: {
        ...process.env,
        HOME: home,
        XDG_RUNTIME_DIR: home,
        XDG_DATA_HOME: home,
        DISPLAY: undefined, // no prompt appears on the screen of whoever runs the tests
        WAYLAND_DISPLAY: undefined,
      },
      stdio: ['ignore', 'pipe', 'ignore'],
      detached: true, // with the keyring in a process group of their own, which ends as one
    });
    const [address] = await once(this.#bus.stdout!, 'data');
    return String(address).trim();
  }

  /** What the keyring holds stays for the next start. */
  async stop(): Promise<void> {
    if (!this.#bus) return;
    process.kill(-this.#bus.pid!);
    await once(this.#bus, 'exit');
    this.#bus = null;
  }

  async [Symbol.asyncDispose](): Promise<void> {
    await this.stop();
    rmSync(this.#home, { recursive: true, force: true, maxRetries: 5 });
  }
}

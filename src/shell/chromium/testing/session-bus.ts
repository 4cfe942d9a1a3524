import { type ChildProcess, spawn } from 'node:child_process';
import { once } from 'node:events';
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';

/** A session bus of the test's own, which knows no service of the machine. */
export class TestBus {
  readonly home = mkdtempSync(join(tmpdir(), 'session-bus-'));
  #daemon: ChildProcess | null = null;

  /** Gives the address. The bus starts a service by its command as soon as somebody asks for its name. */
  async start(services: Record<string, string> = {}): Promise<string> {
    const { home } = this;
    for (const [name, command] of Object.entries(services)) {
      const script = join(home, `${name}.sh`);
      writeFileSync(script, command);
      writeFileSync(join(home, `${name}.service`), `[D-BUS Service]\nName=${name}\nExec=/bin/sh ${script}\n`);
    }
    writeFileSync(
      join(home, 'session.conf'),
      `<busconfig><type>session</type><listen>unix:dir=${home}</listen><servicedir>${home}</servicedir>
      <policy context="default"><allow send_destination="*"/><allow receive_sender="*"/><allow own="*"/></policy></busconfig>`,
    );
    this.#daemon = spawn('dbus-daemon', [`--config-file=${home}/session.conf`, '--nofork', '--print-address'], {
      env: {
        ...process.env,
        HOME: home,
        XDG_RUNTIME_DIR: home,
        XDG_DATA_HOME: home,
        DISPLAY: undefined, // no prompt appears on the screen of whoever runs the tests
        WAYLAND_DISPLAY: undefined,
      },
      stdio: ['ignore', 'pipe', 'ignore'],
      detached: true, // with its services in a process group of their own, which ends as one
    });
    const [address] = await once(this.#daemon.stdout!, 'data');
    return String(address).trim();
  }

  async stop(): Promise<void> {
    if (!this.#daemon) return;
    process.kill(-this.#daemon.pid!);
    await once(this.#daemon, 'exit');
    this.#daemon = null;
  }

  async [Symbol.asyncDispose](): Promise<void> {
    await this.stop();
    rmSync(this.home, { recursive: true, force: true, maxRetries: 5 });
  }
}

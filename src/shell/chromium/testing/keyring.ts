import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { TestBus } from './session-bus.ts';

const DAEMON = 'exec gnome-keyring-daemon --foreground --components=secrets';

/** A keyring of the test's own, on a session bus of its own. */
export class TestKeyring {
  readonly #bus = new TestBus();

  /**
   * Starts the bus and gives its address. `locked`: and nobody is there to ask for the password. Any other text is the
   * command that runs in place of a keyring.
   */
  start(keyring: 'unlocked' | 'locked' | (string & {})): Promise<string> {
    const password = join(this.#bus.home, 'password');
    const commands: Record<string, string> = { unlocked: `${DAEMON} --unlock < ${password}`, locked: DAEMON };
    writeFileSync(password, 'password');
    return this.#bus.start({ 'org.freedesktop.secrets': commands[keyring] ?? keyring });
  }

  /** What the keyring holds stays for the next start. */
  stop(): Promise<void> {
    return this.#bus.stop();
  }

  [Symbol.asyncDispose](): Promise<void> {
    return this.#bus[Symbol.asyncDispose]();
  }
}

import type { Session, Shell } from '../../../shell/types.ts';

/**
 * Partitions of the engine for sandboxes, each used by one at a time: two in one would share cookies. They are used again,
 * since every new one takes memory until the engine ends.
 */
export class Partitions {
  readonly #shell: Pick<Shell, 'session'>;
  readonly #free: Session[] = [];
  #made = 0;

  constructor(shell: Pick<Shell, 'session'>) {
    this.#shell = shell;
  }

  take(): Session {
    return this.#free.pop() ?? this.#make();
  }

  /** Never rejects. The next one gets it once nothing is left of whoever had it. */
  async giveBack(session: Session): Promise<void> {
    try {
      await session.renew();
    } catch {
      return; // something may be left, so nobody gets it again
    }
    this.#free.push(session);
  }

  #make(): Session {
    const session = this.#shell.session(`zivra-sandbox-${++this.#made}`);
    session.cutOff();
    return session;
  }
}

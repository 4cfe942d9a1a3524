/*
 * Keeps the last state a port reported and tells its own listeners when that differs. After
 * `dispose` the state stays readable but no longer moves.
 */
import { Listeners } from '../listeners.ts';

export interface PortConnection {
  state(): string;
  onChange(listener: (state: string) => void): () => void;
}

/** Follows the connection of a port. A port that knows of none is always connected. */
export class ConnectionState {
  readonly #changes = new Listeners<string>();
  readonly #stopFollowing: (() => void) | undefined;
  #state: string;

  constructor(connection?: PortConnection) {
    this.#state = connection?.state() ?? 'connected';
    this.#stopFollowing = connection?.onChange((state) => {
      if (state === this.#state) return;
      // Set before emitting, so a listener that reads `state` gets the new value.
      this.#state = state;
      this.#changes.emit(state);
    });
  }

  get state(): string {
    return this.#state;
  }

  onChange(listener: (state: string) => void): () => void {
    return this.#changes.listen(listener);
  }

  dispose(): void {
    this.#stopFollowing?.();
    this.#changes.clear();
  }
}

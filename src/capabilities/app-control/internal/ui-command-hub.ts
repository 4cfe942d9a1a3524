import type { UiCommand } from '../../../shared/platform-contracts/app-control.ts';

/** A window that listens for commands. */
export interface UiStream {
  readonly emit: (value: { command: UiCommand }) => void;
}

/** The open streams of commands. The one that opened last gets them. */
export class UiCommandHub {
  readonly #streams = new Set<UiStream>();

  /** Gives the stream that took the command, if one is open. */
  send(command: UiCommand): UiStream | undefined {
    const newest = [...this.#streams].at(-1);
    newest?.emit({ command });
    // A stream whose window is gone closes while it emits.
    return newest && this.#streams.has(newest) ? newest : undefined;
  }

  /** Gives the operation that closes the stream. */
  open(emit: UiStream['emit'], onClose: (stream: UiStream) => void): () => void {
    const stream = { emit };
    this.#streams.add(stream);
    return () => {
      if (this.#streams.delete(stream)) onClose(stream);
    };
  }
}

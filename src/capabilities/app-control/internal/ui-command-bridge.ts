import { randomUUID } from 'node:crypto';
import type { UiAnswer, UiCommand, UiCommands } from '../../../shared/platform-contracts/app-control.ts';
import type { UiStream } from './ui-command-hub.ts';

export const UI_COMMAND_TIMEOUT_MS = 5_000;

interface WaitingCommand {
  command: string;
  target?: UiStream | undefined;
  answer: PromiseWithResolvers<unknown>;
}

/** Asks the user interface to act. A command is done only when it is answered. */
export class UiCommandBridge {
  readonly #send: (command: UiCommand) => UiStream | undefined;
  readonly #timeoutMs: number;
  readonly #waiting = new Map<string, WaitingCommand>();

  constructor(send: (command: UiCommand) => UiStream | undefined, timeoutMs = UI_COMMAND_TIMEOUT_MS) {
    this.#send = send;
    this.#timeoutMs = timeoutMs;
  }

  async run<Command extends keyof UiCommands>(
    command: Command,
    args: UiCommands[Command]['args'],
    signal?: AbortSignal,
  ): Promise<UiCommands[Command]['result']> {
    if (signal?.aborted) throw new Error('Cancelled');
    const id = randomUUID();
    const answer = Promise.withResolvers<unknown>();
    const fail = (text: string) => answer.reject(new Error(text));
    const timer = setTimeout(
      () => fail(`The app did not answer '${command}' within ${this.#timeoutMs / 1_000} s`),
      this.#timeoutMs,
    ).unref();
    const cancel = () => fail('Cancelled');
    signal?.addEventListener('abort', cancel);
    const waiting: WaitingCommand = { command, answer };
    this.#waiting.set(id, waiting); // before it is sent: the answer may come at once
    try {
      waiting.target = this.#send({ id, command, args } as UiCommand);
      if (!waiting.target) throw new Error(`The app is not open to run '${command}'`);
      return (await answer.promise) as UiCommands[Command]['result'];
    } finally {
      this.#waiting.delete(id);
      clearTimeout(timer);
      signal?.removeEventListener('abort', cancel);
    }
  }

  /** Ignores the answer to a command that no longer waits. */
  answer({ id, ok, result, error }: UiAnswer): void {
    const answer = this.#waiting.get(id)?.answer;
    if (ok) answer?.resolve(result);
    else answer?.reject(new Error(error || 'The app refused the command'));
  }

  targetGone(stream: UiStream): void {
    for (const { command, target, answer } of this.#waiting.values()) {
      if (target === stream) answer.reject(new Error(`The app closed before it answered '${command}'`));
    }
  }
}

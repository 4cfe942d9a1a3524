/*
 * Holds open approvals in a map and gives each caller a promise of true or false. An answer, the
 * timeout, an abort and refuseAll all end in the same settle, so the first of them decides. The
 * changed callback runs whenever an entry is added or removed.
 */
import { randomUUID } from 'node:crypto';
import type { InteractionView } from '../../../shared/sdk/index.ts';

interface OpenApproval {
  view: InteractionView;
  settle(approved: boolean): void;
}

/**
 * Approvals of single calls that wait for their answer right now. They live in memory only:
 * an answer allows one call, and a call does not outlive the program.
 */
export class CallApprovals {
  readonly #open = new Map<string, OpenApproval>();
  readonly #changed: () => void;

  constructor(changed: () => void) {
    this.#changed = changed;
  }

  ask(
    appId: string,
    prompt: { title: string; summary: string; connection: string },
    signal: AbortSignal,
    now: number,
    expiresAt: number,
  ): Promise<boolean> {
    // Refused before anything is stored: an abort listener added to an already aborted signal
    // would never fire.
    if (signal.aborted || expiresAt <= now) return Promise.resolve(false);
    const id = randomUUID();
    const { promise, resolve } = Promise.withResolvers<boolean>();
    const settle = (approved: boolean) => {
      // Deleting doubles as the test for a first call; a later one finds no entry and returns.
      if (!this.#open.delete(id)) return;
      clearTimeout(timer);
      signal.removeEventListener('abort', refuse);
      resolve(approved);
      this.#changed();
    };
    const refuse = () => settle(false);
    // With now at 1,000 and expiresAt at 61,000 it refuses after 60,000 ms. The unref lets the
    // program exit while an approval is open.
    const timer = setTimeout(refuse, Math.max(1, expiresAt - now)).unref();
    signal.addEventListener('abort', refuse, { once: true });
    this.#open.set(id, {
      settle,
      view: {
        id,
        execution: { kind: 'call', runId: id },
        appId,
        runId: id,
        kind: 'approval',
        ...prompt,
        options: [],
        pii: false,
        createdAt: now,
        expiresAt,
      },
    });
    this.#changed();
    return promise;
  }

  get(id: string): OpenApproval | undefined {
    return this.#open.get(id);
  }

  views(appId?: string): InteractionView[] {
    return [...this.#open.values()].map((it) => it.view).filter((view) => !appId || view.appId === appId);
  }

  refuseAll(): void {
    // Goes over a copy, because settle deletes from the map during the loop.
    for (const approval of [...this.#open.values()]) approval.settle(false);
  }
}

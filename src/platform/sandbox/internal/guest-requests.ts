import type { DesktopDispatcher } from '../../ingress/ipc/index.ts';
import type { EntryCaller } from '../../registry/index.ts';
import type { SandboxOptions } from './contract.ts';
import type { GuestRequest, HostMessage } from './messages.ts';

const MAX_REQUESTS = 16;
const MAX_REQUESTS_OF_ALL = 64;

export interface GuestRequestsParts {
  dispatcher: Pick<DesktopDispatcher, 'call' | 'watch'>;
  /** Those of all sandboxes that main works on. */
  all: Set<Promise<void>>;
  caller: EntryCaller;
  /** Of the streams. */
  owner: number;
  confirm: SandboxOptions['confirm'];
  /** Ends the calls under way. */
  signal: AbortSignal;
  say(message: HostMessage): void;
}

/** The calls and watches of one sandbox that main works on. */
export class GuestRequests {
  readonly #parts: GuestRequestsParts;
  readonly #underWay = new Map<string, Promise<void>>();

  constructor(parts: GuestRequestsParts) {
    this.#parts = parts;
  }

  /** False for a request under the id of another. */
  take(request: GuestRequest): boolean {
    const { all, say } = this.#parts;
    const { id } = request;
    if (this.#underWay.has(id)) return false;
    if (this.#underWay.size >= MAX_REQUESTS || all.size >= MAX_REQUESTS_OF_ALL) {
      say({ id, reply: { ok: false, code: 'rate_limited' } });
      return true;
    }
    const served = this.#serve(request).finally(() => {
      this.#underWay.delete(id);
      all.delete(served);
    });
    this.#underWay.set(id, served);
    all.add(served);
    return true;
  }

  /** Settles when those under way have. */
  async drain(): Promise<void> {
    await Promise.all(this.#underWay.values());
  }

  async #serve(request: GuestRequest): Promise<void> {
    const { dispatcher, caller, owner, confirm, signal, say } = this.#parts;
    const { id, bridge, name, args } = request;
    try {
      const reply =
        request.kind === 'call'
          ? await dispatcher.call({ bridge, name, args }, confirm, signal, caller)
          : await dispatcher.watch(owner, { bridge, name, args, id: request.watchId }, (event) => say({ event }), {
              caller,
              ...(confirm && { confirm }),
            });
      say({ id, reply });
    } catch {
      say({ id, reply: { ok: false, code: 'internal' } });
    }
  }
}

/*
 * Opens engine pages and sends input to them, in two forms behind one contract. The windowed form
 * has the host page add a view, then finds the matching target by the URL made from its id. The
 * hidden form creates its target directly over the protocol. Both attach a session and return its
 * id, which callers hand back with their input.
 */
import type { KeyPress, Undo } from '../types.ts';
import type { HostPage, PagePlace, Protocol, Target } from './contract.ts';
import type { Engine } from './engine.ts';

let lastId = 0;

/** A place in the window: an element of the host page that holds a page of its own. */
export class WindowPlace implements PagePlace {
  readonly id = `view-${++lastId}`;
  readonly #engine: Engine;
  readonly #partition: string;
  readonly #transparent: boolean;
  #target: Target | null = null;

  constructor(engine: Engine, partition: string, transparent = false) {
    this.#engine = engine;
    this.#partition = partition;
    this.#transparent = transparent;
  }

  get #host(): HostPage {
    return this.#engine.host;
  }

  get #protocol(): Protocol {
    return this.#engine.protocol;
  }

  async open(): Promise<Target> {
    const url = `about:blank#${this.id}`;
    // The listener is in place before addView is called, so a target announced before that call
    // returns is still caught.
    const found = new Promise<string>((resolve, reject) => {
      const stop = this.#protocol.listen(undefined, (method, params) => {
        if (method !== 'Target.targetCreated' && method !== 'Target.targetInfoChanged') return;
        // The whole URL is compared, so view-1 never takes the target of view-10. A target of type
        // 'tab' may carry the same URL and is passed over.
        if (params.targetInfo.url !== url || params.targetInfo.type === 'tab') return;
        stop();
        resolve(params.targetInfo.targetId);
      });
      // Without this an engine that ends during the wait would leave open() pending. Once the
      // target is found, the rejection has no effect.
      void this.#protocol.closed.then(() => reject(new Error('the engine is gone')));
    });
    await this.#host.call('addView', this.id, this.#partition, this.#transparent);
    const targetId = await found;
    const { sessionId } = await this.#protocol.send('Target.attachToTarget', { targetId, flatten: true });
    this.#target = { targetId, sessionId };
    return this.#target;
  }

  async close(): Promise<void> {
    await this.#host.call('removeView', this.id);
  }

  async withFocus<Result>(input: () => Promise<Result>): Promise<Result> {
    // The host must have answered the focus call before the input starts; if focusing fails, no
    // input is sent.
    await this.focus();
    return input();
  }

  async focus(): Promise<void> {
    await this.#host.call('focusView', this.id);
  }

  input(method: string, params: object, sessionId: string): Promise<unknown> {
    return this.withFocus(() => this.#protocol.send(method, params, sessionId));
  }

  async watchKeys(_sessionId: string): Promise<void> {}

  onKey(_listener: (key: KeyPress) => void): Undo {
    return () => {};
  }
}

/** A place that no window shows. */
export class HiddenPlace implements PagePlace {
  readonly #protocol: Protocol;
  #target: Target | null = null;

  constructor(protocol: Protocol) {
    this.#protocol = protocol;
  }

  async open(): Promise<Target> {
    const { targetId } = await this.#protocol.send('Target.createTarget', { url: 'about:blank', hidden: true });
    const { sessionId } = await this.#protocol.send('Target.attachToTarget', { targetId, flatten: true });
    this.#target = { targetId, sessionId };
    return this.#target;
  }

  async close(): Promise<void> {
    // Before open() has finished there is no target id, so nothing is sent.
    if (this.#target) await this.#protocol.send('Target.closeTarget', { targetId: this.#target.targetId });
  }

  /**
   * There is no element in the host page to focus, so the input runs at once.
   */
  withFocus<Result>(input: () => Promise<Result>): Promise<Result> {
    return input();
  }

  async focus(): Promise<void> {}

  input(method: string, params: object, sessionId: string): Promise<unknown> {
    return this.#protocol.send(method, params, sessionId);
  }

  async watchKeys(): Promise<void> {}

  onKey(): Undo {
    return () => {};
  }
}

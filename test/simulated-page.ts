import { createContext, runInContext } from 'node:vm';
import { messageText } from '../src/shell/chromium/bridge/link.ts';
import { BINDING, bridgeSource, PageBridge, worldScript } from '../src/shell/chromium/bridge/page-bridge.ts';
import type { Protocol, ProtocolEvent } from '../src/shell/chromium/contract.ts';
import { Emitter } from '../src/shell/emitter.ts';
import { ShellIpc } from '../src/shell/ipc.ts';
import type { Message, Page, PageEvents } from '../src/shell/types.ts';

/**
 * A page without an engine: the layer's own scripts run as they do there, and main speaks with them as it does there.
 * Commands, answers and events come late, in their order, and how late is the test's choice.
 */
export class SimulatedPage {
  readonly ipc = new ShellIpc();
  readonly #events = new Emitter<PageEvents>();
  readonly page: Page;
  readonly #bridge: PageBridge;
  readonly #source: string;
  readonly #random: () => number;
  readonly #toPage: (() => void)[] = [];
  readonly #toMain: (() => void)[] = [];
  #document: { contextId: number; world: Record<string, (...values: unknown[]) => void> } | null = null;
  isFrozen = false;

  /** `random` gives numbers from 0 to 1. */
  constructor(bridgeScript: string, random: () => number) {
    this.#source = bridgeSource(bridgeScript, []);
    this.#random = random;
    const relay = (method: string, params?: object) => this.#command(method, params as Record<string, unknown>);
    const protocol: Protocol = {
      isClosed: false,
      onClose: () => () => {},
      listen: () => () => {},
      relay,
      send: relay as Protocol['send'],
    };
    const target = { targetId: 'page', sessionId: 'page' };
    this.#bridge = new PageBridge(protocol, this.ipc, target, {
      sender: (frame) => ({ page: this.page, frame }),
      retitle() {},
      disconnected: () => this.#events.emit('disconnected', undefined),
    });
    this.page = {
      id: 1,
      isDestroyed: false,
      on: this.#events.on.bind(this.#events),
      send: (channel: string, ...values: Message[]) => this.#bridge.send(messageText(channel, values)),
    } as unknown as Page;
  }

  /** The page is at once in its new document, and speaks. Main learns of it later. */
  navigate(url: string): Record<string, unknown> {
    // Another process counts its contexts anew, so the same number may mean another document.
    const contextId = this.#random() < 0.5 ? 1 : (this.#document?.contextId ?? 0) + 1;
    const frame = { id: 'page', url, securityOrigin: new URL(url).origin };
    this.#tell('Page.frameNavigated', { frame });
    const window = new EventTarget();
    const shared = {
      document: { title: '', createElement: () => ({ attachShadow: () => root }) },
      addEventListener: window.addEventListener.bind(window),
      dispatchEvent: window.dispatchEvent.bind(window),
      CustomEvent,
      EventTarget,
    };
    const root = new EventTarget();
    const tell = (payload: string) => {
      if (this.#document?.world !== world) throw new Error('this document is gone');
      this.#tell('Runtime.bindingCalled', { name: BINDING, executionContextId: contextId, payload });
    };
    const world = createContext({ ...shared, navigation: new EventTarget(), [BINDING]: tell });
    this.#document = { contextId, world };
    runInContext(`globalThis.window = globalThis.top = globalThis; ${worldScript(true, false)}`, world);

    const meeting = class extends Event {
      readonly relatedTarget = { shadowRoot: root };
    };
    const own = { ...shared, MouseEvent: meeting };
    const page = createContext({ ...own, crypto, reportError() {}, Buffer });
    runInContext(`globalThis.window = globalThis.top = globalThis; ${BASE64} ${this.#source}`, page);
    return page;
  }

  /** Carries what is under way, one at a time, until the condition holds. */
  async run(until: () => boolean): Promise<void> {
    for (let idle = 0; !until(); ) {
      const queues = [this.#toMain, this.isFrozen ? [] : this.#toPage].filter((it) => it.length > 0);
      const next = queues[Math.floor(this.#random() * queues.length)]?.shift();
      next?.();
      await new Promise(setImmediate);
      idle = queues.length > 0 ? 0 : idle + 1;
      if (idle > 10_000) throw new Error(`nothing is under way any more, and it never came true: ${until}`);
    }
  }

  #tell(method: string, params: object): void {
    this.#toMain.push(() => this.#bridge.handle({ method, params } as ProtocolEvent));
  }

  #command(method: string, params: Record<string, unknown>): Promise<Record<string, unknown>> {
    return new Promise((resolve, reject) => {
      this.#toPage.push(() => {
        let settle = () => resolve({});
        const document = this.#document!;
        if (method === 'Page.createIsolatedWorld') {
          const isReady = this.#random() < 0.8; // the engine may be late to know of its new document
          settle = () => (isReady ? resolve({ executionContextId: document.contextId }) : reject(new Error('not yet')));
        } else if ((params.contextId ?? params.executionContextId) !== document.contextId) {
          settle = () => reject(new Error('no such context'));
        } else if (method === 'Runtime.evaluate') runInContext(params.expression as string, document.world);
        else document.world.receive!(...(params.arguments as { value: unknown }[]).map(({ value }) => value));
        this.#toMain.push(settle);
      });
    });
  }
}

/** What the engine has and Node does not. */
const BASE64 = `
  Uint8Array.prototype.toBase64 = function () { return Buffer.from(this).toString('base64'); };
  Uint8Array.fromBase64 = (text) => new Uint8Array(Buffer.from(text, 'base64'));`;

import { readFileSync } from 'node:fs';
import { setTimeout as sleep } from 'node:timers/promises';
import { Script } from 'node:vm';
import type { ShellIpc } from '../../ipc.ts';
import type { Message, Port, Sender } from '../../types.ts';
import type { Protocol, ProtocolEvent, Send, Target } from '../contract.ts';
import { sessionSender } from '../engine/protocol.ts';
import { fromEngine } from '../pages/schemes.ts';
import { LIMITS, MainEnd, PAGE_END } from './link.ts';

/** The world and the binding of the layer's own script in every frame. No page sees either. */
export const WORLD = 'shell';
export const BINDING = 'tellShell';
const WORLD_SOURCE = readFileSync(new URL('./world.page.js', import.meta.url), 'utf8');
const BRIDGE = readFileSync(new URL('./bridge.page.js', import.meta.url), 'utf8');

interface Owner {
  sender(frame: Sender['frame']): Sender;
  retitle(title: string): void;
  /** All that the document had open is over. Comes before anything of the next one is heard. */
  disconnected(): void;
}

/** Joins main to one document of the page's main frame after the other. */
export class PageBridge {
  readonly #protocol: Protocol;
  readonly #send: Send;
  readonly #ipc: ShellIpc;
  readonly #target: Target;
  readonly #owner: Owner;
  #frame: Sender['frame'] = { url: 'about:blank', origin: 'null', isMainFrame: true };
  #end: MainEnd | null = null;
  #connection = 0;
  /** Of the layer's script in the document, once that is found. */
  #contextId: number | null = null;
  /** Settles once main hears the current document. */
  connected: Promise<void> = Promise.resolve();

  constructor(protocol: Protocol, ipc: ShellIpc, target: Target, owner: Owner) {
    this.#protocol = protocol;
    this.#send = sessionSender(protocol, target.sessionId);
    this.#ipc = ipc;
    this.#target = target;
    this.#owner = owner;
  }

  /** A text that `messageText` has made. */
  send(text: string): void {
    this.#end?.send(text);
  }

  postPort(channel: string, port: Port, values: Message[]): void {
    if (this.#end) this.#end.postPort(channel, port, values);
    else port.close();
  }

  /** An event of the page's session. After `Page.frameNavigated` the binding must be there again. */
  handle({ method, params }: ProtocolEvent): void {
    if (method === 'Page.frameNavigated' && params.frame.id === this.#target.targetId) {
      const { url, urlFragment = '', securityOrigin } = params.frame;
      const origin = fromEngine(securityOrigin).replace(/^:\/\/$/, 'null');
      this.#frame = { url: fromEngine(url + urlFragment), origin, isMainFrame: true };
      this.#connect();
    }
    if (method === 'Page.navigatedWithinDocument' && params.frameId === this.#target.targetId) {
      this.#frame = { ...this.#frame, url: fromEngine(params.url) };
    }
    // The context tells who speaks. Nothing in the message is asked for that.
    if (method === 'Runtime.bindingCalled' && params.name === BINDING && params.payload.startsWith('[')) {
      if (params.executionContextId === this.#contextId) this.#end?.hear(params.payload);
    }
  }

  /** Nobody is there any more. */
  end(): void {
    const end = this.#end;
    this.#end = null;
    this.#contextId = null;
    if (!end) return;
    end.close();
    this.#owner.disconnected();
  }

  #connect(): void {
    this.end();
    const sender = () => this.#owner.sender(this.#frame);
    const end = new MainEnd({
      gate: this.#ipc.gate,
      call: (channel, values) => this.#ipc.call(sender(), channel, values),
      say: (channel, values) => this.#ipc.say(sender(), channel, values),
      retitle: (title) => this.#owner.retitle(title),
      overrun: () => this.#connect(),
    });
    this.#end = end;
    this.connected = this.#open(end, ++this.#connection);
  }

  async #open(end: MainEnd, connection: number): Promise<void> {
    while (end === this.#end && !this.#protocol.isClosed) {
      try {
        const { executionContextId } = await this.#send('Page.createIsolatedWorld', {
          frameId: this.#target.targetId,
          worldName: WORLD,
        });
        await this.#send('Runtime.evaluate', { expression: `connect(${connection})`, contextId: executionContextId });
        if (end !== this.#end) return; // another document was reached
        this.#contextId = executionContextId;
        return await end.open((text, credit) => this.#carry(executionContextId, [connection, text, credit]));
      } catch {
        await sleep(2); // the engine tells of a document shortly before it takes commands for it
      }
    }
  }

  #carry(executionContextId: number, values: [connection: number, text: string, credit: number]): Promise<unknown> {
    return this.#send('Runtime.callFunctionOn', {
      executionContextId,
      functionDeclaration: 'function (connection, text, credit) { receive(connection, text, credit); }',
      arguments: values.map((value) => ({ value })),
      silent: true,
    });
  }
}

/** The layer's own script for the frames of one page. */
export function worldScript(hasBridge: boolean, isCutOff: boolean): string {
  return `{ const [HAS_BRIDGE, IS_CUT_OFF] = [${hasBridge}, ${isCutOff}];\n${PAGE_END}\n${WORLD_SOURCE} }`;
}

/** The program's own script in the page's world, ready to run before any other. Throws when it does not parse. */
export function bridgeSource(script: string, bridgeArguments: string[]): string {
  const source = `(() => { 'use strict'; ${BRIDGE}
startBridge(${JSON.stringify(LIMITS)}, ${JSON.stringify(bridgeArguments)}, (shell) => {${script}
}); })();`;
  new Script(`(shell) => {${script}\n}`);
  return `if (window === top) ${source}`;
}

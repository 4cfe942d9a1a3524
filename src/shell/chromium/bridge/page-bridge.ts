import { readFileSync } from 'node:fs';
import { Script } from 'node:vm';
import type { Message, Port, Sender } from '../../types.ts';
import type { Protocol, Target } from '../contract.ts';
import { fromEngine } from '../pages/schemes.ts';
import type { ChromiumIpc } from './ipc.ts';
import { type Packed, pack, unpack } from './wire.ts';

/** The world and the binding of the layer's own script in every frame. No page sees either. */
export const WORLD = 'shell';
export const BINDING = 'tellShell';
export const WORLD_SCRIPT = readFileSync(new URL('./world.page.js', import.meta.url), 'utf8');
const BRIDGE = readFileSync(new URL('./bridge.page.js', import.meta.url), 'utf8');

/** As in `world.page.js`. A page keeps to its window; what comes beyond twice of it is dropped. */
const WINDOW = 4 * 1024 * 1024;
const MESSAGE_COST = 4096;
/** The engine takes no message of more than 100 MB. */
const TEXT_LIMIT = 32 * 1024 * 1024;
/** A document that has not taken in this much is stuck. It gets nothing more until it is loaded again. */
const BACKLOG_LIMIT = 64 * 1024 * 1024;

// biome-ignore lint/suspicious/noExplicitAny: the protocol's records are checked where they are read
type Params = any;

/** What a page may tell, as `bridge.page.js` writes it. */
type Told =
  | ['call' | 'message', id: number, channel: string, ...Packed]
  | ['port-message' | 'port-closed', id: number, '', ...Packed];

/** One document of the main frame. */
interface Document {
  readonly id: number;
  /** Null until its script is found. */
  contextId: number | null;
  frame: Sender['frame'];
  /** Messages from before the script was found. Null when none will be. */
  early: string[] | null;
  readonly ports: Map<number, Port>;
  /** What main works on, what it has done since it last said so, and what the page has not taken yet. */
  underWork: number;
  done: number;
  backlog: number;
}

/** Carries messages between main and the scripts of the layer in one page. */
export class PageBridge {
  readonly #protocol: Protocol;
  readonly #ipc: ChromiumIpc;
  readonly #target: Target;
  readonly #sender: (frame: Sender['frame']) => Sender;
  #document: Document = newDocument(0, 'about:blank', 'null');
  #lastPort = 0;
  /** Settles once main hears the current document. */
  connected: Promise<void> = Promise.resolve();

  constructor(protocol: Protocol, ipc: ChromiumIpc, target: Target, sender: (frame: Sender['frame']) => Sender) {
    this.#protocol = protocol;
    this.#ipc = ipc;
    this.#target = target;
    this.#sender = sender;
  }

  send(channel: string, values: Message[]): void {
    this.#tell(this.#document, ['message', channel, ...pack(values)]);
  }

  postPort(channel: string, port: Port, values: Message[]): void {
    const document = this.#document;
    const id = ++this.#lastPort;
    document.ports.set(id, port);
    this.#tell(document, ['port', channel, ...pack(values), id]);
    port.on('message', (message) => {
      try {
        this.#tell(document, ['port-message', id, ...pack([message])]);
      } catch {
        port.close(); // it cannot carry what was posted
      }
    });
    port.on('close', () => {
      if (document.ports.delete(id)) this.#tell(document, ['port-closed', id, [], []]);
    });
    port.start();
  }

  /** An event of the page's session. After `Page.frameNavigated` the binding must be there again. */
  handle(method: string, params: Params): void {
    if (method === 'Page.frameNavigated' && params.frame.id === this.#target.targetId) this.#meet(params.frame);
    if (method === 'Page.navigatedWithinDocument' && params.frameId === this.#target.targetId) {
      this.#document.frame = { ...this.#document.frame, url: fromEngine(params.url) };
    }
    // The context tells who speaks. Nothing in the message is asked for that.
    if (method === 'Runtime.bindingCalled' && params.name === BINDING && params.payload.startsWith('[')) {
      if (params.executionContextId === this.#document.contextId) void this.#hear(this.#document, params.payload);
    }
  }

  /** The document is gone, and with it everything that it had open. */
  end(): void {
    const { ports } = this.#document;
    this.#document = newDocument(this.#document.id + 1, 'about:blank', 'null');
    for (const port of ports.values()) port.close();
  }

  #meet(frame: Params): void {
    this.end();
    const url = fromEngine(frame.url + (frame.urlFragment ?? ''));
    const origin = fromEngine(frame.securityOrigin).replace(/^:\/\/$/, 'null');
    const document = { ...newDocument(this.#document.id, url, origin), early: [] };
    this.#document = document;
    this.connected = this.#connect(document).catch(() => {}); // it went away at once
  }

  async #connect(document: Document): Promise<void> {
    const { targetId, sessionId } = this.#target;
    const world = { frameId: targetId, worldName: WORLD };
    const { executionContextId } = await this.#protocol.send('Page.createIsolatedWorld', world, sessionId);
    const command = { expression: `connect(${document.id})`, contextId: executionContextId };
    const connected = this.#protocol.send('Runtime.evaluate', command, sessionId);
    document.contextId = executionContextId;
    for (const text of document.early ?? []) this.#dispatch(document, text);
    document.early = null;
    await connected;
  }

  async #hear(document: Document, text: string): Promise<void> {
    const cost = text.length + MESSAGE_COST;
    if (document.underWork > 2 * WINDOW + TEXT_LIMIT) return;
    document.underWork += cost;
    try {
      await this.#serve(document, JSON.parse(text));
    } catch {
      // Not from our script, so nobody waits for an answer.
    }
    document.underWork -= cost;
    document.done += cost;
    if (document.done > WINDOW / 2) this.#deliver(document, '');
  }

  async #serve(document: Document, told: Told): Promise<void> {
    const [kind, id, channel, ...packed] = told;
    const values = unpack(packed);
    if (kind === 'port-message') document.ports.get(id)?.post(values[0]);
    else if (kind === 'port-closed') {
      const port = document.ports.get(id);
      document.ports.delete(id);
      port?.close();
    } else if (kind === 'message') {
      await this.#ipc.say(() => this.#senderFrom(document), channel, values);
    } else if (kind === 'call') {
      const answer = await this.#ipc.answer(() => this.#senderFrom(document), channel, values);
      try {
        if (answer) return this.#tell(document, ['reply', id, ...pack([answer.value])]);
      } catch {
        // It cannot be sent, so the page learns of a failure.
      }
      this.#tell(document, ['refusal', id, [], []]);
    }
  }

  /** Null once the page has gone on: nobody is there to speak for. */
  #senderFrom(document: Document): Sender | null {
    return document === this.#document ? this.#sender(document.frame) : null;
  }

  #tell(document: Document, message: unknown[]): void {
    const text = JSON.stringify(message);
    if (text.length > TEXT_LIMIT) throw new RangeError('the message is too long');
    this.#deliver(document, text);
  }

  /** An empty text only says how much is done. */
  #deliver(document: Document, text: string): void {
    if (document !== this.#document || document.backlog > BACKLOG_LIMIT) return;
    document.backlog += text.length + MESSAGE_COST;
    if (document.contextId === null) document.early?.push(text);
    else this.#dispatch(document, text);
  }

  #dispatch(document: Document, text: string): void {
    const { id, contextId, done } = document;
    document.done = 0;
    const command = {
      executionContextId: contextId,
      functionDeclaration: 'function (id, text, done) { receive(id, text, done); }',
      arguments: [{ value: id }, { value: text }, { value: done }],
      silent: true,
    };
    this.#protocol.send('Runtime.callFunctionOn', command, this.#target.sessionId).then(
      () => {
        document.backlog -= text.length + MESSAGE_COST;
      },
      () => {}, // the page went away
    );
  }
}

/** The program's own script in the page's world, ready to run before any other. Throws when it does not parse. */
export function bridgeSource(script: string, bridgeArguments: string[]): string {
  const source = `(() => { 'use strict'; ${BRIDGE}
startBridge(${JSON.stringify(bridgeArguments)}, (shell) => {${script}
}); })();`;
  new Script(`(shell) => {${script}\n}`);
  return `if (window === top) ${source}`;
}

function newDocument(id: number, url: string, origin: string): Document {
  const frame = { url, origin, isMainFrame: true };
  return { id, contextId: null, frame, early: null, ports: new Map(), underWork: 0, done: 0, backlog: 0 };
}

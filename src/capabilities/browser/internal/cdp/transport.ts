import type { ProtocolMapping } from 'devtools-protocol/types/protocol-mapping.d.ts';
import { createLogger } from '../../../../platform/logging/index.ts';
import { errorMessage } from '../../../../shared/error-message.ts';
import type { Page, Undo } from '../../../../shell/types.ts';

export const PROTOCOL_VERSION = '1.3';

type Commands = ProtocolMapping.Commands;
type Events = ProtocolMapping.Events;

/** Parameters and answers of an outside client's commands. They are checked where they are read. */
// biome-ignore lint/suspicious/noExplicitAny: as said
export type ProtocolRecord = Record<string, any>;

export type ProtocolEvent = { [Name in keyof Events]: { method: Name; params: Events[Name][0] } }[keyof Events];

/** Without a session id the event is of the page itself, with one of a frame in another process. */
export type ProtocolListener = (event: ProtocolEvent, sessionId?: string) => void;

/** The page went away, or whoever sent the command had let go of it. */
export class BridgeDetachedError extends Error {
  override name = 'BridgeDetachedError';
  readonly reason: string;
  constructor(reason: string) {
    super(`browser bridge detached: ${reason}`);
    this.reason = reason;
  }
}

/** The element takes no files. */
export class NoFileInputError extends Error {}

/** What the engine does itself. For the rest it needs the process of the page or frame. */
const NEEDS_NO_PROCESS = /^Target\.|^Page\.(?:navigate|reload|stopLoading|getNavigationHistory)/;

/** A page that hangs, or that waits for a server with the next one, must not keep a run for ever. */
const ANSWER_LIMIT_MS = 30_000;
/** Once it has, until it answers anything: a run asks much, and each question would take as long. */
const SILENT_LIMIT_MS = 3_000;

interface Command {
  holder: DebuggerTransport;
  method: string;
  sessionId: string | undefined;
  fail(error: Error): void;
}

const log = createLogger('browser');
const attachments = new WeakMap<Page, DebuggerAttachment>();

/** A share in the page's one debugger. The first holder attaches it and the last one that releases detaches it. */
export async function acquireDebugger(page: Page): Promise<DebuggerTransport> {
  let attachment = attachments.get(page);
  if (!attachment) {
    attachment = new DebuggerAttachment(page);
    attachments.set(page, attachment);
  }
  attachment.holders++;
  await attachment.ready;
  return new DebuggerTransport(attachment);
}

class DebuggerAttachment {
  readonly page: Page;
  /** Rejects with the platform's error when it refuses to attach. */
  readonly ready: Promise<void>;
  readonly listeners = new Set<ProtocolListener>();
  readonly detachListeners = new Set<(reason: string) => void>();
  /** Counts those who still wait for `ready` too. */
  holders = 0;
  /** Commands without an answer yet. */
  readonly #waiting = new Set<Command>();
  /** Sessions whose process has crashed, undefined for the page's own. The engine answers there after the next load. */
  readonly #crashed = new Set<string | undefined>();
  /** Sessions that have left a command without an answer, and given none since. */
  readonly #silent = new Set<string | undefined>();
  /** Why it ended, or null while it lives. */
  dead: string | null = null;
  #subscriptions: Undo[] = [];

  constructor(page: Page) {
    this.page = page;
    this.ready = this.#attach();
  }

  get isCrashed(): boolean {
    return this.#crashed.has(undefined);
  }

  /** Settles also when the page has crashed or hangs, or the holder lets go. */
  async send(holder: DebuggerTransport, method: string, params: ProtocolRecord, sessionId?: string, asText?: boolean) {
    const { promise: failed, reject: fail } = Promise.withResolvers<never>();
    const command = { holder, method, sessionId, fail };
    if (this.#isLost(command)) throw new Error('Target crashed');
    this.#waiting.add(command);
    const isSilent = this.#silent.has(sessionId) && !NEEDS_NO_PROCESS.test(method);
    const giveUp = () => {
      this.#silent.add(sessionId);
      fail(new Error('the page does not answer'));
    };
    const limit = setTimeout(giveUp, isSilent ? SILENT_LIMIT_MS : ANSWER_LIMIT_MS);
    const answer = this.page.debugger.send(method, params, sessionId, asText);
    const hear = () => void this.#silent.delete(sessionId); // also what comes too late
    answer.then(hear, hear);
    try {
      return await Promise.race([answer, failed]);
    } finally {
      clearTimeout(limit);
      this.#waiting.delete(command);
    }
  }

  release(holder: DebuggerTransport): void {
    this.#fail((command) => command.holder === holder, new BridgeDetachedError('released'));
    this.holders--;
    if (this.holders > 0 || this.dead !== null) return;
    this.#leave();
    if (this.page.isDestroyed) return;
    try {
      if (this.page.debugger.isAttached) this.page.debugger.detach();
      log.debug('debugger released');
    } catch (error) {
      log.warn('debugger detach failed (best effort):', errorMessage(error));
    }
  }

  async #attach(): Promise<void> {
    const { debugger: client } = this.page;
    this.#subscriptions = [
      client.on('message', ({ sessionId, ...event }) => this.#hear(event as ProtocolEvent, sessionId || undefined)),
      client.on('detached', (reason) => this.#end(reason || 'detached')),
    ];
    try {
      await client.attach();
      log.debug('debugger attached');
    } catch (error) {
      this.#leave();
      throw error;
    }
  }

  #hear(event: ProtocolEvent, sessionId: string | undefined): void {
    const { method } = event;
    if (method === 'Inspector.targetReloadedAfterCrash') this.#crashed.delete(sessionId);
    if (method === 'Inspector.targetCrashed') {
      this.#crashed.add(sessionId);
      this.#fail((command) => this.#isLost(command), new Error('Target crashed'));
    }
    callAll(this.listeners, method, event, sessionId);
  }

  #isLost({ method, sessionId }: Command): boolean {
    return this.#crashed.has(sessionId) && !NEEDS_NO_PROCESS.test(method);
  }

  #fail(matches: (command: Command) => boolean, error: Error): void {
    for (const command of this.#waiting) if (matches(command)) command.fail(error);
  }

  #end(reason: string): void {
    this.dead = reason;
    log.info(`debugger detached (${reason})`);
    this.#leave();
    callAll(this.detachListeners, 'detach', reason);
  }

  #leave(): void {
    if (attachments.get(this.page) === this) attachments.delete(this.page);
    for (const undo of this.#subscriptions.splice(0)) undo();
  }
}

/** One holder's handle. It stays bound to the attachment that it was acquired from, also after its end. */
export class DebuggerTransport {
  readonly #attachment: DebuggerAttachment;
  #isReleased = false;

  constructor(attachment: DebuggerAttachment) {
    this.#attachment = attachment;
  }

  /** Stands for what all holders share: they hear the same events. */
  get attachment(): object {
    return this.#attachment;
  }

  get attached(): boolean {
    return this.#attachment.dead === null && !this.#isReleased;
  }

  /** Whether the page has crashed and is not loaded again, as far as the engine was asked with `Inspector.enable`. */
  get isCrashed(): boolean {
    return this.#attachment.isCrashed;
  }

  /** With the session id of a frame in another process the command goes there. */
  send<Name extends keyof Commands>(
    method: Name,
    params?: Commands[Name]['paramsType'][0],
    sessionId?: string,
  ): Promise<Commands[Name]['returnType']> {
    return this.relay(method, params, sessionId) as Promise<never>;
  }

  /** A command in the words of an outside client. `asText`: see `PageDebugger`. */
  async relay(
    method: string,
    params: ProtocolRecord = {},
    sessionId?: string,
    asText?: boolean,
  ): Promise<ProtocolRecord> {
    const attachment = this.#attachment;
    if (attachment.dead !== null) throw new BridgeDetachedError(attachment.dead);
    if (this.#isReleased) throw new BridgeDetachedError('released');
    try {
      return await attachment.send(this, method, params, sessionId, asText);
    } catch (error) {
      if (error instanceof BridgeDetachedError) throw error;
      const message = errorMessage(error);
      if (attachment.dead !== null || /not attached/i.test(message)) {
        throw new BridgeDetachedError(attachment.dead ?? message);
      }
      const Refusal = /not a file input/i.test(message) ? NoFileInputError : Error;
      throw new Refusal(`${method}: ${message}`, { cause: error });
    }
  }

  /** Ends a click that was given up, also once the holder has let go. */
  letGo(): void {
    this.#attachment.page.debugger.letGo();
  }

  /** Hears every event of the page, whoever caused it. */
  on(listener: ProtocolListener): Undo {
    this.#attachment.listeners.add(listener);
    return () => void this.#attachment.listeners.delete(listener);
  }

  /** Hears why the attachment ended, unless its holders ended it themselves. */
  onDetach(listener: (reason: string) => void): Undo {
    this.#attachment.detachListeners.add(listener);
    return () => void this.#attachment.detachListeners.delete(listener);
  }

  /** What this holder still waits for fails, since a page that hangs would never answer. */
  release(): void {
    if (this.#isReleased) return;
    this.#isReleased = true;
    this.#attachment.release(this);
  }
}

/** One listener that throws keeps nothing from the others. */
function callAll<Values extends unknown[]>(
  listeners: Iterable<(...values: Values) => void>,
  event: string,
  ...values: Values
): void {
  for (const listener of [...listeners]) {
    try {
      listener(...values);
    } catch (error) {
      log.warn(`cdp listener threw on ${event}:`, errorMessage(error));
    }
  }
}

/*
 * Receives untyped messages on the call, watch, ack and unwatch channels, checks the sender and
 * the shape, and passes a cleaned request to the dispatcher. A message with a viewId acts for that
 * app view, whose owner number and caller come from viewContext and not from the message; without
 * one the page's own id is the owner and the request is marked isFromPage. Calls and watches
 * answer with an envelope, while a bad ack or unwatch is dropped without a reply.
 */
import { REGISTRY_CHANNELS } from '../../../../shared/bridge/channels.ts';
import type { BridgeRequest, ResultEnvelope, StreamEvent } from '../../../../shared/bridge/messages.ts';
import type { Ipc, Page, Sender } from '../../../../shell/types.ts';
import type { EntryCaller } from '../../../registry/index.ts';
import type { DesktopDispatcher } from './desktop-dispatcher.ts';
import { isTrustedSender, type UiOrigin } from './trusted-sender.ts';

const MAX_WATCH_ID = 64;
const MAX_VIEW_ID = 64;

/** An opened app view of the user interface: its streams are its own, and end with it. */
export interface ViewContext {
  /**
   * Streams are keyed by this number and the watch id. The page uses its page.id in the same
   * place, so the two must not coincide.
   */
  owner: number;
  signal: AbortSignal;
  caller: EntryCaller;
}

export interface BridgeIpcDeps {
  ipc: Ipc;
  dispatcher: DesktopDispatcher;
  /** The page of the user interface. */
  chrome: Page;
  origin: UiOrigin;
  /** Nothing for a view that is unknown or no longer live. */
  viewContext?(viewId: string): ViewContext | null | undefined;
}

const unauthorized: ResultEnvelope = { ok: false, code: 'unauthorized' };
const invalidArgs: ResultEnvelope = { ok: false, code: 'invalid_args' };

/** Binds the dispatcher to the channels of the user interface. No entry runs for any other sender. */
export function setupBridgeIpc({ ipc, dispatcher, chrome, origin, viewContext }: BridgeIpcDeps): void {
  const isTrusted = (sender: Sender) => isTrustedSender(sender, chrome, origin);
  const watching = new WeakSet<Page>();

  // Undefined for a viewId that is no string or names no live view; ack and unwatch then do
  // nothing.
  const ownerOf = (sender: Sender, viewId: unknown): number | undefined => {
    if (viewId === undefined) return sender.page.id;
    return typeof viewId === 'string' ? viewContext?.(viewId)?.owner : undefined;
  };

  /** The start of a navigation ends nothing: it may still be refused. */
  const endStreamsWith = (page: Page) => {
    // One listener per page is enough however many watches it opens, and the weak set does not
    // keep a page alive.
    if (watching.has(page)) return;
    watching.add(page);
    page.on('disconnected', () => dispatcher.closeOwner(page.id));
  };

  ipc.handle(REGISTRY_CHANNELS.call, async (sender, message) => {
    if (!isTrusted(sender)) return unauthorized;
    const request = readRequest(message);
    if (!request) return invalidArgs;
    const { viewId, ...call } = request;
    if (viewId === undefined) return dispatcher.call({ ...call, isFromPage: true });
    const context = viewContext?.(viewId);
    // Without isFromPage, an action at Ask is not taken as the user's own click.
    return context ? dispatcher.call(call, undefined, context.signal, context.caller) : unauthorized;
  });

  ipc.handle(REGISTRY_CHANNELS.watch, async (sender, message) => {
    if (!isTrusted(sender)) return unauthorized;
    const request = readRequest(message);
    const id = readWatchId(message);
    if (!request || !id) return invalidArgs;
    const { page } = sender;
    // Must come before the dispatcher is asked, so that a disconnect during a slow admission also
    // abandons the waiting watch.
    endStreamsWith(page);
    const { viewId, ...watch } = request;
    // Null stands for the page itself, undefined for a view that cannot be found, which the next
    // line refuses.
    const context = viewId === undefined ? null : viewContext?.(viewId);
    if (viewId !== undefined && !context) return unauthorized;
    const send = (event: StreamEvent) => {
      if (!page.isDestroyed) page.send(REGISTRY_CHANNELS.event, event);
    };
    return context
      ? dispatcher.watch(context.owner, { ...watch, id }, send, { caller: context.caller })
      : dispatcher.watch(page.id, { ...watch, id, isFromPage: true }, send);
  });

  ipc.handle(REGISTRY_CHANNELS.ack, (sender, message) => {
    const id = readWatchId(message);
    if (!id || !isTrusted(sender)) return;
    const { viewId, sequence, generation } = message as Record<string, unknown>;
    const owner = ownerOf(sender, viewId);
    if (owner === undefined || !isSafeInteger(sequence) || !isSafeInteger(generation)) return;
    dispatcher.acknowledge(owner, id, sequence, generation);
  });

  ipc.handle(REGISTRY_CHANNELS.unwatch, (sender, message) => {
    const id = readWatchId(message);
    if (!id || !isTrusted(sender)) return;
    const owner = ownerOf(sender, (message as Record<string, unknown>).viewId);
    if (owner !== undefined) dispatcher.unwatch(owner, id);
  });
}

/** The request without anything that does not belong to it, or null when it is malformed. */
function readRequest(message: unknown): BridgeRequest | null {
  if (!isObject(message)) return null;
  const { bridge, viewId, name, appId, args } = message;
  if (bridge !== 'platform' && bridge !== 'cap') return null;
  if (viewId !== undefined) {
    // A view cannot name an app: the app is that of its caller in viewContext.
    if (typeof viewId !== 'string' || viewId.length > MAX_VIEW_ID || appId !== undefined) return null;
  }
  if (typeof name !== 'string') return null;
  if (appId !== undefined && typeof appId !== 'string') return null;
  if (args !== undefined && (!isObject(args) || Array.isArray(args))) return null;
  // Copying known fields alone keeps a message from setting isFromPage or asksFirst, which the
  // dispatcher would believe.
  return {
    bridge,
    name,
    ...(viewId !== undefined && { viewId }),
    ...(appId !== undefined && { appId }),
    ...(args && { args }),
  };
}

function readWatchId(message: unknown): string | null {
  const id = isObject(message) ? message.id : undefined;
  // The page's ids are a UUID, a colon and a counter: 36 + 1 + 1 = 38 characters for the first,
  // well within 64.
  return typeof id === 'string' && id.length > 0 && id.length <= MAX_WATCH_ID ? id : null;
}

function isObject(value: unknown): value is Record<string, unknown> {
  return typeof value === 'object' && value !== null;
}

function isSafeInteger(value: unknown): value is number {
  return Number.isSafeInteger(value);
}

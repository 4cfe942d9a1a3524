/*
 * Manages the debugging sessions of all apps: who may open, use and close them, and when they end
 * by themselves. `open` enters a session in the map before it starts, and the session takes itself
 * out when it ends. `command` and `events` reach it through `#use`, which checks owner and access
 * each time and notes the use. A sweep on every change of access and at intervals ends those that
 * lost their access or were left idle.
 */
import type { AccessService } from '../../../../platform/access/index.ts';
import { callingApp, type EntryCaller, EntryError } from '../../../../platform/registry/index.ts';
import type { CapEntries } from '../../../../shared/sdk/index.ts';
import { mayUseBrowser, openAppTab, POLL_MS } from '../app-tab.ts';
import type { TabManager } from '../tab-manager.ts';
import { websiteUrl } from '../websites/website-recipe.ts';
import { debugCommand } from './debug-policy.ts';
import { DebugSession } from './debug-session.ts';

const MAX_SESSIONS = 8;
const IDLE_LIMIT_MS = 120_000;
const MAX_RESULT_BYTES = 1_000_000;
/** The engine may write a character as "\u003c". */
const MAX_ESCAPED_BYTES = 6;

type Args<Name extends keyof CapEntries> = CapEntries[Name]['args'];
type Result<Name extends keyof CapEntries> = CapEntries[Name]['result'];

interface OwnedSession {
  readonly session: DebugSession;
  readonly owner: string;
  readonly caller: EntryCaller;
  usedAt: number;
}

/** Raw debugging of pages by apps. Each session belongs to exactly the caller that opened it. */
export class DebugSessions {
  readonly #tabs: TabManager;
  readonly #access: AccessService;
  readonly #sessions = new Map<string, OwnedSession>();
  /**
   * Holds the listener and the timer, and also tells whether `close` was called: once it is
   * disposed, `#mayDebug` refuses everybody.
   */
  readonly #watch = new DisposableStack();

  constructor(tabs: TabManager, access: AccessService) {
    this.#tabs = tabs;
    this.#access = access;
    this.#watch.defer(access.onChange(() => this.#sweep()));
    this.#watch.adopt(setInterval(() => this.#sweep(), POLL_MS).unref(), clearInterval);
  }

  async open({ url }: Args<'browser.openSession'>, caller: EntryCaller): Promise<Result<'browser.openSession'>> {
    const owner = ownerKey(caller);
    const { href } = websiteUrl(url);
    if (!this.#mayDebug(caller)) throw new EntryError('unauthorized');
    if (this.#sessions.size >= MAX_SESSIONS) throw new EntryError('rate_limited');
    // The callback runs only when the session ends, and by then `session` is assigned.
    const session = new DebugSession(openAppTab(this.#tabs, `debug:${owner}`), () => this.#sessions.delete(session.id));
    // Entered before the start, so that a session still opening counts towards the limit and can
    // be ended by `reset` or a sweep.
    this.#sessions.set(session.id, { session, owner, caller, usedAt: Date.now() });
    try {
      await session.start(href);
      // Access may have been taken away during the start, so it is checked again before the id is
      // given out.
      this.#use(session.id, caller);
      return { sessionId: session.id };
    } catch (error) {
      // Closes the tab and frees the place of a session that did not start. It does nothing if the
      // session has already ended.
      session.end();
      if (error instanceof EntryError) throw error;
      throw new EntryError('unavailable', 'Could not open the browser debugging session.');
    }
  }

  async command(args: Args<'browser.cdp'>, caller: EntryCaller): Promise<Result<'browser.cdp'>> {
    const { sessionId, method, params = {}, targetSessionId } = args;
    const session = this.#use(sessionId, caller);
    debugCommand(method, params);
    const text = await session.send(method, params, targetSessionId);
    // The command may have run for seconds. A caller who lost access meanwhile gets no result, and
    // the idle time counts from the answer.
    this.#use(sessionId, caller);
    return { result: readResult(text) };
  }

  events({ sessionId, after, limit }: Args<'browser.events'>, caller: EntryCaller): Result<'browser.events'> {
    return this.#use(sessionId, caller).events.read(after, limit);
  }

  closeSession(sessionId: string, caller: EntryCaller): Result<'browser.closeSession'> {
    const owned = this.#sessions.get(sessionId);
    // Access is not asked for, unlike in `#use`, so that an app without it can still close. An
    // unknown id counts as closed.
    if (owned && owned.owner !== ownerKey(caller)) throw new EntryError('unauthorized');
    owned?.session.end();
    return {};
  }

  /** Ends every session. */
  reset(): void {
    // Each `end` deletes its entry during the loop, which a `Map` allows.
    for (const { session } of this.#sessions.values()) session.end();
  }

  /** From now on everything is refused. */
  close(): void {
    // Comes first, so that no sweep or new session can follow the reset.
    this.#watch.dispose();
    this.reset();
  }

  #use(sessionId: string, caller: EntryCaller): DebugSession {
    const owned = this.#sessions.get(sessionId);
    if (!owned) {
      const text = 'This browser session is no longer active. Open a new browser session in this run and retry.';
      throw new EntryError('unavailable', text);
    }
    if (owned.owner !== ownerKey(caller)) {
      const text = 'This browser session belongs to another app or run. Open a session in this run.';
      throw new EntryError('unauthorized', text);
    }
    // Calls with the same owner key may come from different caller objects, so both this one and
    // the opener must still have access.
    if (!this.#mayDebug(caller) || !this.#mayDebug(owned.caller)) {
      owned.session.end();
      throw new EntryError('unauthorized');
    }
    owned.usedAt = Date.now();
    return owned.session;
  }

  #sweep(): void {
    for (const { session, caller, usedAt } of this.#sessions.values()) {
      // Sessions of a run are exempt, however long they are unused. For others, exactly 120,000 ms
      // is not yet too long.
      const isIdle = !belongsToRun(caller) && Date.now() - usedAt > IDLE_LIMIT_MS;
      if (isIdle || !this.#mayDebug(caller)) session.end();
    }
  }

  #mayDebug(caller: EntryCaller): boolean {
    return !this.#watch.disposed && mayUseBrowser(this.#access, caller, 'browser.debug');
  }
}

function readResult(text: Uint8Array[]): Record<string, unknown> {
  // The raw size only rules out the hopeless: up to six million bytes are parsed, as the text may
  // shrink to a sixth. The limit proper applies to the result written anew.
  const size = text.reduce((sum, { length }) => sum + length, 0);
  // To read all of a large page only to refuse it would hold up the program.
  const result = size <= MAX_RESULT_BYTES * MAX_ESCAPED_BYTES && JSON.parse(Buffer.concat(text).toString()).result;
  if (!result || Buffer.byteLength(JSON.stringify(result)) > MAX_RESULT_BYTES) {
    throw new EntryError('unavailable', 'CDP output exceeds 1 MB. Request a smaller result.');
  }
  return result;
}

/** The same for every call of one run, or of one screen of an app. */
function ownerKey(caller: EntryCaller): string {
  const appId = callingApp(caller);
  // Not every kind of caller has these fields. A missing one counts as empty, so a call without a
  // run never matches one with a run.
  const { definitionRevision = '', runId = '' } = caller as { definitionRevision?: string; runId?: string };
  return [appId, caller.kind, definitionRevision, runId].join(':');
}

/** Then the session ends with the run. */
function belongsToRun(caller: EntryCaller): boolean {
  return 'runId' in caller && Boolean(caller.runId);
}

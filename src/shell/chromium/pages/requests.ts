import type { Protocol as Devtools } from 'devtools-protocol';
import type { Protocol, ProtocolEvent, Target } from '../contract.ts';
import { sessionSender } from '../engine/protocol.ts';
import type { Dialogs } from './dialogs.ts';
import type { Downloads } from './downloads.ts';
import { FrameQueue } from './frame-queue.ts';
import { Logins } from './logins.ts';
import type { Navigation } from './navigation.ts';
import type { Questions } from './questions.ts';
import { AWAY_URL, fromEngine, privateOrigin, privateScheme } from './schemes.ts';
import type { ChromiumSession } from './session.ts';

type Held = Devtools.Fetch.RequestPausedEvent;

export interface RequestsParts {
  protocol: Protocol;
  /** Nothing is answered before it is prepared. */
  target: Promise<Target>;
  session: ChromiumSession;
  navigation: Navigation;
  dialogs: Dialogs;
  downloads: Downloads;
  questions: Questions;
  /** The page is the program's own. */
  hasBridge: boolean;
}

/** What a page may load. The engine holds a request until it has an answer from here. */
export class Requests {
  readonly #parts: RequestsParts;
  readonly #logins: Logins;
  /** The origin of the main document, where it is a private one. */
  #ownOrigin = '';
  #frames = this.#queueFrames();
  #hasEnded = false;

  constructor(parts: RequestsParts) {
    this.#parts = parts;
    this.#logins = new Logins(parts.questions);
  }

  /** An event of the page's session or of that of one of its frames or workers. */
  handle({ method, params }: ProtocolEvent, sessionId: string, type: string): void {
    if (method === 'Fetch.requestPaused') this.#answer(params, sessionId, type).catch(() => {}); // given up by the page
    if (method === 'Fetch.authRequired') this.#logIn(params, sessionId).catch(() => {}); // as above
  }

  /** What is under a private scheme is for the program, which opens it, and for the pages that come from there. */
  reaches(url: string): boolean {
    return privateScheme(url) === null || this.#ownOrigin !== '';
  }

  end(): void {
    this.#hasEnded = true;
  }

  async #answer(held: Held, sessionId: string, type: string): Promise<void> {
    const { requestId, request, resourceType, frameId, redirectedRequestId } = held;
    const send = sessionSender(this.#parts.protocol, sessionId);
    const refuse = (errorReason: Devtools.Network.ErrorReason) => send('Fetch.failRequest', { requestId, errorReason });
    // One that outlives its page would go on unwatched, so there is none where the program watches more than documents.
    if (type === 'service_worker') return refuse('AccessDenied');

    const { target, session, navigation } = this.#parts;
    const url = fromEngine(request.url);
    const isMainDocument = resourceType === 'Document' && frameId === (await target).targetId;
    const isOwnGoal = isMainDocument && !redirectedRequestId && navigation.isOwnGoal(request.url);
    if (!isOwnGoal && !this.reaches(url)) return refuse('AddressUnreachable');
    if (resourceType === 'Document' && !(await this.#mayGo(held, isMainDocument))) return refuse('Aborted');
    if (isMainDocument) await this.#enter(request.url);
    const asked = { ...request, url, resourceType, pageOrigin: this.#ownOrigin };
    if (!session.allows(asked)) return refuse('BlockedByClient');
    if (resourceType === 'Document' && !isMainDocument) {
      await this.#frames.turn();
      if (this.#hasEnded) return; // a page on its way out opens no more
    }
    if (privateScheme(url) === null) return send('Fetch.continueRequest', { requestId });
    const response = await session.serve(asked).catch(() => null);
    return response ? send('Fetch.fulfillRequest', { requestId, ...response }) : refuse('AddressUnreachable');
  }

  /** Whether a frame may leave its document for this one. Asks the page, the user and the program. */
  async #mayGo(held: Held, isMainDocument: boolean): Promise<boolean> {
    const { navigation, dialogs, downloads } = this.#parts;
    const { request, frameId, networkId, redirectedRequestId } = held;
    if (isMainDocument && navigation.isOwnGoal(request.url)) downloads.allowOne();
    const isRepeated = isMainDocument && request.method === 'POST' && navigation.isReload(request.url);
    const stays =
      (isMainDocument && request.url === AWAY_URL) ||
      !(await dialogs.mayLeave(frameId, isMainDocument)) ||
      (isRepeated && !(await dialogs.maySendAgain(frameId)));
    if (!stays) return navigation.mayGo(frameId, request.url, Boolean(redirectedRequestId));
    await navigation.stay(frameId, networkId);
    return false;
  }

  /** The next main document is on its way. */
  async #enter(engineUrl: string): Promise<void> {
    const { protocol, session, hasBridge } = this.#parts;
    const url = fromEngine(engineUrl);
    this.#frames = this.#queueFrames(); // nothing waits for those of the page before
    this.#ownOrigin = privateScheme(url) === null ? '' : privateOrigin(url);
    if (!hasBridge || session.isCutOff) return;
    // The program's own pages may write to the clipboard, as every page of a browser may after a click.
    const copying = { permission: { name: 'clipboard-write' }, origin: new URL(engineUrl).origin };
    await protocol.send('Browser.setPermission', { ...copying, setting: 'granted' }).catch(() => {}); // not worth a page
  }

  async #logIn(asked: Devtools.Fetch.AuthRequiredEvent, sessionId: string): Promise<void> {
    const { protocol, target, questions } = this.#parts;
    const { requestId, frameId, request } = asked;
    const { authChallengeResponse, isMissed } = await this.#logins.answer(asked);
    const isMainFrame = frameId === (await target).targetId;
    if (isMissed && isMainFrame && request.method === 'GET') questions.missedUrl = request.url;
    await protocol.send('Fetch.continueWithAuth', { requestId, authChallengeResponse }, sessionId);
  }

  #queueFrames(): FrameQueue {
    return new FrameQueue(() => this.#parts.protocol.send('Browser.getVersion'));
  }
}

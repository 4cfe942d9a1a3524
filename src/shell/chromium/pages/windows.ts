import type { Emitter } from '../../emitter.ts';
import type { PageEvents, View } from '../../types.ts';
import type { NewWindow, PagePlace, ProtocolEvent } from '../contract.ts';
import { openExternal } from '../desktop/external.ts';
import type { Questions } from './questions.ts';
import type { Requests } from './requests.ts';
import { fromEngine } from './schemes.ts';
import type { ChromiumSession } from './session.ts';

/** For so long, the engine says that the user has touched a page just now. */
const TOUCH_MS = 5_000;

export interface WindowsParts {
  events: Emitter<PageEvents>;
  questions: Questions;
  /** Null for the program's own pages. They are trusted, and what they open never becomes a view. */
  openView: ((place: PagePlace) => View) | null;
  requests: Requests;
  session: ChromiumSession;
}

/** What a page opens beside itself. A site opens one window for each touch of the user, as in any browser. */
export class Windows {
  readonly #parts: WindowsParts;
  /** When the user has last clicked in a way that opens a link beside the page. */
  #clickedBeside = Number.NEGATIVE_INFINITY;
  /** Windows that the user has asked for and that the engine has not offered yet. */
  #asked = 0;
  #lastMail = Number.NEGATIVE_INFINITY;

  constructor(parts: WindowsParts) {
    this.#parts = parts;
  }

  /** Comes before the event of the link. By then the engine has spent the touch. */
  noteClick(): void {
    this.#clickedBeside = performance.now();
  }

  /** An event of the page's session or of that of one of its frames. */
  handle({ method, params }: ProtocolEvent): void {
    let isAsked: boolean;
    if (method === 'Page.windowOpen') isAsked = params.userGesture;
    else if (method === 'Page.frameRequestedNavigation' && /^new(Tab|Window)$/.test(params.disposition)) {
      isAsked = performance.now() - this.#clickedBeside < TOUCH_MS;
    } else return;
    if (isAsked) this.#asked++;
    this.#clickedBeside = Number.NEGATIVE_INFINITY;
  }

  /** Of all that other programs could do for a site, this alone is harmless. One touch of the user begins one mail. */
  async writeMail(url: string): Promise<void> {
    const { questions, session } = this.#parts;
    if (!url.startsWith('mailto:') || session.isCutOff || !questions.isSeen) return;
    if (performance.now() - this.#lastMail < TOUCH_MS) return;
    this.#lastMail = performance.now();
    await openExternal(url);
  }

  async offer(window: NewWindow): Promise<void> {
    const isAsked = this.#asked > 0;
    if (isAsked) this.#asked--;
    const { openView, questions, requests, session } = this.#parts;
    if (session.isCutOff) return window.place.close();
    const url = openView && isAsked ? await window.address(questions.isSeen) : openView ? null : window.url;
    let isTaken = false;
    if (openView && url?.startsWith('mailto:')) await this.writeMail(url);
    else if (url && requests.reaches(fromEngine(url))) isTaken = this.#tell(window, url);
    if (!isTaken) await window.place.close();
  }

  #tell({ disposition, place }: NewWindow, url: string): boolean {
    const { events, openView } = this.#parts;
    let view: View | null = null;
    let isOver = false;
    const take = () => {
      if (isOver || !openView) throw new Error('this window cannot be taken');
      view ??= openView(place);
      return view;
    };
    events.emit('windowRequested', { url: fromEngine(url), disposition, take });
    isOver = true;
    return view !== null;
  }
}

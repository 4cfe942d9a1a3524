import type { Emitter } from '../../emitter.ts';
import type { PageEvents, View } from '../../types.ts';
import type { NewWindow, PagePlace, ProtocolEvent } from '../contract.ts';
import type { Questions } from './questions.ts';
import { fromEngine } from './schemes.ts';

/** For so long, the engine says that the user has touched a page just now. */
export const TOUCH_MS = 5_000;

export interface WindowsParts {
  events: Emitter<PageEvents>;
  questions: Questions;
  /** Null for the program's own pages. They are trusted, and what they open never becomes a view. */
  openView: ((place: PagePlace) => View) | null;
  /** Whether the page may open this address at all. */
  reaches(url: string): boolean;
  writeMail(url: string): Promise<void>;
}

/** What a page opens beside itself. A site opens one window for each touch of the user, as in any browser. */
export class Windows {
  readonly #parts: WindowsParts;
  /** When the user has last clicked in a way that opens a link beside the page. */
  #clickedBeside = Number.NEGATIVE_INFINITY;
  /** Windows that the user has asked for and that the engine has not offered yet. */
  #asked = 0;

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

  async offer(window: NewWindow): Promise<void> {
    const isAsked = this.#asked > 0;
    if (isAsked) this.#asked--;
    const { openView, questions, reaches, writeMail } = this.#parts;
    const url = openView && isAsked ? await window.address(questions.isSeen) : openView ? null : window.url;
    let isTaken = false;
    if (openView && url?.startsWith('mailto:')) await writeMail(url);
    else if (url && reaches(fromEngine(url))) isTaken = this.#tell(window, url);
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

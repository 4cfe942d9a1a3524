import { setTimeout as sleep } from 'node:timers/promises';
import type { Protocol as Devtools } from 'devtools-protocol';
import { endsWithin } from '../../../shared/ends-within.ts';
import { LEAVE_QUESTION } from '../../../shared/leave-question.ts';
import type { DialogAnswer, PageBox, PagePlace, Protocol, ProtocolEvent } from '../contract.ts';
import { sessionSender } from '../engine/protocol.ts';
import { PRINT_QUESTION, PRINT_QUESTION_OF_USER } from './printing.ts';
import { type Questions, siteName } from './questions.ts';
import { fromEngine } from './schemes.ts';

/** A client of the debugger that answers the dialogs of an unseen page has this long. */
const CLIENT_LIMIT_MS = 1_000;
const END_LIMIT_MS = 1_000;
/** By itself, a page prints no more often within the time: the engine's print window lies over the whole program. */
const MAX_PRINTS = 3;
const PRINTS_MS = 60_000;

type Dialog = Devtools.Page.JavascriptDialogOpeningEvent;

export interface DialogsParts {
  protocol: Protocol;
  place: PagePlace;
  /** Of the page. */
  sessionId: string;
  questions: Questions;
  mayPrint: boolean;
  /** Whoever hears of the dialogs may answer them. */
  client: { hearsDialogs: boolean };
}

/**
 * What a page asks with `alert`, `confirm` and `prompt`, and when it holds something unsaved. It stands still until
 * somebody has answered. While nobody sees it, nobody is asked, and it goes on at once.
 */
export class Dialogs {
  readonly #parts: DialogsParts;
  #open: { dialog: Dialog; closed: AbortController } | null = null;
  /** Of the document that is shown. */
  #count = 0;
  #hasAsked = false;
  #isSilenced = false;
  /** When it has printed lately, whatever document it shows. */
  #prints: number[] = [];
  /** The engine lets go a frame that holds something unsaved. Its next request waits for the user instead. */
  #unsaved: Dialog | null = null;

  constructor(parts: DialogsParts) {
    this.#parts = parts;
  }

  /** An event of the page's session. */
  handle({ method, params }: ProtocolEvent): void {
    if (method === 'Page.frameNavigated' && !params.frame.parentId) this.#forget();
    if (method === 'Page.javascriptDialogClosed') this.#close();
    if (method !== 'Page.javascriptDialogOpening') return;
    this.#hasAsked = true;
    if (params.type === 'beforeunload') this.#unsaved = params;
    else this.#answer(params).catch(() => {}); // the page is gone
  }

  /**
   * Stops a page that is about to be removed, if it has asked anything. One that opened a dialog during its removal would
   * take the whole window along.
   */
  async endAll(): Promise<void> {
    if (!this.#hasAsked) return;
    const { protocol, sessionId } = this.#parts;
    const send = sessionSender(protocol, sessionId);
    const answer = () => send('Page.handleJavaScriptDialog', { accept: false }).catch(() => {});
    const { promise: crashed, resolve: tellCrash } = Promise.withResolvers<void>();
    const undo = protocol.listen(sessionId, ({ method }) => {
      if (method === 'Page.javascriptDialogOpening') void answer();
      if (method === 'Inspector.targetCrashed') tellCrash();
    });
    const ended = [
      answer(),
      send('Runtime.terminateExecution').catch(() => {}), // what runs now
      send('Emulation.setScriptExecutionDisabled', { value: true }).catch(() => {}), // and what would come
    ];
    if (!(await endsWithin(END_LIMIT_MS, Promise.all(ended)))) {
      send('Inspector.enable').catch(() => {}); // to hear of it
      send('Page.crash').catch(() => {}); // a loop of dialogs goes on in spite of all that
      await endsWithin(END_LIMIT_MS, crashed);
    }
    undo();
  }

  /** Whether the page has said that it holds something unsaved since anybody last asked. */
  takeUnsaved(): boolean {
    const isUnsaved = this.#unsaved !== null;
    this.#unsaved = null;
    return isUnsaved;
  }

  /** Whether a frame may leave its document. */
  async mayLeave(frameId: string, isMainFrame: boolean): Promise<boolean> {
    const unsaved = this.#unsaved;
    if (!unsaved || !(isMainFrame || unsaved.frameId === frameId)) return true;
    this.#unsaved = null;
    return this.#mayGoOn(frameId, LEAVE_QUESTION);
  }

  /** Whether the form whose answer is shown may be sent once more, to load that answer again. */
  maySendAgain(frameId: string): Promise<boolean> {
    return this.#mayGoOn(frameId, {
      title: 'Send the form again?',
      message: 'This page answers a form. Loading it again repeats what you did there, such as a purchase.',
      buttons: ['Cancel', 'Send again'],
    });
  }

  /** A page that nobody sees goes on at once. */
  async #mayGoOn(frameId: string, texts: Pick<PageBox, 'title' | 'message' | 'buttons'>): Promise<boolean> {
    const { questions } = this.#parts;
    if (!questions.isSeen) return true;
    const answer = await questions.askOnTheWay(frameId, { kind: 'warning', ...texts, defaultId: 1, cancelId: 0 });
    return answer?.button === 1;
  }

  async #answer(dialog: Dialog): Promise<void> {
    const { protocol, sessionId, place, questions } = this.#parts;
    const closed = new AbortController();
    this.#open = { dialog, closed };
    let answer: DialogAnswer;
    if (dialog.message === PRINT_QUESTION_OF_USER) answer = { accept: questions.isSeen && this.#parts.mayPrint };
    else if (dialog.message === PRINT_QUESTION) answer = { accept: this.#mayPrintAgain() };
    else if (questions.isSeen && !this.#isSilenced) answer = await this.#ask(dialog, closed.signal);
    else answer = await this.#dismiss(dialog, closed.signal);
    // Somebody else may have answered, and another dialog may be open by now.
    if (this.#open?.dialog !== dialog) return;
    await protocol.send('Page.handleJavaScriptDialog', answer, sessionId).catch(() => place.answerDialog(answer)); // the page waits for the answer, and the next one for the page
  }

  #mayPrintAgain(): boolean {
    const { questions, mayPrint } = this.#parts;
    const now = performance.now();
    this.#prints = this.#prints.filter((it) => now - it < PRINTS_MS);
    if (!questions.isSeen || !mayPrint || this.#prints.length === MAX_PRINTS) return false;
    this.#prints.push(now);
    return true;
  }

  async #dismiss({ type }: Dialog, closed: AbortSignal): Promise<DialogAnswer> {
    const isAlert = type === 'alert';
    const { client } = this.#parts;
    if (!isAlert && client.hearsDialogs) {
      // One that lets a dialog pass would do so again, and a page that asks on and on must get on.
      client.hearsDialogs = await sleep(CLIENT_LIMIT_MS, false, { signal: closed }).catch(() => true);
    }
    return { accept: isAlert };
  }

  async #ask({ type, url, message, defaultPrompt = '' }: Dialog, closed: AbortSignal): Promise<DialogAnswer> {
    const isAlert = type === 'alert';
    const fields: PageBox['fields'] = [];
    if (type === 'prompt') fields.push({ name: 'text', type: 'text', label: '', value: defaultPrompt });
    if (++this.#count > 1) fields.push({ name: 'stop', type: 'checkbox', label: 'Do not let this page ask again' });
    const box: PageBox = {
      kind: isAlert ? 'info' : 'question',
      title: `${siteName(fromEngine(url))} says`,
      message,
      fields,
      buttons: isAlert ? ['OK'] : ['Cancel', 'OK'],
      defaultId: isAlert ? 0 : 1,
      cancelId: 0,
    };
    const { button, values } = await this.#parts.questions.ask(box, closed);
    if (values.stop) this.#isSilenced = true;
    const accept = button === box.defaultId;
    return { accept, ...(type === 'prompt' && accept && { promptText: String(values.text) }) };
  }

  /** Another document has taken the place of the one that asked. */
  #forget(): void {
    this.#count = 0;
    this.#hasAsked = false;
    this.#isSilenced = false;
    this.#unsaved = null;
  }

  #close(): void {
    this.#open?.closed.abort();
    this.#open = null;
  }
}

import { LEAVE_QUESTION } from '../../../shared/leave-question.ts';
import type { AppWindow, Boxes } from '../../../shell/types.ts';
import type { AccessPrompt } from '../../ingress/ipc/index.ts';

export type NativeUiResponseKey =
  'quitDuringFill' | 'passkeyAccount' | 'remoteAccessEnable' | 'remoteAccessPairing' | 'accessAction';

const PAIRED_PHONE_ACCESS =
  'A paired iPhone acts as you. It can open your installed apps, see and cancel their runs, answer approvals and questions, and change app Access. Apps still follow their Access settings. To stop access, remove the iPhone in Settings. Removal does not cancel accepted runs or pause schedules.';

/** So many refusals within the time, and the app is refused by itself: one question after the other would lock the user out. */
const MAX_REFUSALS = 3;
const REFUSALS_MS = 60_000;

/**
 * The one way in which the program asks the user through boxes of its own, apart from any page.
 * In test mode no box opens: every question takes its programmed answer.
 */
export class NativeUi {
  readonly #boxes: Boxes;
  readonly #autoConfirm: boolean;
  readonly #responses = new Map<NativeUiResponseKey, unknown>();
  readonly #externalOpens: string[] = [];
  /** What the user has refused lately, by app. */
  readonly #refusals = new Map<string, { count: number; full: AbortController }>();
  #isTestMode = false;

  /** `autoConfirm` spares a driven development run the clicks that let a phone in. */
  constructor(boxes: Boxes, options: { autoConfirm: boolean }) {
    this.#boxes = boxes;
    this.#autoConfirm = options.autoConfirm;
  }

  /** True to stop the fill and quit. No page is served until the answer. */
  async confirmQuitDuringFill(window: AppWindow): Promise<boolean> {
    if (this.#isTestMode) return this.#response('quitDuringFill') === 'quit';
    const answer = await this.#boxes.ask(window, {
      kind: 'warning',
      title: 'Fill in progress',
      message: 'A fill is in progress.',
      detail: 'Cancel and quit?',
      buttons: ['Keep filling', 'Cancel and quit'],
      defaultId: 0,
      cancelId: 0,
      blocking: true,
    });
    return answer === 1;
  }

  /** True to close the window although a page holds something unsaved. */
  async confirmLeave(window: AppWindow): Promise<boolean> {
    return (
      (await this.#boxes.ask(window, {
        kind: 'warning',
        ...LEAVE_QUESTION,
        title: 'Close the window?',
        defaultId: 1,
        cancelId: 0,
      })) === 1
    );
  }

  /** The index of the chosen label, or -1. No page is served until the answer. */
  async selectPasskeyAccount(labels: readonly string[], relyingPartyId: string): Promise<number> {
    if (this.#isTestMode) {
      const response = this.#response('passkeyAccount') ?? 'cancel';
      return response === 'cancel' ? -1 : Number(response);
    }
    const answer = await this.#boxes.ask(null, {
      kind: 'question',
      title: 'Choose a passkey',
      message: `Sign in to ${relyingPartyId}`,
      detail: 'Select which passkey to use.',
      buttons: [...labels, 'Cancel'],
      defaultId: 0,
      cancelId: labels.length,
      blocking: true,
    });
    return answer < labels.length ? answer : -1;
  }

  async confirmRemoteAccessEnable(window: AppWindow | null): Promise<boolean> {
    if (this.#isTestMode) return this.#response('remoteAccessEnable') === 'enable';
    if (this.#autoConfirm) return true;
    const answer = await this.#boxes.ask(window, {
      kind: 'question',
      title: 'Remote access',
      message: 'Let an iPhone you pair reach this Zivra?',
      detail:
        'A paired iPhone can use your installed apps through this Zivra, only while Zivra is open and this computer is awake. The iPhone app connects only while it is open on screen. Desktop keeps the data and runs the work.',
      buttons: ['Cancel', 'Turn on'],
      defaultId: 0,
      cancelId: 0,
    });
    return answer === 1;
  }

  /** `fingerprint` is what main itself holds of the phone's key, never what a page says. */
  async confirmRemoteAccessPairing(
    window: AppWindow | null,
    prompt: { fingerprint: string },
    signal: AbortSignal,
  ): Promise<boolean> {
    if (this.#isTestMode) return !signal.aborted && this.#response('remoteAccessPairing') === 'approve';
    if (this.#autoConfirm) return !signal.aborted;
    const answer = await this.#boxes.ask(window, {
      kind: 'warning',
      title: 'Approve iPhone',
      message: 'Approve this iPhone for remote access?',
      detail: [
        'Key fingerprint:',
        prompt.fingerprint,
        '',
        PAIRED_PHONE_ACCESS,
        '',
        'Approve only if your iPhone shows the same fingerprint.',
      ].join('\n'),
      buttons: ['Deny', 'Approve'],
      defaultId: 0,
      cancelId: 0,
      signal,
    });
    return !signal.aborted && answer === 1;
  }

  async confirmAccessAction(
    window: AppWindow | null,
    prompt: Pick<AccessPrompt, 'appId' | 'appName' | 'actionLabel'> & { connectionName?: string },
    signal: AbortSignal,
  ): Promise<boolean> {
    if (this.#isTestMode) return !signal.aborted && this.#response('accessAction') === 'allow';
    const { appId } = prompt;
    const refusals = this.#refusals.get(appId) ?? { count: 0, full: new AbortController() };
    this.#refusals.set(appId, refusals);
    const ended = AbortSignal.any([signal, refusals.full.signal]);
    if (ended.aborted) return false;
    const answer = await this.#boxes.ask(window, {
      kind: 'question',
      title: 'Allow access?',
      message: `Let ${prompt.appName} ${prompt.actionLabel.toLowerCase()}?`,
      ...(prompt.connectionName && { detail: `Connection: ${prompt.connectionName}` }),
      buttons: ['Deny', 'Allow'],
      defaultId: 0,
      cancelId: 0,
      signal: ended,
    });
    if (ended.aborted || answer === 1) return !ended.aborted;
    if (++refusals.count === 1) setTimeout(() => this.#refusals.delete(appId), REFUSALS_MS).unref();
    if (refusals.count === MAX_REFUSALS) refusals.full.abort();
    return false;
  }

  // ---- Test mode

  setNativeUiTestMode(on: boolean): void {
    this.#isTestMode = on;
  }

  setNativeUiResponse(key: NativeUiResponseKey, value: unknown): void {
    this.#responses.set(key, value);
  }

  resetNativeUiResponses(): void {
    this.#responses.clear();
  }

  /** Takes the address that test mode does not open. */
  recordExternalOpen(url: string): void {
    this.#externalOpens.push(url);
  }

  externalOpens(): string[] {
    return [...this.#externalOpens];
  }

  forgetExternalOpens(): void {
    this.#externalOpens.length = 0;
  }

  #response(key: NativeUiResponseKey): unknown {
    return this.#responses.get(key);
  }
}

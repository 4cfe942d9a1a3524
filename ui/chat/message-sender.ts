import { MESSAGE_LIMIT_BYTES } from '../../src/shared/size-limits.ts';
import { failureText } from '../bridge/failure-text.ts';

export interface SendStatus {
  sending: boolean;
  /** Empty when nothing went wrong. */
  error: string;
}

export const IDLE: SendStatus = { sending: false, error: '' };

type Send = (text: string, requestKey: string) => Promise<void>;

/** Sends the messages of one chat, one at a time. Trying the same text again cannot send it twice. */
export class MessageSender {
  readonly #send: Send;
  readonly #report: (status: SendStatus) => void;
  #sending = false;
  /** The last text that did not get through, with the key it was sent under. */
  #retry: { text: string; requestKey: string } | null = null;

  constructor(send: Send, report: (status: SendStatus) => void) {
    this.#send = send;
    this.#report = report;
  }

  async submit(typed: string): Promise<'sent' | 'failed' | 'skipped'> {
    const text = typed.trim();
    if (!text || this.#sending) return 'skipped';
    if (new TextEncoder().encode(text).length > MESSAGE_LIMIT_BYTES) {
      this.#report({ sending: false, error: 'This message is too long. Shorten it, then send.' });
      return 'failed';
    }
    if (this.#retry?.text !== text) this.#retry = { text, requestKey: crypto.randomUUID() };
    this.#sending = true;
    this.#report({ sending: true, error: '' });
    try {
      await this.#send(text, this.#retry.requestKey);
      this.#retry = null;
      this.#report(IDLE);
      return 'sent';
    } catch (error) {
      this.#report({ sending: false, error: failureText(error, 'The message was not sent. Try again.') });
      return 'failed';
    } finally {
      this.#sending = false;
    }
  }
}

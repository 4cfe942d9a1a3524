import { EntryError } from '../../../platform/registry/index.ts';

const WINDOW_MS = 60_000;
const MAX_OF_ALL = 30;
const MAX_OF_ONE = 5;
const MAX_TITLE = { length: 160, bytes: 256 };
const MAX_BODY = { length: 2_000, bytes: 8_192 };

export interface Alert {
  appId: string;
  title: string;
  body: string;
  silent: boolean;
}

export interface DesktopNotificationPort {
  supported(): boolean;
  /** Throws when the alert cannot be submitted. */
  show(alert: Alert): void;
  close(): void;
}

/** Shows plain-text alerts of apps, a few a minute. */
export class Notifications {
  readonly #port: DesktopNotificationPort;
  readonly #now: () => number;
  #attempts: { appId: string; time: number }[] = [];
  #isClosed = false;

  constructor(port: DesktopNotificationPort, now: () => number = () => performance.now()) {
    this.#port = port;
    this.#now = now;
  }

  show(appId: string, { title, body, silent = true }: { title: string; body: string; silent?: boolean }) {
    if (this.#isClosed) throw new EntryError('unavailable', 'Desktop notifications are closed.');
    if (
      !title.trim() ||
      /[\r\n\0]/.test(title) ||
      body.includes('\0') ||
      isLong(title, MAX_TITLE) ||
      isLong(body, MAX_BODY)
    ) {
      throw new EntryError('invalid_args', 'Use a short single-line title and plain notification text.');
    }
    if (!this.#isSupported()) throw new EntryError('unavailable', 'Desktop notifications are not supported.');
    this.#admit(appId);
    try {
      this.#port.show({ appId, title, body, silent });
    } catch {
      throw new EntryError('unavailable', 'The desktop notification could not be submitted.');
    }
    return { submitted: true } as const;
  }

  reset(): void {
    this.#attempts = [];
  }

  close(): void {
    this.#isClosed = true;
    this.reset();
    this.#port.close();
  }

  #isSupported(): boolean {
    try {
      return this.#port.supported();
    } catch {
      throw new EntryError('unavailable', 'Desktop notifications could not be checked.');
    }
  }

  /** An alert that then cannot be submitted counts, too. */
  #admit(appId: string): void {
    const time = this.#now();
    this.#attempts = this.#attempts.filter((it) => time - it.time < WINDOW_MS);
    const own = this.#attempts.filter((it) => it.appId === appId);
    if (this.#attempts.length >= MAX_OF_ALL || own.length >= MAX_OF_ONE) {
      throw new EntryError('rate_limited', 'Desktop notification limit reached. Try again in one minute.');
    }
    this.#attempts.push({ appId, time });
  }
}

function isLong(text: string, { length, bytes }: { length: number; bytes: number }): boolean {
  return text.length > length || Buffer.byteLength(text) > bytes;
}

import { setImmediate } from 'node:timers/promises';
import {
  MaskedImagePolicy,
  redactJsonText,
  redactJsonTextInSteps,
  restoreJsonText,
} from '../../../../platform/tool-base/index.ts';
import { PII_TOKENS } from '../../../../shared/pii-token.ts';
import { isPlainObject } from '../../../../shared/plain-object.ts';
import type { ToolkitMessage } from '../toolkit/toolkit.ts';
import type { ContentRedactor } from './content-redactor.ts';
import { GluedValues } from './glued-values.ts';
import { redactedCopier } from './redacted-copy.ts';
import { redactedMessage } from './redacted-message.ts';

/** Puts placeholders in the place of the user's own values, and the values back. */
export interface PiiRedactor {
  redact(text: string): string;
  restore(text: string): string;
}

/** How long redaction may hold up the program before others have their turn. */
const TURN_MS = 5;
/** A text that may take longer than a turn. */
const LONG_TEXT = 2 ** 15;

/** Lets the model see the user's own values only as placeholders, and of images only masked ones. */
export class ProfilePiiContentRedactor implements ContentRedactor {
  readonly #pii: PiiRedactor;
  readonly #images: MaskedImagePolicy;
  readonly #glued = new GluedValues();
  readonly #redact = (text: string) => redactJsonText(text, (it) => this.name(it));
  #previous: Promise<unknown> = Promise.resolve();
  #turnEnds = 0;

  constructor(pii: PiiRedactor, imagePolicy = new MaskedImagePolicy()) {
    this.#pii = pii;
    this.#images = imagePolicy;
  }

  name(value: string): string {
    return this.#pii.redact(this.#glued.hide(value, this.#pii));
  }

  async text(value: string): Promise<string> {
    return this.name(value);
  }

  message(value: ToolkitMessage): Promise<ToolkitMessage> {
    return this.#inTurn((text) => redactedMessage(value, this.#copier(text), redactedCopier({ text })));
  }

  value<T>(value: T): Promise<T> {
    return this.#inTurn((text) => this.#copier(text)(value));
  }

  async restoreValue<T>(value: T, isAllowed?: (token: string) => boolean): Promise<T> {
    const restore = (text: string): string =>
      isAllowed
        ? text.replace(PII_TOKENS, (token) => (isAllowed(token) ? this.#pii.restore(token) : token))
        : this.#pii.restore(text);
    return restored(value, (text) => {
      this.#glued.note(text, this.#pii);
      return restoreJsonText(text, restore);
    }) as T;
  }

  #copier(text: (text: string) => string) {
    return redactedCopier({ text, image: (image) => this.#images.verify(image) });
  }

  /** A whole history comes at once, before every request to the model. */
  #inTurn<T>(work: (redact: (text: string) => string) => T): Promise<T> {
    const done = this.#previous.then(async () => {
      if (performance.now() > this.#turnEnds) await this.#nextTurn();
      const long = new Map<string, string>();
      const result = work((text) => {
        if (text.length < LONG_TEXT) return this.#redact(text);
        long.set(text, '');
        return '';
      });
      if (long.size === 0) return result;
      for (const text of long.keys()) long.set(text, await this.#redactLong(text));
      return work((text) => long.get(text) ?? this.#redact(text));
    });
    this.#previous = done.catch(() => {});
    return done;
  }

  async #redactLong(text: string): Promise<string> {
    const steps = redactJsonTextInSteps(text, (it) => this.name(it));
    for (;;) {
      const { done, value } = steps.next();
      if (done) return value;
      if (performance.now() > this.#turnEnds) await this.#nextTurn();
    }
  }

  async #nextTurn(): Promise<void> {
    await setImmediate();
    this.#turnEnds = performance.now() + TURN_MS;
  }
}

/** Arguments are JSON, so texts stand only in lists and plain objects. */
function restored(value: unknown, restore: (text: string) => string): unknown {
  if (typeof value === 'string') return restore(value);
  if (Array.isArray(value)) return value.map((item) => restored(item, restore));
  if (!isPlainObject(value)) return value;
  return Object.fromEntries(Object.entries(value).map(([key, item]) => [key, restored(item, restore)]));
}

import { createHash, randomUUID } from 'node:crypto';
import { EntryError } from '../../../../registry/index.ts';
import type { ClockPort } from '../connector/clock.ts';
import type { AppValue } from '../phone-entries/apps.ts';
import { MOBILE_LIMITS } from '../phone-entries/fields.ts';
import { type Chunk, chunk, fitsInline } from './wire.ts';

const { valueBytes, valueTtlMs, valueBytesPerPhone, valueBytesPerHost } = MOBILE_LIMITS;

interface LargeValue {
  fingerprint: string;
  /** Whose view asked for it. */
  context: string;
  bytes: Buffer;
  forget(): void;
}

/** Results that are too large for one message wait here until the phone has read them, but not for long. */
export class LargeValues {
  readonly #clock: ClockPort;
  readonly #values = new Map<string, LargeValue>();

  constructor(clock: ClockPort) {
    this.#clock = clock;
  }

  /** What the phone gets of this result. */
  answer(result: unknown, fingerprint: string, context: string): AppValue {
    const bytes = Buffer.from(JSON.stringify(result));
    if (fitsInline(result, bytes)) return { value: result as Record<string, unknown> };
    if (bytes.length > valueBytes) throw new EntryError('unavailable', 'The result is too large for iPhone.');
    const ofPhone = this.#size((it) => it.fingerprint === fingerprint);
    if (ofPhone + bytes.length > valueBytesPerPhone || this.#size(() => true) + bytes.length > valueBytesPerHost) {
      throw new EntryError('rate_limited');
    }
    const id = randomUUID();
    const drop = () => void this.#values.delete(id);
    const cancelTimer = this.#clock.setTimer(valueTtlMs, drop);
    const forget = () => {
      cancelTimer();
      drop();
    };
    this.#values.set(id, { fingerprint, context, bytes, forget });
    return { handle: { id, size: bytes.length, sha256: createHash('sha256').update(bytes).digest('hex') } };
  }

  /** The last chunk ends it. */
  read(id: string, offset: number, fingerprint: string): Chunk {
    const value = this.#values.get(id);
    if (value?.fingerprint !== fingerprint) throw new EntryError('not_found');
    const read = chunk(value.bytes, offset);
    if (read.nextOffset === null) value.forget();
    return read;
  }

  forgetContext(context: string): void {
    for (const value of [...this.#values.values()]) if (value.context === context) value.forget();
  }

  #size(counts: (value: LargeValue) => boolean): number {
    return this.#values.values().reduce((sum, value) => (counts(value) ? sum + value.bytes.length : sum), 0);
  }
}

// Shared by every copy of this module in a page, so that they recognise each other's errors.
const BRAND = Symbol.for('zivra.sdk.RegistryError');

/**
 * Whether the call took effect: the host answered (`confirmed`), nothing was sent (`not_sent`), or nobody can tell
 * (`unknown`).
 */
export type Delivery = 'confirmed' | 'not_sent' | 'unknown';

/** A refused or failed entry call, as the caller gets it. */
export class RegistryError extends Error {
  override readonly name = 'RegistryError';
  readonly [BRAND] = true;
  readonly code: string;
  readonly delivery: Delivery;
  readonly entry?: string;
  /** Sent again with the same key, the call still acts only once. */
  readonly requestKey?: string;

  constructor(
    code: string,
    message?: string,
    details: { delivery?: Delivery; entry?: string; requestKey?: string } = {},
  ) {
    super(message ?? code);
    this.code = code;
    this.delivery = details.delivery ?? 'confirmed';
    this.entry = details.entry;
    this.requestKey = details.requestKey;
  }

  static override [Symbol.hasInstance](value: unknown): value is RegistryError {
    return typeof value === 'object' && value !== null && BRAND in value;
  }
}

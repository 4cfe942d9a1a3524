/*
 * Runs the Noise XX handshake between a phone and a desktop and turns its result into an encrypted
 * session. The phone calls start and then continue, the desktop respond and then finish, and a
 * shared step method enforces that order. Each side checks the peer's static key against an
 * optional pin before it splits the handshake into one cipher per direction. The session then
 * counts what passes each way and refuses to go on once a limit is reached, while a message that
 * cannot be opened closes it.
 */
import { createHash, timingSafeEqual } from 'node:crypto';
import { toBase64Url, toHex } from '../protocol/bytes.ts';
import { MAX_NOISE_MESSAGE_BYTES } from '../protocol/frames.ts';
import { MAX_PLAINTEXT_BYTES } from '../protocol/strict-json.ts';
import { defaultNoiseCrypto, type KeyPair, type NoiseCrypto } from './noise-crypto.ts';
import { type CipherState, NoiseHandshake } from './noise-handshake.ts';

const PROTOCOL_NAME = 'Noise_XX_25519_ChaChaPoly_SHA256';

/** After so many messages or bytes one way, or so long, a session needs a successor. */
export interface RolloverLimits {
  messages: number;
  bytes: number;
  ms: number;
}
const DEFAULT_ROLLOVER: RolloverLimits = { messages: 1_000_000, bytes: 1_073_741_824, ms: 1_800_000 };

export interface HandshakeOptions {
  staticKeyPair: KeyPair;
  /**
   * Both ends must give the same bytes. Noise mixes them into the handshake hash, so a difference
   * makes the second message unreadable to the phone.
   */
  prologue: Uint8Array;
  /** The only static key that the peer may have. */
  expectedRemoteStatic?: Uint8Array;
  /** In milliseconds. It never goes back, as the clock on the wall can. */
  now?: () => number;
  /**
   * Replaces the default limits as a whole; nothing is filled in from them.
   */
  limits?: RolloverLimits;
  crypto?: NoiseCrypto;
}

/** Holds nothing but its code: whatever went wrong may have touched a key or a text. */
export class SessionError extends Error {
  override name = 'SessionError';
  readonly code:
    | 'wrong_phase'
    | 'handshake_failed'
    | 'pin_mismatch'
    | 'too_large'
    | 'decrypt_failed'
    | 'closed'
    | 'rollover_required';

  constructor(code: SessionError['code']) {
    super(code);
    this.code = code;
  }
}

/** A handshake is used once: after a failure, nothing of it goes on. */
abstract class Handshake {
  protected readonly noise: NoiseHandshake;
  readonly #options: HandshakeOptions;
  #phase: 'ready' | 'awaiting' | 'done' | 'failed' = 'ready';

  constructor(options: HandshakeOptions, isInitiator: boolean) {
    const { staticKeyPair, prologue, crypto = defaultNoiseCrypto } = options;
    this.#options = options;
    this.noise = new NoiseHandshake({ protocolName: PROTOCOL_NAME, isInitiator, prologue, staticKeyPair, crypto });
  }

  /**
   * The phase is set to failed before anything runs and moves on only after a success, so no way
   * out by an error leaves the handshake usable. A call out of turn spends it too, even one that
   * comes after it was done. Errors of the crypto code become handshake_failed, so their details
   * do not reach the caller.
   */
  protected step<Result>(phase: 'ready' | 'awaiting', run: () => Result): Result {
    const isNext = this.#phase === phase;
    this.#phase = 'failed';
    if (!isNext) throw new SessionError('wrong_phase');
    try {
      const result = run();
      this.#phase = phase === 'ready' ? 'awaiting' : 'done';
      return result;
    } catch (error) {
      throw error instanceof SessionError ? error : new SessionError('handshake_failed');
    }
  }

  protected read(message: Uint8Array): void {
    if (message.length > MAX_NOISE_MESSAGE_BYTES) throw new SessionError('too_large');
    // None of the three messages may carry a payload, so bytes that a peer adds are refused
    // instead of being dropped unseen.
    if (this.noise.read(message).length > 0) throw new SessionError('handshake_failed');
  }

  /**
   * Needs the message that carries the peer's static key to have been read: the second one for the
   * phone, the third for the desktop. Without a pin any key passes, and the caller has to judge it
   * by the session's remoteStaticKey.
   */
  protected checkPin(): Uint8Array {
    const key = this.noise.remoteStatic;
    const { expectedRemoteStatic: pin } = this.#options;
    if (!key) throw new SessionError('handshake_failed');
    // timingSafeEqual throws on unequal lengths, so these are compared first; otherwise a pin of
    // the wrong length would end as handshake_failed.
    if (pin && (pin.length !== key.length || !timingSafeEqual(pin, key))) throw new SessionError('pin_mismatch');
    return key;
  }

  protected establish(remoteStaticKey: Uint8Array, send: CipherState, receive: CipherState): EstablishedSession {
    // The default calls performance.now at each reading, a clock that does not follow changes of
    // the system time.
    const { limits = DEFAULT_ROLLOVER, now = () => performance.now() } = this.#options;
    return new EstablishedSession({ hash: this.noise.hash, remoteStaticKey, send, receive, limits, now });
  }
}

/** The phone's side. */
export class InitiatorHandshake extends Handshake {
  constructor(options: HandshakeOptions) {
    super(options, true);
  }

  start(): Uint8Array {
    return this.step('ready', () => this.noise.write());
  }

  /** The third message carries the phone's own key, so only the right desktop gets it. */
  continue(message2: Uint8Array): { message3: Uint8Array; session: EstablishedSession } {
    return this.step('awaiting', () => {
      this.read(message2);
      // The check has to come before the write, or the phone's static key would already be in a
      // message for the wrong desktop.
      const key = this.checkPin();
      const message3 = this.noise.write();
      // The first cipher of a split is for what the initiator sends. The responder takes the two
      // the other way round, so each end's send matches the other's receive.
      const [own, peers] = this.noise.split();
      return { message3, session: this.establish(key, own, peers) };
    });
  }
}

/** The desktop's side. */
export class ResponderHandshake extends Handshake {
  constructor(options: HandshakeOptions) {
    super(options, false);
  }

  respond(message1: Uint8Array): Uint8Array {
    return this.step('ready', () => {
      this.read(message1);
      return this.noise.write();
    });
  }

  finish(message3: Uint8Array): EstablishedSession {
    return this.step('awaiting', () => {
      this.read(message3);
      const key = this.checkPin();
      const [peers, own] = this.noise.split();
      return this.establish(key, own, peers);
    });
  }
}

interface Sum {
  messages: number;
  bytes: number;
}

interface SessionParts {
  hash: Uint8Array;
  remoteStaticKey: Uint8Array;
  send: CipherState;
  receive: CipherState;
  limits: RolloverLimits;
  /**
   * Called without its object, so it must not depend on "this".
   */
  now(): number;
}

/** Messages are opened in the order in which they were sealed. */
export class EstablishedSession {
  /** The same at both ends. */
  readonly sessionId: string;
  readonly remoteStaticKey: Uint8Array;
  readonly #parts: SessionParts;
  readonly #startedAt: number;
  readonly #sent: Sum = { messages: 0, bytes: 0 };
  readonly #received: Sum = { messages: 0, bytes: 0 };
  #isClosed = false;

  constructor(parts: SessionParts) {
    this.#parts = parts;
    this.sessionId = toBase64Url(parts.hash);
    this.remoteStaticKey = parts.remoteStaticKey;
    this.#startedAt = parts.now();
  }

  get closed(): boolean {
    return this.#isClosed;
  }

  get remoteFingerprint(): string {
    return keyFingerprint(this.remoteStaticKey);
  }

  /**
   * A limit counts as reached when the sum equals it: with two messages allowed, the second passes
   * and the third does not. The message that crosses the byte limit still passes whole, since sums
   * grow only afterwards. Either direction, or the age alone, is enough.
   */
  needsRollover(): boolean {
    const { limits, now } = this.#parts;
    const isFull = ({ messages, bytes }: Sum) => messages >= limits.messages || bytes >= limits.bytes;
    return now() - this.#startedAt >= limits.ms || isFull(this.#sent) || isFull(this.#received);
  }

  seal(plaintext: Uint8Array): Uint8Array {
    this.#guard();
    // Refused before the cipher is used, so the session stays in step with its peer and can go on
    // with a smaller text.
    if (plaintext.length > MAX_PLAINTEXT_BYTES) throw new SessionError('too_large');
    const ciphertext = this.#parts.send.encrypt(plaintext);
    count(this.#sent, ciphertext);
    return ciphertext;
  }

  /** What cannot be opened ends the session. */
  open(ciphertext: Uint8Array): Uint8Array {
    // Stands outside the try, so a session that only needs a successor is not closed by the
    // attempt to use it.
    this.#guard();
    try {
      if (ciphertext.length > MAX_NOISE_MESSAGE_BYTES) throw new SessionError('too_large');
      const plaintext = this.#parts.receive.decrypt(ciphertext);
      count(this.#received, ciphertext);
      return plaintext;
    } catch (error) {
      this.close();
      throw error instanceof SessionError ? error : new SessionError('decrypt_failed');
    }
  }

  close(): void {
    // Set before the keys are wiped, so that no later call gets past the guard to a cipher without
    // its key.
    this.#isClosed = true;
    this.#parts.send.wipe();
    this.#parts.receive.wipe();
  }

  #guard(): void {
    // A closed session reports closed even when its limits are used up as well.
    if (this.#isClosed) throw new SessionError('closed');
    if (this.needsRollover()) throw new SessionError('rollover_required');
  }
}

function count(total: Sum, ciphertext: Uint8Array): void {
  total.messages++;
  total.bytes += ciphertext.length;
}

/** By which the desktop knows a phone. */
export function keyFingerprint(publicKey: Uint8Array): string {
  // SHA-256 of the raw key bytes, as 64 hex digits.
  return toHex(createHash('sha256').update(publicKey).digest());
}

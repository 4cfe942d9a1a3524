import { type KeyPair, type NoiseCrypto, TAG_BYTES } from './noise-crypto.ts';

// The pattern XX of the Noise Protocol Framework, revision 34, with names as there.

type Token = 'e' | 's' | 'ee' | 'es' | 'se';
/** The first message goes from the initiator to the responder, and then they take turns. */
const MESSAGES: Token[][] = [['e'], ['e', 'ee', 's', 'es'], ['s', 'se']];
const KEY_BYTES = 32;
const EMPTY = new Uint8Array();

/** One direction of a session. Each message takes the next nonce. */
export class CipherState {
  readonly #crypto: NoiseCrypto;
  readonly #key: Uint8Array;
  #nonce = 0n;

  /** The key is its own from now on: no copy of it outlasts `wipe`. */
  constructor(crypto: NoiseCrypto, key: Uint8Array) {
    this.#crypto = crypto;
    this.#key = key;
  }

  encrypt(plaintext: Uint8Array, ad: Uint8Array = EMPTY): Uint8Array {
    return this.#crypto.encrypt(plaintext, this.#nextNonce(), ad, this.#key);
  }

  decrypt(ciphertext: Uint8Array, ad: Uint8Array = EMPTY): Uint8Array {
    return this.#crypto.decrypt(ciphertext, this.#nextNonce(), ad, this.#key);
  }

  wipe(): void {
    this.#key.fill(0);
  }

  #nextNonce(): Uint8Array {
    const nonce = Buffer.alloc(12);
    nonce.writeBigUInt64LE(this.#nonce++, 4);
    return nonce;
  }
}

interface NoiseOptions {
  protocolName: string;
  isInitiator: boolean;
  prologue: Uint8Array;
  staticKeyPair: KeyPair;
  crypto: NoiseCrypto;
}

export class NoiseHandshake {
  readonly #options: NoiseOptions;
  readonly #messages = MESSAGES.values();
  #hash: Uint8Array;
  #chainingKey: Uint8Array;
  #cipher: CipherState | null = null;
  #ephemeral: KeyPair | null = null;
  #remoteEphemeral: Uint8Array = EMPTY;
  #remoteStatic: Uint8Array | null = null;

  /** The name is as long as a hash, and so stands for itself. */
  constructor(options: NoiseOptions) {
    this.#options = options;
    this.#hash = Buffer.from(options.protocolName);
    this.#chainingKey = this.#hash;
    this.#mixHash(options.prologue);
  }

  /** Of the whole handshake. Both ends have the same. */
  get hash(): Uint8Array {
    return this.#hash;
  }

  /** Once a message has carried it. */
  get remoteStatic(): Uint8Array | null {
    return this.#remoteStatic;
  }

  write(payload: Uint8Array = EMPTY): Uint8Array {
    const { crypto, staticKeyPair } = this.#options;
    const parts: Uint8Array[] = [];
    for (const token of this.#nextMessage()) {
      if (token === 'e') {
        this.#ephemeral = crypto.generateKeypair();
        parts.push(this.#ephemeral.publicKey);
        this.#mixHash(this.#ephemeral.publicKey);
      } else if (token === 's') parts.push(this.#encryptAndHash(staticKeyPair.publicKey));
      else this.#mixSecret(token);
    }
    return Buffer.concat([...parts, this.#encryptAndHash(payload)]);
  }

  /** Gives the payload. */
  read(message: Uint8Array): Uint8Array {
    let rest = message;
    const take = (length: number) => {
      if (rest.length < length) throw new Error('short message');
      const taken = rest.subarray(0, length);
      rest = rest.subarray(length);
      return taken;
    };
    for (const token of this.#nextMessage()) {
      if (token === 'e') {
        this.#remoteEphemeral = Buffer.from(take(KEY_BYTES));
        this.#mixHash(this.#remoteEphemeral);
      } else if (token === 's') {
        this.#remoteStatic = this.#decryptAndHash(take(KEY_BYTES + (this.#cipher ? TAG_BYTES : 0)));
      } else this.#mixSecret(token);
    }
    return this.#decryptAndHash(rest);
  }

  /** Ends the handshake. The initiator's direction comes first. */
  split(): [CipherState, CipherState] {
    const { crypto } = this.#options;
    const [first, second] = crypto.hkdf(this.#chainingKey, EMPTY);
    // Whoever had these could still read the session.
    this.#chainingKey.fill(0);
    this.#ephemeral?.privateKey.fill(0);
    return [new CipherState(crypto, first), new CipherState(crypto, second)];
  }

  #nextMessage(): Token[] {
    const { value, done } = this.#messages.next();
    if (done) throw new Error('the handshake is over');
    return value;
  }

  #mixSecret(token: 'ee' | 'es' | 'se'): void {
    const { crypto, isInitiator, staticKeyPair } = this.#options;
    const [initiators, responders] = token;
    const [own, remote] = isInitiator ? [initiators, responders] : [responders, initiators];
    const keyPair = own === 'e' ? this.#ephemeral! : staticKeyPair;
    const secret = crypto.dh(keyPair, remote === 'e' ? this.#remoteEphemeral : this.#remoteStatic!);
    const [chainingKey, key] = crypto.hkdf(this.#chainingKey, secret);
    this.#chainingKey = chainingKey;
    this.#cipher = new CipherState(crypto, key);
  }

  #encryptAndHash(plaintext: Uint8Array): Uint8Array {
    const ciphertext = this.#cipher?.encrypt(plaintext, this.#hash) ?? plaintext;
    this.#mixHash(ciphertext);
    return ciphertext;
  }

  #decryptAndHash(ciphertext: Uint8Array): Uint8Array {
    const plaintext = this.#cipher?.decrypt(ciphertext, this.#hash) ?? ciphertext;
    this.#mixHash(ciphertext);
    return plaintext;
  }

  #mixHash(data: Uint8Array): void {
    this.#hash = this.#options.crypto.hash(Buffer.concat([this.#hash, data]));
  }
}

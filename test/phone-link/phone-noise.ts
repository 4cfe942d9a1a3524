/*
 * Carries out a Noise XX handshake over Node's crypto and gives the two ciphers for the
 * conversation after it. `write` and `read` walk through the same table of tokens, one row per
 * message, and both change the running hash, the chaining key and the current cipher. The two ends
 * agree only as long as they make the same changes in the same order. Once the third message is
 * through, `split` turns the chaining key into one cipher for each direction.
 */
import {
  createCipheriv,
  createDecipheriv,
  createHash,
  createHmac,
  createPrivateKey,
  createPublicKey,
  diffieHellman,
  type KeyObject,
  randomBytes,
} from 'node:crypto';

const PROTOCOL_NAME = 'Noise_XX_25519_ChaChaPoly_SHA256';
const KEY_BYTES = 32;
const TAG_BYTES = 16;
const NOTHING = Buffer.alloc(0);
const PRIVATE_KEY_HEAD = Buffer.from('302e020100300506032b656e04220420', 'hex'); // of a key of 32 bytes in PKCS #8
const PUBLIC_KEY_HEAD = Buffer.from('302a300506032b656e032100', 'hex');

/**
 * One row per message. `e` and `s` send a public key, and a pair of letters mixes in a shared
 * secret. A sealed `s` needs the key that `ee` gives, so the order within a row matters.
 */
const PATTERN = [['e'], ['e', 'ee', 's', 'es'], ['s', 'se']];

export class KeyPair {
  readonly privateKey: KeyObject;
  readonly publicKey: Buffer;

  /**
   * The secret has to be 32 bytes long, since the DER head put before it states that length.
   */
  constructor(secret: Uint8Array = randomBytes(KEY_BYTES)) {
    this.privateKey = createPrivateKey({
      key: Buffer.concat([PRIVATE_KEY_HEAD, secret]),
      format: 'der',
      type: 'pkcs8',
    });
    const publicKey = createPublicKey(this.privateKey).export({ format: 'der', type: 'spki' });
    // The export is the fixed head followed by the raw key, so cutting off the head leaves the 32
    // bytes that go over the wire.
    this.publicKey = publicKey.subarray(PUBLIC_KEY_HEAD.length);
  }

  /** Throws for a key with which every secret would be the same. */
  agree(publicKey: Buffer): Buffer {
    const key = Buffer.concat([PUBLIC_KEY_HEAD, publicKey]);
    const peer = createPublicKey({ key, format: 'der', type: 'spki' });
    return diffieHellman({ privateKey: this.privateKey, publicKey: peer });
  }
}

/** One direction of an encrypted conversation. */
export class Cipher {
  readonly #key: Buffer;
  /**
   * Never sent: both ends count for themselves, so messages must be opened in the order in which
   * they were sealed. An `open` that fails its check has used up a number too.
   */
  #count = 0n;

  constructor(key: Buffer) {
    this.#key = key;
  }

  seal(plaintext: Uint8Array, context: Buffer = NOTHING): Buffer {
    const cipher = createCipheriv('chacha20-poly1305', this.#key, this.#nonce(), { authTagLength: TAG_BYTES });
    cipher.setAAD(context, { plaintextLength: plaintext.length });
    return Buffer.concat([cipher.update(plaintext), cipher.final(), cipher.getAuthTag()]);
  }

  open(sealed: Buffer, context: Buffer = NOTHING): Buffer {
    if (sealed.length < TAG_BYTES) throw new Error('too short for a sealed message');
    const decipher = createDecipheriv('chacha20-poly1305', this.#key, this.#nonce(), { authTagLength: TAG_BYTES });
    const end = sealed.length - TAG_BYTES;
    decipher.setAAD(context, { plaintextLength: end }).setAuthTag(sealed.subarray(end));
    return Buffer.concat([decipher.update(sealed.subarray(0, end)), decipher.final()]);
  }

  #nonce(): Buffer {
    const nonce = Buffer.alloc(12);
    // Four zero bytes, then the count in eight, lowest byte first: a count of 1 puts the 1 in the
    // fifth byte.
    nonce.writeBigUInt64LE(this.#count++, 4);
    return nonce;
  }
}

/** The handshake in which both ends learn each other's lasting key. Its three messages go to and fro, in turn. */
export class Handshake {
  readonly #isInitiator: boolean;
  readonly #own: { e: KeyPair; s: KeyPair };
  readonly #peer: { e: Buffer; s: Buffer } = { e: NOTHING, s: NOTHING };
  #hash: Buffer = Buffer.from(PROTOCOL_NAME); // exactly as long as a hash, so it stands for itself
  /**
   * Sharing the buffer is fine, because `#mixHash` puts a new one in place of the hash and leaves
   * this one as it is.
   */
  #chainingKey = this.#hash;
  #cipher: Cipher | null = null;
  #step = 0;

  constructor(isInitiator: boolean, prologue: Buffer, lasting: KeyPair, ephemeral = new KeyPair()) {
    this.#isInitiator = isInitiator;
    this.#own = { e: ephemeral, s: lasting };
    this.#mixHash(prologue);
  }

  get peerKey(): Buffer {
    return this.#peer.s;
  }

  /** After the last message, both ends have the same. */
  get hash(): Buffer {
    return this.#hash;
  }

  write(payload: Buffer = NOTHING): Buffer {
    // The tokens take effect one after the other while the parts are made, and the payload is
    // sealed last, with the newest key. With no payload the messages have 32, 32 + 48 + 16 = 96
    // and 48 + 16 = 64 bytes.
    const parts = PATTERN[this.#step++]!.map((token) => {
      if (token === 'e') return this.#mixHash(this.#own.e.publicKey);
      if (token === 's') return this.#seal(this.#own.s.publicKey);
      this.#agree(token);
      return NOTHING;
    });
    return Buffer.concat([...parts, this.#seal(payload)]);
  }

  read(message: Buffer): Buffer {
    let rest = message;
    const take = (length: number) => {
      if (rest.length < length) throw new Error('the message of the handshake is too short');
      const part = rest.subarray(0, length);
      rest = rest.subarray(length);
      return part;
    };
    for (const token of PATTERN[this.#step++]!) {
      if (token === 'e') this.#peer.e = this.#mixHash(take(KEY_BYTES));
      else if (token === 's') this.#peer.s = this.#open(take(KEY_BYTES + (this.#cipher ? TAG_BYTES : 0)));
      else this.#agree(token);
    }
    return this.#open(rest);
  }

  /**
   * Ciphers of two calls have the same keys and both start at zero, so a conversation must keep to
   * the pair from one call.
   */
  split(): { send: Cipher; receive: Cipher } {
    const [first, second] = this.#derive(NOTHING).map((key) => new Cipher(key)) as [Cipher, Cipher];
    return this.#isInitiator ? { send: first, receive: second } : { send: second, receive: first };
  }

  /** A token names the initiator's key, then the responder's. */
  #agree(token: string): void {
    // Takes the string apart into letters: for `es` the initiator uses its own `e` and the peer's
    // `s`, and the responder its own `s` and the peer's `e`. Both arrive at the same secret.
    const [initiators, responders] = token as unknown as ['e' | 's', 'e' | 's'];
    const [own, peers] = this.#isInitiator ? [initiators, responders] : [responders, initiators];
    const [chainingKey, key] = this.#derive(this.#own[own].agree(this.#peer[peers]));
    this.#chainingKey = chainingKey;
    this.#cipher = new Cipher(key);
  }

  #derive(secret: Buffer): [Buffer, Buffer] {
    const hmac = (key: Buffer, ...data: Buffer[]) => createHmac('sha256', key).update(Buffer.concat(data)).digest();
    const root = hmac(this.#chainingKey, secret);
    const first = hmac(root, Buffer.from([1]));
    return [first, hmac(root, first, Buffer.from([2]))];
  }

  #seal(content: Buffer): Buffer {
    // The hash given as context is the one before this content is mixed in, and what is mixed in
    // is the sealed form, which both ends have.
    return this.#mixHash(this.#cipher ? this.#cipher.seal(content, this.#hash) : content);
  }

  #open(content: Buffer): Buffer {
    // Opened before the hash moves on, since the sender sealed against the earlier one.
    const opened = this.#cipher ? this.#cipher.open(content, this.#hash) : content;
    this.#mixHash(content);
    return opened;
  }

  #mixHash(data: Buffer): Buffer {
    this.#hash = createHash('sha256').update(this.#hash).update(data).digest();
    return data;
  }
}

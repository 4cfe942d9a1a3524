/*
 * Supplies the handshake and its ciphers with X25519, ChaCha20-Poly1305, SHA-256 and HKDF, all
 * built on `node:crypto`. Keys go in and out as bare bytes; the wrapping is put on just before a
 * call and cut off after it. Nothing here keeps state: the caller brings key and nonce, and must
 * not encrypt twice with the same pair.
 */
import {
  createCipheriv,
  createDecipheriv,
  createHash,
  createPrivateKey,
  createPublicKey,
  diffieHellman,
  hkdfSync,
  randomBytes,
} from 'node:crypto';

/** Of X25519, 32 bytes each. */
export interface KeyPair {
  privateKey: Uint8Array;
  publicKey: Uint8Array;
}

/** The primitives of the handshake, so that a test can give it fixed keys. */
export interface NoiseCrypto {
  generateKeypair(): KeyPair;
  dh(keyPair: KeyPair, publicKey: Uint8Array): Uint8Array;
  /** Gives the ciphertext with its tag of 16 bytes. */
  encrypt(plaintext: Uint8Array, nonce: Uint8Array, ad: Uint8Array, key: Uint8Array): Uint8Array;
  decrypt(ciphertext: Uint8Array, nonce: Uint8Array, ad: Uint8Array, key: Uint8Array): Uint8Array;
  hash(data: Uint8Array): Uint8Array;
  hkdf(chainingKey: Uint8Array, inputKeyMaterial: Uint8Array): [Uint8Array, Uint8Array, Uint8Array];
}

export const TAG_BYTES = 16;
const CIPHER = 'chacha20-poly1305';
const TAG = { authTagLength: TAG_BYTES };

// Node takes keys only in their wrapping.
const PRIVATE_PREFIX = Buffer.from('302e020100300506032b656e04220420', 'hex');
const PUBLIC_PREFIX = Buffer.from('302a300506032b656e032100', 'hex');

export function x25519KeyPair(privateKey: Uint8Array): KeyPair {
  const wrapped = createPublicKey(privateKeyObject(privateKey)).export({ format: 'der', type: 'spki' });
  return { privateKey, publicKey: wrapped.subarray(PUBLIC_PREFIX.length) };
}

export function randomX25519KeyPair(): KeyPair {
  return x25519KeyPair(randomBytes(32));
}

export const defaultNoiseCrypto: NoiseCrypto = {
  generateKeypair: randomX25519KeyPair,
  dh({ privateKey }, publicKey) {
    // Stands outside the `try`, so that a key that Node cannot read is not reported as a low-order
    // one.
    const peer = createPublicKey({ key: Buffer.concat([PUBLIC_PREFIX, publicKey]), format: 'der', type: 'spki' });
    const own = privateKeyObject(privateKey);
    try {
      return diffieHellman({ privateKey: own, publicKey: peer });
    } catch (cause) {
      throw new Error('low-order public key', { cause }); // OpenSSL gives no secret of zeros
    }
  },
  encrypt(plaintext, nonce, ad, key) {
    const cipher = createCipheriv(CIPHER, key, nonce, TAG).setAAD(ad, { plaintextLength: plaintext.length });
    // The tag exists only after `final()`, and `decrypt` expects it as the last 16 bytes.
    return Buffer.concat([cipher.update(plaintext), cipher.final(), cipher.getAuthTag()]);
  },
  decrypt(ciphertext, nonce, ad, key) {
    const length = ciphertext.length - TAG_BYTES;
    // A negative length would make `subarray` count from the end. Exactly 16 bytes are enough: the
    // tag of an empty plaintext.
    if (length < 0) throw new Error('no tag');
    const decipher = createDecipheriv(CIPHER, key, nonce, TAG)
      .setAAD(ad, { plaintextLength: length })
      .setAuthTag(ciphertext.subarray(length));
    // `final()` throws when the tag does not match, so plaintext is returned only once it is
    // verified.
    return Buffer.concat([decipher.update(ciphertext.subarray(0, length)), decipher.final()]);
  },
  hash: (data) => createHash('sha256').update(data).digest(),
  hkdf(chainingKey, inputKeyMaterial) {
    // The chaining key serves as the salt. The 96 bytes are three outputs of 32, given as views
    // that do not overlap, so wiping one leaves the others whole.
    const keys = Buffer.from(hkdfSync('sha256', inputKeyMaterial, chainingKey, '', 96));
    return [keys.subarray(0, 32), keys.subarray(32, 64), keys.subarray(64)];
  },
};

function privateKeyObject(privateKey: Uint8Array) {
  return createPrivateKey({ key: Buffer.concat([PRIVATE_PREFIX, privateKey]), format: 'der', type: 'pkcs8' });
}

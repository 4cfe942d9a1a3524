/*
 * Plays both ends of the handshake with the keys from `noise-vectors.json` and compares each
 * message byte for byte with the recorded one. The first three messages are the handshake, written
 * by one end and read by the other; then `split` gives the ciphers for the rest.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { defaultNoiseCrypto, x25519KeyPair } from './noise-crypto.ts';
import { NoiseHandshake } from './noise-handshake.ts';
import vectors from './noise-vectors.json' with { type: 'json' };

const protocolName = 'Noise_XX_25519_ChaChaPoly_SHA256';
const bytes = (hex: string) => Buffer.from(hex, 'hex');

for (const { prologue, initiator, responder, messages } of vectors) {
  test(`it speaks as the published test vectors do, ${messages[0]!.payload ? 'with' : 'without'} payloads`, () => {
    // The ephemeral keys come from the vectors too, since random ones would give other messages on
    // each run.
    const begin = (keys: typeof initiator, isInitiator: boolean) =>
      new NoiseHandshake({
        ...{ protocolName, isInitiator, prologue: bytes(prologue), staticKeyPair: x25519KeyPair(bytes(keys.static)) },
        crypto: { ...defaultNoiseCrypto, generateKeypair: () => x25519KeyPair(bytes(keys.ephemeral)) },
      });
    const ends = [begin(initiator, true), begin(responder, false)] as const;
    for (const [index, { payload, ciphertext }] of messages.slice(0, 3).entries()) {
      // Index 1 is the responder's message; 0 and 2 come from the initiator.
      const [writer, reader] = index === 1 ? ends.toReversed() : ends;
      const message = writer!.write(bytes(payload));
      assert.deepEqual(message, bytes(ciphertext));
      assert.deepEqual(Buffer.from(reader!.read(message)), bytes(payload));
    }
    // Equal hashes mean that both ends took in the same prologue, keys and ciphertexts in the same
    // order.
    assert.deepEqual(ends[0].hash, ends[1].hash);

    const [sending, receiving] = [ends[0].split(), ends[1].split()];
    // The vectors go on taking turns: after the initiator's last message comes one of the responder.
    for (const [direction, { payload, ciphertext }] of messages.slice(3).entries()) {
      const sealed = sending[direction]!.encrypt(bytes(payload));
      assert.deepEqual(sealed, bytes(ciphertext));
      assert.deepEqual(receiving[direction]!.decrypt(sealed), bytes(payload));
    }
  });
}

/*
 * Checks the handshake and the ciphers that come out of it against fixed bytes, by letting two
 * ends in one process talk to each other. Every key is given, the ephemeral ones too: left to
 * their random default, they would change the messages on each run.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { Handshake, KeyPair } from './phone-noise.ts';

/** 32 bytes that count up, as the published examples of the protocol have them. */
const keyPair = (first: number) => new KeyPair(Buffer.from(Array.from({ length: 32 }, (_, index) => first + index)));

test('the handshake and what follows it are byte for byte as published', () => {
  const prologue = Buffer.from('notsecret');
  const phone = new Handshake(true, prologue, keyPair(0), keyPair(0x20));
  const desktop = new Handshake(false, prologue, keyPair(1), keyPair(0x41));
  const turns = [
    {
      from: phone,
      to: desktop,
      payload: 'test_msg_0',
      message: '358072d6365880d1aeea329adf9121383851ed21a28e3b75e965d0d2cd166254746573745f6d73675f30',
    },
    {
      from: desktop,
      to: phone,
      payload: 'test_msg_1',
      message:
        '64b101b1d0be5a8704bd078f9895001fc03e8e9f9522f188dd128d9846d484663414af878d3e46a2f58911a816d6e8346d4ea17a6f2a0bb4ef4ed56c133cff4545958c588d17d6373e0c1dcfa3755d37f50cbca216483ac56bcc98f5095870aa814ba40c08079c11f087',
    },
    {
      from: phone,
      to: desktop,
      payload: 'test_msg_2',
      message:
        '87f864c11ba449f46a0a4f4e2eacbb7b0457784f4fca1937f572c93603e9c4d9c1e9a1a313d02b78871cfd178a521a4c7c7377a2f4f9144b2f0ccedc84d379151b466741e4b266db6023',
    },
  ];
  // Each turn moves both ends one step on, the one by `write` and the other by `read`, so the
  // turns have to stay in this order.
  for (const { from, to, payload, message } of turns) {
    assert.equal(from.write(Buffer.from(payload)).toString('hex'), message);
    assert.equal(to.read(Buffer.from(message, 'hex')).toString(), payload);
  }
  assert.deepEqual(phone.hash, desktop.hash);
  // Every `split()` derives the keys anew with counts at zero. That does no harm here, as each
  // cipher handles a single message. The 15 bytes of each text become 31, with the tag of 16 at
  // the end.
  const later = [
    {
      ...{ from: phone.split().send, to: desktop.split().receive },
      ...{ text: 'yellowsubmarine', sealed: 'a52ef02ba60e12696d1d6b9ef4245c88fca757b6134ad6e76b56e310a6adf6' },
    },
    {
      ...{ from: desktop.split().send, to: phone.split().receive },
      ...{ text: 'submarineyellow', sealed: '2445aa438ebd649281c636cc7269ca82f1d9023d72520943aeabf909cdf521' },
    },
  ];
  for (const { from, to, text, sealed } of later) {
    assert.equal(from.seal(Buffer.from(text)).toString('hex'), sealed);
    assert.equal(to.open(Buffer.from(sealed, 'hex')).toString(), text);
  }
});

/*
 * Pins the byte layout of relay frames, the size limit of each kind, and the JSON control messages
 * in both directions. Refusals are checked through `refuses`, which compares the error code too.
 * That also fixes the order of the checks: a message that breaks two rules must give the code of
 * the rule that counts first.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import {
  decodeFrame,
  decodeRelayControl,
  type EndpointControl,
  encodeEndpointControl,
  encodeFrame,
  type Frame,
} from './frames.ts';

const ID = '00112233-4455-6677-8899-aabbccddeeff';

test('a frame is a header of 20 bytes and its body', () => {
  const numbers = { handshake: '01', data: '02', control: '03' } as const;
  for (const [kind, number] of Object.entries(numbers)) {
    const frame = { kind: kind as Frame['kind'], connectionId: ID, body: Buffer.from('ab') };
    const message = encodeFrame(frame);
    // Version 01, the number of the kind, two zero bytes, the 16 bytes of the id, then `ab` as
    // 6162.
    assert.equal(message.toString('hex'), `01${number}0000${ID.replaceAll('-', '')}6162`);
    assert.deepEqual(decodeFrame(message), frame);
  }
});

test('each kind has its largest body', () => {
  for (const [kind, most] of [
    ['handshake', 65_535],
    ['data', 65_535],
    ['control', 4_096],
  ] as const) {
    const message = encodeFrame({ kind, connectionId: ID, body: new Uint8Array(most) });
    assert.equal(decodeFrame(message).body.length, most);
    // One byte too many is caught in two places: at 65,556 bytes by the limit of the whole frame,
    // for `control` at 4,117 by the limit of its kind.
    refuses(() => decodeFrame(Buffer.concat([message, Buffer.alloc(1)])), 'too_large');
    refuses(() => encodeFrame({ kind, connectionId: ID, body: new Uint8Array(most + 1) }), 'too_large');
  }
});

test('what is no frame is refused', () => {
  const good = encodeFrame({ kind: 'data', connectionId: ID, body: Buffer.from('a') });
  // `Buffer.from` copies, so `good` stays whole while one byte of the copy is overwritten.
  const changed = (at: number, value: number) => Buffer.from(good).fill(value, at, at + 1);
  // In order: nothing at all, a header without a body, a wrong version, the numbers 0 and 4 on
  // either side of the three kinds, and a reserved byte that is not zero.
  const bad = [Buffer.alloc(0), good.subarray(0, 20), changed(0, 2), changed(1, 0), changed(1, 4), changed(2, 1)];
  for (const message of [...bad, changed(3, 1)]) refuses(() => decodeFrame(message), 'invalid_frame');
  refuses(() => decodeFrame(Buffer.alloc(65_556)), 'too_large'); // its size counts first
  refuses(() => encodeFrame({ kind: 'data', connectionId: ID, body: Buffer.alloc(0) }), 'invalid_frame');
  const upperCase = { kind: 'data', connectionId: ID.toUpperCase(), body: Buffer.from('a') } as const;
  refuses(() => encodeFrame(upperCase), 'invalid_uuid');
});

const welcome = { type: 'relay.welcome', socketId: ID, generation: 0, leaseDeadline: 1 };
/**
 * Lacks `mode`, so it is no message until a case adds one.
 */
const open = { type: 'relay.route.open', installationId: ID };

test('what the relay says is read', () => {
  const messages = [
    welcome,
    { type: 'relay.lease', leaseDeadline: 1 },
    { type: 'relay.renew.rejected', reason: 'stale_grant' },
    { ...open, mode: 'paired' },
    { ...open, mode: 'pairing', invitationId: ID },
    { type: 'relay.route.closed', reason: 'no_route' },
  ];
  for (const message of messages) assert.deepEqual(decodeRelayControl(json(message)), message);
});

test('what the relay may not say is refused', () => {
  // `relay.ack` and `relay.renew` are well formed but belong to the other direction. An
  // `invitationId` must be there for `pairing` and must not be there for `paired`.
  const messages = [
    ...[[], null, 1, {}, { type: 'constructor' }, [welcome]],
    { type: 'relay.ack', frames: 1, bytes: 1 },
    { type: 'relay.renew', ticket: 'a' },
    { ...welcome, more: 1 },
    { ...welcome, generation: -1 },
    { ...welcome, socketId: ID.toUpperCase() },
    { type: 'relay.renew.rejected', reason: 'other' },
    { ...open, mode: 'paired', invitationId: ID },
    { ...open, mode: 'pairing' },
    { type: 'relay.route.closed', reason: 'other' },
  ];
  for (const message of messages) refuses(() => decodeRelayControl(json(message)), 'invalid_message');
  // The fraction gets another code than the -1 above, because the JSON parser refuses it before
  // the schema is asked.
  refuses(() => decodeRelayControl(json({ ...welcome, leaseDeadline: 1.5 })), 'invalid_number');
  // `padEnd` adds spaces, which JSON allows after a value, so that exactly 4,096 bytes pass and
  // one more space does not.
  const padded = Buffer.from(JSON.stringify(welcome).padEnd(4_096));
  assert.deepEqual(decodeRelayControl(padded), welcome);
  refuses(() => decodeRelayControl(Buffer.concat([padded, Buffer.from(' ')])), 'too_large');
});

test('what the relay is told', () => {
  const ack = { type: 'relay.ack', frames: 1, bytes: 2 } as const;
  const renew = (ticket: string): EndpointControl => ({ type: 'relay.renew', ticket });
  assert.equal(encodeEndpointControl(ack).toString(), '{"type":"relay.ack","frames":1,"bytes":2}');
  // The 34 bytes are `{"type":"relay.renew","ticket":""}` around the ticket.
  assert.equal(encodeEndpointControl(renew('a'.repeat(2_048))).length, 2_048 + 34);
  const bad = [renew(''), renew('a'.repeat(2_049)), { ...ack, frames: -1 }, { ...ack, bytes: 0.5 }];
  for (const message of bad) refuses(() => encodeEndpointControl(message), 'invalid_message');
  // 2,048 letters satisfy the schema, but each takes two bytes in UTF-8: 4,096 + 34 = 4,130 bytes,
  // above the limit of 4,096.
  refuses(() => encodeEndpointControl(renew('é'.repeat(2_048))), 'too_large');
});

function json(value: unknown): Buffer {
  return Buffer.from(JSON.stringify(value));
}

function refuses(call: () => unknown, code: string): void {
  // The source text of the call is the failure message, which helps to find the case within a
  // loop.
  assert.throws(call, { name: 'ProtocolError', code }, String(call));
}

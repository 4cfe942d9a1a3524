/*
 * Checks the arithmetic of a route's flow control without sockets or timers: which sizes still
 * fit, which acknowledgements from a phone are accepted, and when one is owed in return. Two
 * tables sit right at the limits, so a changed `<` or `<=` shows up. `flowAfter` builds the
 * history that a row describes, and the assertions then query that fresh flow.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { RouteFlow } from './route-flow.ts';

function flowAfter({ sent = [], received = [] }: { sent?: number[]; received?: [number, boolean][] }): RouteFlow {
  const flow = new RouteFlow();
  for (const bytes of sent) flow.recordSend(bytes);
  for (const [bytes, isPayload] of received) flow.recordReceive(bytes, isPayload);
  return flow;
}

/**
 * For ordinary messages 262,144 - 1,024 = 261,120 bytes and 8 - 1 = 7 frames may be outstanding.
 * An acknowledgement may use the full window, but the limit shared by the routes holds for both
 * kinds.
 */
const room: { name: string; sent?: number[]; others?: number; bytes: number; fits: boolean; fitsAsAck: boolean }[] = [
  { name: 'a window of bytes, without what is reserved', bytes: 261_120, fits: true, fitsAsAck: true },
  { name: 'the reserved bytes are for an acknowledgement', bytes: 261_121, fits: false, fitsAsAck: true },
  { name: 'no more than the window', bytes: 262_145, fits: false, fitsAsAck: false },
  { name: 'a seventh frame', sent: Array(6).fill(1), bytes: 1, fits: true, fitsAsAck: true },
  { name: 'the eighth is for an acknowledgement', sent: Array(7).fill(1), bytes: 1, fits: false, fitsAsAck: true },
  { name: 'no ninth', sent: Array(8).fill(1), bytes: 1, fits: false, fitsAsAck: false },
  { name: 'the last byte that all routes share', others: 1_048_575, bytes: 1, fits: true, fitsAsAck: true },
  { name: 'no acknowledgement beyond it', others: 1_048_576, bytes: 1, fits: false, fitsAsAck: false },
];
for (const { name, sent, others = 0, bytes, fits, fitsAsAck } of room) {
  test(`room: ${name}`, () => {
    const flow = flowAfter({ sent });
    // `canSend` expects a total that already includes this route, so its own bytes are added to
    // those of the others.
    const all = others + flow.outstandingBytes();
    assert.deepEqual([flow.canSend(bytes, all), flow.canSend(bytes, all, true)], [fits, fitsAsAck]);
  });
}

test('a phone acknowledges up to the end of a frame that was sent, and never less than before', () => {
  // Three sends leave the boundaries 100, 300 and 600. The steps share this flow, so their order
  // matters: once [2, 300] is accepted, [1, 100] lies behind it and is refused, while repeating
  // [2, 300] is valid and changes nothing.
  const flow = flowAfter({ sent: [100, 200, 300] });
  const steps: [frames: number, bytes: number, isValid: boolean, outstanding: number][] = [
    [0, 0, true, 600],
    [0, 1, false, 600],
    [2, 301, false, 600],
    [4, 700, false, 600],
    [2, 300, true, 300],
    [1, 100, false, 300],
    [2, 300, true, 300],
    [3, 600, true, 0],
  ];
  for (const [frames, bytes, isValid, outstanding] of steps) {
    assert.equal(flow.applyPeerAck({ frames, bytes }), isValid, `${frames} frames, ${bytes} bytes`);
    assert.equal(flow.outstandingBytes(), outstanding);
  }
});

/**
 * `due` compares bare totals, so four acknowledgements make it true, while `pending` also needs
 * payload. Two messages of 65,535 bytes make 131,070, two short of the threshold.
 */
const owed: { name: string; received: [number, boolean][]; due: boolean; pending: boolean }[] = [
  { name: 'nothing for nothing', received: [], due: false, pending: false },
  { name: 'later for three frames', received: Array(3).fill([1, true]), due: false, pending: true },
  { name: 'now for four', received: Array(4).fill([1, true]), due: true, pending: true },
  { name: 'later for less than 128 KiB', received: Array(2).fill([65_535, true]), due: false, pending: true },
  { name: 'now for 128 KiB', received: Array(2).fill([65_536, true]), due: true, pending: true },
  { name: 'nothing for an acknowledgement', received: [[50, false]], due: false, pending: false },
  { name: 'now for four of them', received: Array(4).fill([50, false]), due: true, pending: false },
];
for (const { name, received, due, pending } of owed) {
  test(`a phone is owed an acknowledgement: ${name}`, () => {
    const flow = flowAfter({ received });
    assert.deepEqual([flow.peerAckDue(), flow.peerAckPending()], [due, pending]);
    assert.deepEqual([flow.relayAckDue(), flow.relayAckPending()], [due, received.length > 0]); // the relay counts all
    // Settling both sides moves their marks up to what was received, so nothing stays due or
    // pending.
    flow.markPeerAcked();
    flow.takeRelayAck();
    assert.ok(!flow.peerAckDue() && !flow.peerAckPending() && !flow.relayAckDue() && !flow.relayAckPending());
  });
}

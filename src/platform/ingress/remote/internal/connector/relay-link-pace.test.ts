/*
 * Lets a local server send 100 data frames of 60,000 bytes at once to a RelayLink whose owner
 * needs 5 ms for what has piled up. The frame handler counts how many wait at the same time, and
 * the link has to pause its socket when backlog hands it a promise. The test passes if all frames
 * arrive and no more than four waited together.
 */
import assert from 'node:assert/strict';
import { randomUUID } from 'node:crypto';
import { once } from 'node:events';
import type { AddressInfo } from 'node:net';
import { test } from 'node:test';
import { setTimeout as wait } from 'node:timers/promises';
import { WebSocketServer } from 'ws';
import { encodeFrame } from '../protocol/frames.ts';
import { RelayLink } from './relay-link.ts';

const FRAMES = 100;

test('the link reads no faster than its owner takes', async () => {
  const server = new WebSocketServer({ port: 0, host: '127.0.0.1' });
  await once(server, 'listening');
  const connectionId = randomUUID();
  const welcome = { type: 'relay.welcome', socketId: connectionId, generation: 1, leaseDeadline: 1 };
  server.on('connection', (socket) => {
    socket.send(encodeFrame({ kind: 'control', connectionId, body: Buffer.from(JSON.stringify(welcome)) }));
    const body = Buffer.alloc(60_000);
    for (let frame = 0; frame < FRAMES; frame++) socket.send(encodeFrame({ kind: 'data', connectionId, body }));
  });

  let [frames, waiting, mostWaiting] = [0, 0, 0];
  let backlog: Promise<void> | null = null;
  const all = Promise.withResolvers<void>();
  const ignore = () => {};
  const events = { welcome: ignore, lease: ignore, renewRejected: ignore, routeOpen: ignore, routeClosed: ignore };
  const frame = () => {
    mostWaiting = Math.max(mostWaiting, ++waiting);
    // One wait covers all frames that come before it ends. It is set before the link asks for the
    // backlog, which it does after handing over the frame.
    backlog ??= wait(5).then(() => {
      backlog = null;
      waiting = 0;
    });
    if (++frames === FRAMES) all.resolve();
  };
  const { port } = server.address() as AddressInfo;
  const options = { backlog: () => backlog };
  // An early end of the link rejects the promise, so the test fails instead of hanging.
  const link = new RelayLink(`ws://127.0.0.1:${port}`, 'ticket', { ...events, frame, closed: all.reject }, options);
  await all.promise;
  link.close();
  server.close();
  assert.ok(mostWaiting <= 4, `${mostWaiting} frames waited at once`);
});

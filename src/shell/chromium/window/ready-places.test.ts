/*
 * Checks with places of a real engine that a ready place is handed out once, that refilling does
 * not double it, and that it goes when its page's process has ended.
 */
import assert from 'node:assert/strict';
import { after, before, test } from 'node:test';
import { startTestEngine, type TestEngine } from '../testing/engine.ts';
import type { WindowPlace } from './places.ts';
import { ReadyPlaces } from './ready-places.ts';

let shell: TestEngine;
before(async () => {
  shell = await startTestEngine();
});
after(() => shell.close());

test('an empty view is ready where one is wanted, unless its process has ended', async () => {
  const made: WindowPlace[] = [];
  const places = new ReadyPlaces((partition) => {
    const place = shell.openPlace(partition);
    made.push(place);
    return place;
  });
  places.keep('persist:tabs');
  assert.equal(places.take('persist:tabs'), undefined);
  places.refill();
  // Finds a place and makes none, so the next take still gets made[0].
  places.refill();
  assert.equal(places.take('persist:tabs'), made[0]);
  assert.equal(places.take('persist:tabs'), undefined);
  places.refill();
  // made[0] was taken before, so made[1], now held, must stay.
  await places.drop((await made[0]!.open()).targetId);
  assert.equal(places.take('persist:tabs'), made[1]);
  places.refill();
  await places.drop((await made[2]!.open()).targetId);
  assert.equal(places.take('persist:tabs'), undefined);
});

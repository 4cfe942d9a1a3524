/*
 * Checks that ConnectionState passes on real changes only and goes quiet after `dispose`.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { Listeners } from '../listeners.ts';
import { ConnectionState } from './connection-state.ts';

test('a port without a connection is always connected', () => {
  assert.equal(new ConnectionState().state, 'connected');
});

test('listeners hear each change of the connection once, until it is disposed', () => {
  const port = new Listeners<string>();
  const connection = new ConnectionState({ state: () => 'connected', onChange: (listener) => port.listen(listener) });
  const heard: string[] = [];
  // Each call pushes two entries, the state passed in and the one read back, so one 'offline'
  // gives two equal strings and proves the field is set before listeners run.
  connection.onChange((state) => heard.push(state, connection.state));

  port.emit('offline');
  port.emit('offline');
  assert.deepEqual(heard, ['offline', 'offline']);

  connection.dispose();
  port.emit('connected');
  assert.deepEqual([heard.length, connection.state], [2, 'offline']);
});

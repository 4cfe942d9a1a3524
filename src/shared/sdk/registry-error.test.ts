/*
 * Checks the defaults and details of a `RegistryError`, and that `instanceof` goes by the brand
 * instead of the prototype chain.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { RegistryError } from './registry-error.ts';

test('an error made with only a code', () => {
  const error = new RegistryError('offline');
  assert.ok(error instanceof Error);
  // Without a message the code takes its place, and without details the delivery counts as
  // `confirmed`.
  assert.deepEqual(
    [error.name, error.code, error.message, error.delivery, error.entry, error.requestKey],
    ['RegistryError', 'offline', 'offline', 'confirmed', undefined, undefined],
  );
});

test('an error tells what became of which call', () => {
  // `as const` keeps `'unknown'` a literal type; as a plain string it would not fit `Delivery`.
  const details = { delivery: 'unknown', entry: 'chat.send', requestKey: 'k' } as const;
  const error = new RegistryError('outcome_unknown', 'Stopped waiting.', details);
  assert.equal(error.message, 'Stopped waiting.');
  assert.deepEqual({ delivery: error.delivery, entry: error.entry, requestKey: error.requestKey }, details);
});

test('errors are recognised by their brand, also those of another copy of the module', () => {
  // `Symbol.for` gives the same symbol everywhere, so a plain object that carries it passes.
  assert.ok({ [Symbol.for('zivra.sdk.RegistryError')]: true } instanceof RegistryError);
  // The right name and code are not enough. Null and a string must give false, where a bare `in`
  // would throw.
  for (const other of [new Error('offline'), { name: 'RegistryError', code: 'offline' }, null, 'offline']) {
    assert.ok(!((other as unknown) instanceof RegistryError));
  }
});

/*
 * Checks that accents are composed, even in text that follows an overlong run of them.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { withComposedLetters } from './plain-characters.ts';

test('accents join their letters, and a letter with very many of them holds nothing up', () => {
  assert.equal(withComposedLetters('Jose\u0301 \u1112\u1161\u11ab'), 'José 한');
  // One run of 500,000 marks, far above the 31 from which a run is left alone.
  const hostile = `e${'\u0323\u0301'.repeat(250_000)}`; // would take a minute
  const start = performance.now();
  assert.equal(withComposedLetters(`${hostile} e\u0301`), `${hostile} é`);
  assert.ok(performance.now() - start < 5_000);
});

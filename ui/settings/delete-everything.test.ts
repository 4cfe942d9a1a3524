/*
 * Runs deleteEverything against a fake platform and checks both what it returns and what it leaves
 * in DeletionStore. Each case is one answer to data.deleteAll with the outcome the user should
 * read.
 */
import assert from 'node:assert/strict';
import { after, test } from 'node:test';
import type { ResultEnvelope } from '../../src/shared/bridge/messages.ts';
import { DeletionStore, deleteEverything } from './delete-everything.ts';

/**
 * Used as the answer's message and as the expected text, so the case proves that main's own words
 * replace the default.
 */
const SOME_GONE = 'Some of it is gone.';
const cases: { name: string; answer: ResultEnvelope; type: string; text: string }[] = [
  {
    name: 'a failure without a text kept everything',
    answer: { ok: false, code: 'internal' },
    type: 'error',
    text: 'Delete failed — no data was removed',
  },
  {
    name: 'a failure that came too late says so',
    answer: { ok: false, code: 'unavailable', message: SOME_GONE },
    type: 'error',
    text: SOME_GONE,
  },
  {
    name: 'a deletion stays one when the AI accounts cannot be read afterwards',
    answer: { ok: true, result: {} },
    type: 'success',
    text: 'All data has been deleted',
  },
];

// The fakes sit on the global object and would otherwise outlast these tests.
after(() => {
  for (const name of ['platform', 'localStorage']) Reflect.deleteProperty(globalThis, name);
});

for (const { name, answer, type, text } of cases) {
  test(name, async () => {
    // Any entry but the deletion fails. The successful case thus shows that trouble after the
    // deletion does not turn its outcome into an error.
    const call = async (entry: string) => (entry === 'data.deleteAll' ? answer : { ok: false, code: 'internal' });
    Object.assign(globalThis, { platform: { call }, localStorage: { removeItem() {} } });
    // The answer's ok is also the expected return value.
    assert.equal(await deleteEverything(), answer.ok);
    assert.deepEqual(DeletionStore.getState().outcome, { type, text });
  });
}

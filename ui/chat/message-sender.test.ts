/*
 * Checks the sender of messages against a fake connection that records what goes out and fails on
 * demand. The tests cover the key that marks a repeated try, the rule of one message at a time,
 * the size limit and the error texts.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { MessageSender, type SendStatus } from './message-sender.ts';

/**
 * Each send takes the next entry of `answers`: an error makes it fail, while `null` or an empty
 * list lets it through.
 */
function recordingSender(answers: (Error | null)[] = []) {
  const sent: { text: string; requestKey: string }[] = [];
  const reports: SendStatus[] = [];
  const sender = new MessageSender(
    async (text, requestKey) => {
      // Recorded before the failure is thrown, so failed tries are in `sent` as well.
      sent.push({ text, requestKey });
      const failure = answers.shift();
      if (failure) throw failure;
    },
    (status) => reports.push(status),
  );
  return { sender, sent, reports };
}

test('the same text tried again goes out under the same key, any other under a new one', async () => {
  const { sender, sent } = recordingSender([new Error('offline'), new Error('offline'), null, null]);
  // The first two tries fail and trim to the same text, so they share a key. `hello!` gets a
  // second key, and its success clears the retry, so the last one gets a third.
  for (const text of ['hello', ' hello ', 'hello!', 'hello!']) await sender.submit(text);
  const keys = sent.map(({ requestKey }) => requestKey);
  assert.equal(keys[0], keys[1]);
  assert.equal(new Set(keys).size, 3); // what was sent once may be meant twice
  assert.deepEqual(
    sent.map(({ text }) => text),
    ['hello', 'hello', 'hello!', 'hello!'],
  );
});

test('one message at a time, and none without words', async () => {
  const { sender, sent, reports } = recordingSender();
  // The first call marks itself as sending before it waits, so the second, made in the same turn,
  // is skipped.
  const results = await Promise.all(['one', 'two', '  '].map((text) => sender.submit(text)));
  assert.deepEqual(results, ['sent', 'skipped', 'skipped']);
  assert.equal(sent.length, 1);
  assert.deepEqual(reports, [
    { sending: true, error: '' },
    { sending: false, error: '' },
  ]);
});

/**
 * The spaces around the first text are trimmed before counting. `語` takes three bytes in UTF-8, so
 * 6,000 of them make 18,000 bytes.
 */
const lengths: { name: string; text: string; result: string }[] = [
  { name: 'a message may take 16 KiB', text: ` ${'a'.repeat(16_384)} `, result: 'sent' },
  { name: 'not one byte more', text: 'a'.repeat(16_385), result: 'failed' },
  { name: 'bytes count, not characters', text: '語'.repeat(6_000), result: 'failed' },
];

for (const { name, text, result } of lengths) {
  test(name, async () => {
    const { sender, sent } = recordingSender();
    assert.equal(await sender.submit(text), result);
    assert.equal(sent.length, result === 'sent' ? 1 : 0);
  });
}

test('a failure says why where it can', async () => {
  const { sender, reports } = recordingSender([new Error('That model is not available.'), new Error('')]);
  await sender.submit('hello');
  await sender.submit('hello');
  assert.deepEqual(
    reports.filter(({ error }) => error).map(({ error }) => error),
    ['That model is not available.', 'The message was not sent. Try again.'],
  );
});

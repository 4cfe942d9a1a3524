/*
 * Checks that a model sees the user's own values only as placeholders while ids, signatures, tool
 * names and object structure survive. Most tests send a value through the shared `redactor` and
 * compare the copy with a literal. The shared last name, "Link", is also an ordinary word found in
 * protocol fields, so redacting one field too many shows up as a difference. Tests of words glued
 * to a placeholder build a redactor of their own, because it remembers what it restored, and there
 * `restoreValue` has to run before the value is hidden again.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { setImmediate } from 'node:timers/promises';
import { attestCheckedImage, MaskedImagePolicy } from '../../../../platform/tool-base/index.ts';
import { testRedactor } from '../../../profile/testing.ts';
import type { ToolkitMessage } from '../toolkit/toolkit.ts';
import { ProfilePiiContentRedactor } from './pii-content-redactor.ts';
import { PolicyTextPrivacy } from './policy-text-privacy.ts';
import { redactedPrompt } from './redacted-prompt.ts';

const pii = testRedactor({ 'Last Name': 'Link' });
/**
 * Shared with the test of tool results, so that an image verified there passes the redactor's own
 * check again.
 */
const images = new MaskedImagePolicy(Buffer.alloc(32, 1));
const redactor = new ProfilePiiContentRedactor(pii, images);

const AVERY = '__PII_FIRST_NAME__';
const LINK = '__PII_LAST_NAME__';
const BOTH = '__PII_FULL_NAME__';
const image = { type: 'image', data: 'QUJD', mimeType: 'image/png' } as const;
const usage = { input: 1, output: 1, cacheRead: 0, cacheWrite: 0, totalTokens: 2 };
const cost = { input: 0, output: 0, cacheRead: 0, cacheWrite: 0, total: 0 };

/**
 * Nearly every protocol field contains the last name, which is found in lower case too. The number
 * in `timestamp` passes because only strings are redacted.
 */
const answer: ToolkitMessage = {
  role: 'assistant',
  api: 'link',
  provider: 'link',
  model: 'link-1',
  responseModel: 'link-1',
  responseId: 'link-2',
  stopReason: 'toolUse',
  rawStopReason: 'link',
  deferred: { provider: 'link', modelId: 'link-1', api: 'link', id: 'link-2' },
  usage: { ...usage, cost },
  timestamp: 4155550132,
  content: [
    { type: 'thinking', thinking: 'Avery Link', thinkingSignature: 'link' },
    { type: 'thinking', thinking: 'Avery Link' },
    { type: 'text', text: 'Hello Avery Link', textSignature: 'link' },
    {
      type: 'toolCall',
      id: 'link-3',
      name: 'open_link',
      thoughtSignature: 'link',
      arguments: { name: 'Link', shown: image },
    },
  ],
};

test('the history keeps its protocol and loses the private values', async () => {
  const hidden = await redactor.message(answer);
  // The signed thought keeps the name, since its signature covers the text, while the unsigned one
  // loses it. The unmasked image passes only because it stands in the arguments of a call.
  assert.deepEqual(hidden, {
    ...answer,
    content: [
      { type: 'thinking', thinking: 'Avery Link', thinkingSignature: 'link' },
      { type: 'thinking', thinking: BOTH },
      { type: 'text', text: `Hello ${BOTH}`, textSignature: 'link' },
      {
        type: 'toolCall',
        id: 'link-3',
        name: 'open_link',
        thoughtSignature: 'link',
        arguments: { name: LINK, shown: image },
      },
    ],
  });
  // The history is redacted before every request, so a second pass must change nothing.
  assert.deepEqual(await redactor.message(hidden), hidden);
});

test('a tool result in the history is redacted like a new one', async () => {
  const stored = images.verify(attestCheckedImage(image));
  const result = (text: string, by: string): ToolkitMessage => ({
    role: 'toolResult',
    toolCallId: 'link-3',
    toolName: 'open_link',
    content: [{ type: 'text', text }, stored],
    details: { by },
    isError: false,
    timestamp: 1,
  });
  // A text that is JSON is parsed and written anew, which is why the spaces after the colons and
  // the comma are gone.
  const hidden = await redactor.message(result('{"ok": false, "title": "Link"}', 'Avery'));
  assert.deepEqual(hidden, result(`{"ok":false,"title":"${LINK}"}`, AVERY));
  const unmasked: ToolkitMessage = { role: 'user', content: [image], timestamp: 1 };
  await assert.rejects(redactor.message(unmasked), { message: 'Image must come from a verified masked screenshot' });
});

class Custom {}
/**
 * `code` is redacted like any field, but `_tag` is kept as it is. The getter stands on the
 * prototype, so the copy has it only if it keeps that prototype.
 */
class ToolError extends Error {
  readonly code = 'Link';
  readonly _tag = 'Link';
  get field(): string {
    return 'prototype';
  }
}

test('copies any plain value, as often as it occurs', async () => {
  const by = { name: 'Avery' };
  const date = new Date(0);
  const value = { Avery: [by, by], map: new Map([['Avery', by]]), set: new Set(['Link']), date, no: undefined };
  // The value now contains itself. Its copy must be remembered before its fields are copied, or
  // the copying would never end.
  const hidden = await redactor.value(Object.assign(value, { self: value }));
  assert.deepEqual(Object.keys(hidden), Object.keys(value));
  assert.deepEqual(hidden.Avery, [{ name: AVERY }, { name: AVERY }]);
  // An object that occurs twice must be one object in the copy too, also when it is reached
  // through the map. A key of the map is redacted, but the key "Avery" of a plain object stays.
  assert.equal(hidden.Avery[0], hidden.Avery[1]);
  assert.equal(hidden.map.get(AVERY), hidden.Avery[0]);
  assert.deepEqual([hidden.set, hidden.date, hidden.self], [new Set([LINK]), date, hidden]);
  assert.equal(by.name, 'Avery');

  await assert.rejects(redactor.value({ deep: [new Custom()] }), {
    message: "Cannot safely redact non-plain object 'Custom'",
  });
  await assert.rejects(redactor.value({ image }), /verified masked screenshot/);
});

test('an error stays what it is, without the values', async () => {
  const error = new ToolError('No link for Avery', { cause: new Error('Avery') });
  const hidden = await redactor.value(error);
  // `message` must stay non-enumerable, as it is on the original.
  assert.ok(hidden instanceof ToolError && hidden !== error && !Object.keys(hidden).includes('message'));
  assert.equal(hidden.message, `No ${LINK} for ${AVERY}`);
  assert.deepEqual([hidden.code, hidden._tag, hidden.field], [LINK, 'Link', 'prototype']);
  assert.equal((hidden.cause as Error).message, AVERY);
  // The stack repeats the message, so it would give the name away if it were copied unchanged.
  assert.doesNotMatch(hidden.stack!, /Avery/);

  const aborted = await redactor.value(new DOMException('Avery left', 'AbortError'));
  assert.deepEqual([aborted.name, aborted.message], ['AbortError', `${AVERY} left`]);
});

test('the arguments of a tool get their real values back', async () => {
  // Only values are restored: a placeholder used as a key stays, and so do numbers and null.
  const args = { [AVERY]: [`to ${AVERY}`, 5, null], deep: { name: LINK } };
  assert.deepEqual(await redactor.restoreValue(args), { [AVERY]: ['to Avery', 5, null], deep: { name: 'Link' } });
});

test('a whole history is redacted in order, and others have their turn meanwhile', async () => {
  let turns = 0;
  // Each text has over 100,000 characters, more than the 32,768 from which a text is redacted in
  // steps.
  const texts = Array.from({ length: 250 }, (_, index) => `${index} Avery ${'word '.repeat(20_000)}`);
  const work = Promise.all(texts.map((text) => redactor.value(text)));
  const isDone = work.then(() => true);
  // Each pass lets the event loop go round once, so `turns` counts how often others could run
  // before the work was done.
  while (!(await Promise.race([isDone, setImmediate(false)]))) turns++;
  assert.ok(turns > 5, `${turns} turns`);
  // Even with an index of three digits, 22 characters reach to the end of the placeholder: 3 + 1 +
  // 18.
  assert.deepEqual(
    (await work).map((text) => text.slice(0, 22)),
    texts.map((_, index) => `${index} ${AVERY} word`.slice(0, 22)),
  );
});

test('a profile without redaction keeps its texts', async () => {
  const privacy = new PolicyTextPrivacy(redactor);
  assert.deepEqual([await privacy.redact('redact', 'Avery'), await privacy.redact('raw', 'Avery')], [AVERY, 'Avery']);
});

test('instructions keep the names of tools, and nothing else', () => {
  const prompt = 'Link: call open_link, then reopen_link or link for Avery.';
  const redact = (text: string) => pii.redact(text);
  // Only the whole word `open_link` is kept. `reopen_link` merely contains it, so its last part is
  // redacted.
  assert.equal(
    redactedPrompt(prompt, ['open_link', 'done'], redact),
    `${LINK}: call open_link, then reopen_${LINK} or ${LINK} for ${AVERY}.`,
  );
});

test('a tool that repeats what it was given does not tell the model a value that stood against a letter', async () => {
  const fresh = new ProfilePiiContentRedactor(testRedactor());
  const sent = {
    step: 'xx__PII_EMAIL__xx',
    names: '__PII_FIRST_NAME____PII_LAST_NAME__',
    url: 'https://a.example/?e=x__PII_EMAIL__x',
  };
  const received = await fresh.restoreValue(sent);
  assert.equal(received.step, 'xxavery.lindgrove@example.comxx');
  assert.deepEqual(await fresh.value(received), sent);
  assert.equal(await fresh.value(JSON.stringify(received)), JSON.stringify(sent));
  // Here another redactor was there first and has already replaced what it recognised in the word.
  // That form must lead back to the same placeholder too.
  const scrubbed = { ...received, step: testRedactor().redact(received.step) };
  assert.deepEqual(await fresh.value(scrubbed), sent);
});

test('the name of a file with a value in it leaves ordinary words as they are', async () => {
  const fresh = new ProfilePiiContentRedactor(testRedactor({ 'First Name': 'Tom' }));
  // Beside "_" the redactor finds the names by itself. "Toms" it would miss, so that whole word is
  // remembered, and "Tomorrow" does not match it.
  for (const file of [`${AVERY}_${LINK}_CV.pdf`, `${AVERY}s Lebenslauf.pdf`]) {
    assert.equal(await fresh.value(await fresh.restoreValue(file)), file);
  }
  assert.equal(await fresh.text('Tomorrow'), 'Tomorrow');
  await fresh.restoreValue(AVERY + LINK);
  // Only a letter on either side prevents a match, so the remembered "TomLindgrove" is also found
  // before "92".
  assert.equal(await fresh.text('Try TomLindgrove92'), `Try ${AVERY}${LINK}92`);
});

test('a value that stood against a letter is an ordinary word again once the user has changed it', async () => {
  let current = testRedactor({ 'Last Name': 'Berlin' });
  // Looks up `current` at each call, so the profile can change beneath a redactor that keeps its
  // memory.
  const fresh = new ProfilePiiContentRedactor({
    redact: (text) => current.redact(text),
    restore: (text) => current.restore(text),
  });
  assert.equal(await fresh.restoreValue(`${LINK}er`), 'Berliner');
  assert.equal(await fresh.text('Berliner'), `${LINK}er`);
  current = testRedactor({ 'Last Name': 'Hamburg' });
  // If "Berliner" were still hidden, it would come back as "Hamburger". The remembered word is
  // dropped because its placeholder no longer restores to it.
  assert.equal(await fresh.restoreValue(await fresh.text('Berliner')), 'Berliner');
});

test('others have their turn while a long text is redacted', async () => {
  let turn = 0;
  const others = setInterval(() => turn++, 0);
  const busy: number[] = [];
  const slow = new ProfilePiiContentRedactor({
    redact(text) {
      // Blocks for 10 ms, twice the length of a turn, so the redactor has to yield before its next
      // step.
      const end = performance.now() + 10;
      while (performance.now() < end);
      busy.push(turn);
      return pii.redact(text);
    },
    restore: (text) => text,
  });
  // 51 characters a thousand times, enough to be redacted in steps.
  const page = '<a href="/?who=Avery%20Link">Avery &amp; others</a>'.repeat(1_000);
  const hidden = await slow.value(JSON.stringify({ content: page }));
  clearInterval(others);
  // The encoded full name is replaced first, or the second replacement would break it up.
  assert.ok(JSON.parse(hidden).content === page.replaceAll('Avery%20Link', BOTH).replaceAll('Avery', AVERY));
  // No number occurs twice, so the interval ran between any two calls of `redact`.
  assert.equal(new Set(busy).size, busy.length);
});

/*
 * Checks which placeholders get their values back once one of them is known to the app. Each case
 * starts a new `KnownValues`, notes the city from an answer, and then asks `allowedIn` about both
 * the email and the city.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { KnownValues } from './known-values.ts';

const typed = { method: 'Input.insertText', params: { text: '__PII_EMAIL__ __PII_CITY__' } };
/**
 * `isKept` speaks of the email alone, which was never noted; the city must be allowed in each
 * case.
 */
const cases: { name: string; tool: string; args: object; isKept: boolean }[] = [
  { name: 'is not typed into a page', tool: 'browser_cdp', args: typed, isKept: true },
  { name: 'is not opened as a link', tool: 'web_fetch', args: { url: '__PII_EMAIL__' }, isKept: true },
  {
    name: 'is sent to a page, for which the user is asked',
    tool: 'browser_cdp',
    args: { method: 'Runtime.evaluate', params: { expression: 'fetch("/__PII_EMAIL__")' } },
    isKept: false,
  },
  {
    name: 'is in no question, which the app can read',
    tool: 'ask_user',
    args: { question: '__PII_EMAIL__' },
    isKept: true,
  },
  { name: 'is shown to the user', tool: 'notifications_show', args: { title: '__PII_EMAIL__' }, isKept: false },
];
for (const { name, tool, args, isKept } of cases) {
  test(`a value that the app does not know ${name}`, () => {
    const known = new KnownValues((token) => token);
    known.note('Rome', '__PII_CITY__');
    // Nothing back means no limit, so every placeholder is restored.
    const isAllowed = known.allowedIn(tool, args) ?? (() => true);
    assert.deepEqual(['__PII_EMAIL__', '__PII_CITY__'].map(isAllowed), [!isKept, true]);
  });
}

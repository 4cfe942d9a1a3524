/*
 * Checks the counts of `computeCoverage` on one form in which controls are reached by id, name,
 * selector or not at all.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { computeCoverage } from './coverage.ts';
import type { FieldTarget } from './form-adapter.ts';
import { parsePage } from './page-document.ts';

const target = (id: string, rest: Partial<FieldTarget> = {}): [string, FieldTarget] => [
  id,
  { id, label: '', role: 'text', action: 'type', ...rest },
];

test('each control of a form counts for the first field that reaches it, or as unseen', () => {
  const page = parsePage(`<html><body><form>
    <input id="gender-1" type="radio"><input id="gender-2" type="radio"><input id="gender-3" type="radio">
    <input name="email"><textarea id="note"></textarea><select data-control-id="city"></select>
    <input type="HIDDEN" name="token"><input class="trap"><input></form></body></html>`);
  const genders = new Map([1, 2, 3].map((number) => [`gender-${number}`, number]));
  // The three radios make one claimed field and two grouped options. The email field is reached by
  // its name although its selector is broken. "other" takes the textarea first, so "note" finds
  // nothing left and, like "gone", counts nowhere.
  const targets = new Map([
    target('gender', { provenance: 'schema', optionTargets: genders }),
    target('email', { css: '[[', provenance: 'schema' }),
    target('other', { css: '#note' }),
    target('note'),
    target('gone', { css: '#gone' }),
  ]);
  const input = {
    formRoot: page.querySelector('form')!,
    result: { targets },
    exclusions: ['.trap', ']'],
    schema: 4,
    conditional: 1,
  };
  // Unseen are the select, named by its `data-control-id`, and the last input, which has no
  // identifier and so gives an empty text.
  assert.deepEqual(computeCoverage(input), {
    ...{ schema: 4, conditional: 1, claimed: 2, rendered: 1, groupedOptions: 2 },
    ...{ unseen: 2, unseenIds: ['city', ''] },
  });
});

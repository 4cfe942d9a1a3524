/*
 * Checks the edits of the six sign-in code boxes and the rule that maps a sign-in state to a
 * screen. The edits work on plain values, so no component is rendered. Each table row gives an
 * edit, the digits expected in the boxes afterwards and the box expected to have the focus.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { type CodeBoxes, EMPTY_CODE, eraseCodeDigit, joinCode, parsePastedCode, typeCodeDigits } from './code-boxes.ts';
import { onboardingStep } from './onboarding-screens.ts';

/**
 * Pads to six boxes and turns blanks into empty ones: '12' gives '1', '2' and four empty boxes,
 * and ' 2' leaves the first box empty.
 */
const boxes = (text: string): CodeBoxes => [...text.padEnd(6)].map((it) => it.trim());

// The edits are computed while this table is built, before their tests run, so one that throws
// stops the whole file.
for (const { what, edit, result, focus } of [
  { what: 'a digit moves on', edit: typeCodeDigits(EMPTY_CODE, 0, '4'), result: '4', focus: 1 },
  {
    what: 'a digit before the old one replaces it',
    edit: typeCodeDigits(boxes('12'), 0, '91'),
    result: '92',
    focus: 1,
  },
  {
    what: 'a digit behind the old one replaces it',
    edit: typeCodeDigits(boxes('12'), 0, '19'),
    result: '92',
    focus: 1,
  },
  { what: 'the same digit again moves on', edit: typeCodeDigits(boxes('12'), 0, '11'), result: '12', focus: 1 },
  { what: 'digits of other keyboards count', edit: typeCodeDigits(EMPTY_CODE, 0, '١۲３'), result: '123', focus: 3 },
  { what: 'a letter does nothing', edit: typeCodeDigits(boxes('1'), 1, 'x'), result: '1', focus: 1 },
  { what: 'a cleared box keeps the focus', edit: typeCodeDigits(boxes('12'), 0, ''), result: ' 2', focus: 0 },
  { what: 'what does not fit is dropped', edit: typeCodeDigits(boxes('12'), 2, '345678'), result: '123456', focus: 5 },
  { what: 'erasing an empty box takes the one before', edit: eraseCodeDigit(boxes('123'), 3), result: '12', focus: 2 },
  { what: 'nothing stands before the first box', edit: eraseCodeDigit(EMPTY_CODE, 0), result: '', focus: 0 },
  { what: 'a pasted code', edit: parsePastedCode(' 12 34-56\n')!, result: '123456', focus: 5 },
]) {
  test(`sign-in code: ${what}`, () => assert.deepEqual(edit, { boxes: boxes(result), focus }));
}

test('only a whole code counts', () => {
  assert.deepEqual([joinCode(boxes('12345')), joinCode(boxes('123456'))], [null, '123456']);
  // A pasted text is taken whole or not at all: seven digits give null, whereas typing too many
  // drops the rest.
  assert.deepEqual(['12345', 'Code 123456', '1234567'].map(parsePastedCode), [null, null, null]);
});

test('the sign-in decides which screens can be seen', () => {
  const [user, guest] = [true, false].map((signedIn) => ({ signedIn, email: null, done: false }));
  // For a signed-in user 'code' lies behind, and for a guest 'ready' lies ahead, so both are
  // replaced.
  assert.deepEqual(
    [onboardingStep(user!, 'code'), onboardingStep(user!, 'ready'), onboardingStep(guest!, 'ready')],
    ['connect', 'ready', 'sign-in'],
  );
  assert.equal(onboardingStep(guest!, 'trouble'), 'trouble');
});

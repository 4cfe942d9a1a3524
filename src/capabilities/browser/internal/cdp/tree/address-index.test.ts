/*
 * Checks how a control is found by its own name or by that of a group around it, and what is said
 * when the address fits none or several. Most cases run against one shared form, through both
 * `resolveAddress`, which wants a single match or gives an error text, and `resolveAddressAll`,
 * which returns every match. The last two tests build trees of their own to check the limit on
 * offered names and the number of name comparisons.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { indexAddressableNodes, resolveAddress, resolveAddressAll } from './address-index.ts';
import { axNodes } from './testing-tree.ts';

const textbox = (name: string) => ({ role: 'textbox', name });
const group = (name: string, ...children: Parameters<typeof axNodes>) => ({ role: 'group', name, children });

/**
 * The order matters, as the expected paths and the groups offered in errors follow it. The blank
 * group adds nothing to a path, the field that is not in the page gets no entry, and the listbox
 * is an entry itself but no group for its option.
 */
const FORM = indexAddressableNodes(
  axNodes(
    group('Applicant', textbox('First name *'), textbox('E-mail')),
    group('Emergency contact', group(' ', textbox('First name'))),
    textbox('First name'),
    group('Education', group('School', textbox('City'), { role: 'button', name: 'Add' })),
    group('Résumé/CV', textbox(''), { role: 'combobox', name: 'Kind' }),
    group('Phone', textbox('Number')),
    textbox('Phone'),
    { ...textbox('Not in the page'), isInPage: false },
    { role: 'listbox', name: 'Languages', children: [{ role: 'option', name: 'Dutch' }] },
  ),
);
const FIELDS = ['textbox', 'combobox'];

test('controls know the named groups around them', () => {
  assert.deepEqual(
    FORM.map(({ name, groupPath }) => [...groupPath, name].join(' > ')),
    [
      'Applicant > First name *',
      'Applicant > E-mail',
      'Emergency contact > First name',
      'First name',
      'Education > School > City',
      'Education > School > Add',
      'Résumé/CV > ',
      'Résumé/CV > Kind',
      'Phone > Number',
      'Phone',
      'Languages',
      'Dutch',
    ],
  );
});

/**
 * `is` is the name of the expected control. Roles narrow the choice first: `Education` holds a
 * textbox and a button, so it answers for `City` only because the button is not among the default
 * roles.
 */
const found: { name: string; asked: string; roles?: string[]; is: string }[] = [
  { name: 'case, hyphens, blanks and marks at the end do not count', asked: ' e mail: ', is: 'E-mail' },
  { name: 'a group answers for its only control', asked: 'education', is: 'City' },
  { name: 'so does the group within it', asked: 'School', roles: ['button'], is: 'Add' },
  { name: 'a name of its own beats that of a group', asked: 'Phone', is: 'Phone' },
  { name: 'an empty name means the control without one', asked: '', is: '' },
];

for (const { name, asked, roles = FIELDS, is } of found) {
  test(name, () => {
    // The role is compared too, and the entry must exist, or destructuring fails the test.
    const { backendId } = FORM.find((entry) => entry.name === is && roles.includes(entry.role))!;
    assert.deepEqual(resolveAddress(FORM, asked, roles), { backendId });
    assert.deepEqual(resolveAddressAll(FORM, asked, roles), [backendId]);
  });
}

/**
 * `all` is how many matches `resolveAddressAll` gives where `resolveAddress` refuses. `First name
 * *` counts as `First name`, which makes three; one of them stands outside any group and is
 * offered as `(no group)`. Both controls of `Résumé/CV` share that group, so no group is suggested
 * to tell them apart.
 */
const refused: { name: string; asked: string; roles?: string[]; error: string; all: number }[] = [
  {
    name: 'several controls of one name',
    asked: 'First name',
    error:
      'ambiguous: 3 textbox/combobox fields named "First name". Qualify by enclosing group, one of: ["Applicant","Emergency contact","(no group)"].',
    all: 3,
  },
  {
    name: 'several controls in a group',
    asked: 'Résumé/CV',
    error: 'ambiguous: 2 textbox/combobox fields under a group named "Résumé/CV".',
    all: 2,
  },
  {
    name: 'no such control',
    asked: 'The "best"',
    roles: ['button', 'option'],
    error: 'no button/option field named "The \\"best\\"". Available: ["Add","Dutch"].',
    all: 0,
  },
];

for (const { name, asked, roles = FIELDS, error, all } of refused) {
  test(name, () => {
    assert.deepEqual(resolveAddress(FORM, asked, roles), { error });
    assert.equal(resolveAddressAll(FORM, asked, roles).length, all);
  });
}

test('of many names, the first twelve are offered', () => {
  // Index 0 gives an empty name, which is not offered, so the expected list runs from 1 to 12 out
  // of 19 named fields.
  const many = indexAddressableNodes(axNodes(...Array.from({ length: 20 }, (_, index) => textbox(`${index || ''}`))));
  const offered = JSON.stringify(Array.from({ length: 12 }, (_, index) => `${index + 1}`));
  assert.deepEqual(resolveAddress(many, 'x', FIELDS), {
    error: `no textbox/combobox field named "x". Available: ${offered}.`,
  });
});

test('the name of a group is compared once, however many controls are in it', () => {
  const [first, ...others] = indexAddressableNodes(
    axNodes({ role: 'group', name: 'Address', children: Array.from({ length: 50 }, () => textbox('Line')) }),
  );
  let reads = 0;
  const get = () => {
    reads++;
    return 'Address';
  };
  // A getter in place of the group's name counts how often it is read, also through other controls
  // if they hold the same path array. No field is called `address`, so all 50 are found by their
  // group.
  Object.defineProperty(first!.groupPath, 0, { get });
  assert.equal(resolveAddressAll([first!, ...others], 'address', FIELDS).length, 50);
  assert.equal(reads, 1);
});

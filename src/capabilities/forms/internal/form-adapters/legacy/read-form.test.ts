/*
 * Runs readFormFromSnapshots on small hand-written snapshots and compares each field as "role
 * label". The cases cover which lines count as fields and how radios and checkboxes are grouped
 * under the question near them.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { readFormFromSnapshots } from './read-form.ts';

/**
 * Indentation in lines matters, as it shows what contains what. Lines without a ref, buttons and
 * links are expected to give no field, and options without a question are joined with " | ".
 */
const cases: { name: string; lines: string; fields: string[] }[] = [
  {
    name: 'controls by their kind, without those that serve others',
    lines: `
      textbox "Email *" [required, ref=e1]
      combobox "City" [ref=e2]: Lima
        button "Clear City" [ref=e3]
      spinbutton "Age" [ref=e4]
      textbox "Without a ref"
      link "Jobs" [ref=e5]
      checkbox "I agree" [ref=e6]`,
    fields: ['text Email *', 'select City', 'number Age', 'checkbox I agree'],
  },
  {
    name: 'two questions with the same options',
    lines: `
      group "Work permit? *" [ref=e1]
        StaticText "Work permit? " [ref=e2]
        StaticText "*" [ref=e3]
        radio "Yes" [ref=e4]
        radio "No" [ref=e5]
      group "Sponsorship?" [ref=e6]
        radio "Yes" [ref=e7]
        radio "No" [ref=e8]`,
    fields: ['radio Work permit?', 'radio Sponsorship?'],
  },
  {
    name: 'options with lines of their own',
    lines: `
      heading "Gender" [ref=e1]
      list "" [ref=e2]
        listitem "" [ref=e3]
          LabelText "" [ref=e4]
            StaticText "Female" [ref=e5]
          radio "Female" [ref=e6]
        listitem "" [ref=e7]
          group "" [ref=e8]
          LabelText "" [ref=e9]
            StaticText "Male" [ref=e10]
          radio "Male" [ref=e11]`,
    fields: ['radio Gender'],
  },
  {
    name: 'options without a question',
    lines: `
      checkbox "News" [ref=e1]
      checkbox "Offers" [ref=e2]`,
    fields: ['checkbox News | Offers'],
  },
];

for (const { name, lines, fields } of cases) {
  test(`reads from a snapshot ${name}`, () => {
    // Puts the dash of a real snapshot before the first word and keeps the indentation: an
    // indented radio "Yes" becomes - radio "Yes" at the same depth.
    const snapshot = lines.replace(/^( *)(?=\w)/gm, '$1- ');
    assert.deepEqual(
      readFormFromSnapshots(snapshot, snapshot).map(({ role, label }) => `${role} ${label}`),
      fields,
    );
  });
}

/*
 * Runs the Ashby scan over small HTML pages and compares the fields it gives. In the table of
 * cases, one question of the schema and one box on the page share a path, and the case says what
 * the field holds beyond its id and label. The last test scans without a schema, so its controls
 * have to be found from the page alone.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { Control } from '../page-controls/control.ts';
import { parsePage } from '../page-document.ts';
import type { AshbySchemaField } from './posting-schema.ts';
import { scanAshby } from './scan.ts';

/**
 * Holds both kinds of quotes, so a selector that fails to escape the single one finds no box. The
 * markup below writes the double ones as entities.
 */
const PATH = `it's "a"`;
const box = (content: string) =>
  `<div data-field-path="it's &quot;a&quot;"><label class="ashby-application-form-question-title">Why?</label>${content}</div>`;
/**
 * The space at the end of the label must not reach the option: the expected texts have none.
 */
const member = (id: string, text: string) => `<input type="radio" id="${id}"><label for="${id}">${text} </label>`;

const cases: {
  name: string;
  type?: AshbySchemaField['type'];
  hidden?: boolean;
  html: string;
  field: object;
}[] = [
  {
    name: 'options with the same text stay apart',
    type: 'ValueSelect',
    html: box(member('1', 'Other') + member('2', 'Yes') + member('3', 'Other')),
    field: {
      role: 'radio-group',
      options: [
        { id: '1', text: 'Other' },
        { id: '2', text: 'Yes' },
        { id: '3', text: 'Other' },
      ],
    },
  },
  {
    name: 'two buttons need no checkbox behind them',
    type: 'Boolean',
    html: box('<button data-option="yes">Yes</button><button data-option="no">No</button>'),
    field: { role: 'select', options: ['Yes', 'No'] },
  },
  {
    name: 'an unknown question is answered in the control that it has',
    type: 'Unknown',
    html: box('<input type="hidden"><textarea></textarea>'),
    field: { role: 'textarea' },
  },
  {
    name: 'a question without a control is left to the user',
    type: 'Date',
    html: box('<canvas></canvas>'),
    field: { role: 'text', needsInput: true },
  },
  {
    name: 'a question with another control than its kind has is left to the user, and named once',
    type: 'String',
    html: box('<input type="file">'),
    field: { role: 'file', needsInput: true },
  },
  {
    name: 'a hidden question that the page shows all the same is left to the user',
    type: 'Location',
    hidden: true,
    html: box('<input role="combobox" required>'),
    field: { role: 'select', needsInput: true, required: true, selectionMode: 'single', optionsTruncated: true },
  },
];

for (const { name, type, hidden = false, html, field } of cases) {
  test(name, () => {
    // A hidden input and a captcha's textarea stand outside the box. Neither may become a field or
    // count as unseen.
    const dom = parsePage(`<html><body>${html}<input type="hidden"><textarea class="g-recaptcha-response"></textarea>`);
    // The comparison is strict, so a backend id that slipped into a field or an option would fail
    // the case.
    const controls = [...dom.querySelectorAll('input')].map((element, at) => ({ element, backendId: at }) as Control);
    const question = { path: PATH, title: 'Why?', type: type!, required: false, hidden, options: [] };
    const { fields, coverage } = scanAshby({ controls, dom, schema: [question] });
    assert.deepEqual(fields, [{ id: PATH, label: 'Why?', ...field }]);
    assert.deepEqual(coverage?.unseenIds, []);
  });
}

test('controls beside the questions are told of, each by an id of its own', () => {
  const dom = parsePage(
    '<html><body><label>Team <input></label><label>Team <input></label><select id="lang"></select>',
  );
  const { fields, coverage } = scanAshby({ controls: [], dom });
  // Gives undefined for a field that is not left to the user, so one list checks both the flag and
  // the id.
  assert.deepEqual(
    fields.map(({ id, needsInput }) => needsInput && id),
    ['ashby:rendered:text:Team:0', 'ashby:rendered:text:Team:1', 'lang'],
  );
  assert.equal(coverage?.unseen, 0);
});

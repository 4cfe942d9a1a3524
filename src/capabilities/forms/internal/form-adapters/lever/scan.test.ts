/*
 * Checks detection and scanning on small pieces of HTML, parsed without a browser. Each row of the
 * two tables becomes one test: `pages` pairs an address and a form with whether it is detected,
 * and `questions` pairs markup with the one field it must yield. The controls are numbered by
 * their position in the document, which lets a row name the expected target of an option by a
 * small number.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { PageReader } from '../form-adapter.ts';
import type { Control } from '../page-controls/control.ts';
import { parsePage } from '../page-document.ts';
import { detectLever } from './apply-page.ts';
import { scanLever } from './scan.ts';

const POSTING = 'https://jobs.lever.co/acme/0b2a4b7e-0000-4000-8000-1234567890ab';

/**
 * `form` is only an opening tag, put before the name input; the parser closes it. Where it is
 * empty, the input stands outside any form.
 */
const pages: { name: string; url: string; form: string; isLever: boolean }[] = [
  { name: 'the form of a posting', url: `${POSTING}/apply?source=x`, form: '<form>', isLever: true },
  { name: 'the description of a posting', url: POSTING, form: '', isLever: false },
  {
    name: 'a form on a site of the company',
    url: 'https://acme.example/jobs',
    form: '<form id="application-form">',
    isLever: true,
  },
  { name: 'any other form', url: 'https://acme.example/jobs', form: '<form>', isLever: false },
  { name: 'an address that only looks alike', url: POSTING.replace('https', 'http'), form: '<form>', isLever: false },
];

for (const { name, url, form, isLever } of pages) {
  test(`${name} is ${isLever ? 'read' : 'left to others'}`, async () => {
    const dom = parsePage(`<body>${form}<input data-qa="name-input">`);
    // The cast is enough because detection reads nothing but `url` and `dom`.
    assert.equal(await detectLever({ url, dom: async () => dom } as PageReader), isLever);
  });
}

const radio = (name: string, text: string) =>
  `<label><input type="radio" name="${name}" value="${text}">${text}</label>`;
/**
 * The classes go on both elements, since the block tells whether a question is custom and the
 * label tells its type. With `custom-question` first on the label, the type is read as `unknown`,
 * and the role comes from the control itself.
 */
const question = (label: string, controls: string, classes = '') =>
  `<li class="application-question ${classes}"><div class="application-label ${classes}">${label}</div><div>${controls}</div></li>`;

/**
 * `options` maps the id of each option to the number of its control, in the order in which the
 * options must appear.
 */
const questions: { name: string; html: string; field: object; options?: Record<string, number> }[] = [
  {
    name: 'options with the same text stay apart',
    html: question(
      'Which?',
      ['Other', 'Yes', 'Other'].map((it) => radio('cards[a][field0]', it)).join(''),
      'custom-question multiple-choice',
    ),
    field: { id: 'cards[a][field0]', label: 'Which?', role: 'radio-group' },
    options: { Other: 1, Yes: 2, 'Other #2': 3 },
  },
  {
    name: 'a question of the law can have radio buttons',
    html: question('Disability', ['Yes', 'No'].map((it) => radio('eeo[disability]', it)).join('')),
    field: { id: 'eeo[disability]', label: 'Disability', role: 'radio-group' },
    options: { Yes: 1, No: 2 },
  },
  {
    name: 'radio buttons of an unknown question are one field',
    html: question('Shift', ['Day', 'Night'].map((it) => radio('shift', it)).join('')),
    field: { id: 'shift', label: 'Shift', role: 'radio-group' },
    options: { Day: 1, Night: 2 },
  },
  {
    name: 'a consent goes without the link behind it',
    html: question(
      '',
      '<input type="hidden" name="consent[store]"><label><input type="checkbox" name="consent[store]" required> I\n agree.✱ <a>Policy</a></label>',
    ),
    field: { id: 'consent[store]', label: 'I agree.', role: 'checkbox', required: true },
  },
  {
    name: 'a link without a label has its name',
    html: question(' ', `<input name="urls[Pat's]">`),
    field: { id: "urls[Pat's]", label: "Pat's", role: 'text' },
  },
  {
    name: 'a picker of the page is left to the user',
    html: question(
      'School',
      '<input name="cards[a][field0]"><div class="dropdown-container"></div>',
      'custom-question university',
    ),
    field: { id: 'cards[a][field0]', label: 'School', role: 'text', needsInput: true },
  },
  {
    name: 'a control that says nothing of itself is told of',
    html: '<input>',
    field: { id: 'sweep-1', label: '', role: 'text', needsInput: true },
  },
];

for (const { name, html, field, options } of questions) {
  test(name, () => {
    // The name input makes the form detectable as the root and takes number 0, so the controls of
    // a row count from 1.
    const dom = parsePage(`<body><form id="application-form"><input name="name" data-qa="name-input">${html}</form>`);
    const elements = [...dom.querySelectorAll('input')];
    const controls = elements.map((element, backendId) => ({ element, backendId }) as Control);
    const { fields, targets, coverage } = scanLever({ controls, dom });
    // Leaves out the name input that each page has, so a row fails if its markup yields more than
    // one field or none.
    const found = fields.filter(({ id }) => id !== 'name');
    // The second `Other` has the id `Other #2` but still shows the text `Other`.
    const texts = Object.keys(options ?? {}).map((id) => ({ id, text: id.replace(' #2', '') }));
    assert.deepEqual(found, [{ ...field, ...(options && { options: texts }) }]);
    // For a row without options both sides are undefined, so this also checks that a single field
    // has no option targets.
    assert.deepEqual(targets.get(found[0]!.id)?.optionTargets, options && new Map(Object.entries(options)));
    assert.deepEqual(coverage?.unseenIds, []);
  });
}

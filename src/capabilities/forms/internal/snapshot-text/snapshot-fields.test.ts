import assert from 'node:assert/strict';
import { test } from 'node:test';
import { type SnapshotElement, scanSnapshotToFields } from './snapshot-fields.ts';

const field = (role: SnapshotElement['role'], name: string, rest: Partial<SnapshotElement> = {}): SnapshotElement => ({
  role,
  name,
  refId: '',
  required: false,
  ...rest,
});

const cases: { name: string; lines: string[]; fields: SnapshotElement[] }[] = [
  { name: 'no node lines', lines: ['', 'Email', '--'], fields: [] },
  {
    name: 'values, which may hold brackets, and attributes of either form',
    lines: [
      '- textbox "Email *" [required, ref=e6]: Ada [x]: y',
      '- textbox "Phone" [required] [ref=e7]',
      '- textbox "City": Lima',
      '- textarea "About" [ref=e8]',
      '  - StaticText "Me"',
    ],
    fields: [
      field('text', 'Email', { refId: '@e6', required: true, value: 'Ada [x]: y' }),
      field('text', 'Phone', { refId: '@e7' }),
      field('text', 'City'),
      field('textarea', 'About', { refId: '@e8', value: 'Me' }),
    ],
  },
  {
    name: 'captions of controls without a name',
    lines: [
      '- StaticText "Your name"',
      '- StaticText " ✱"',
      '- textbox ""',
      '- text: "Motive"',
      '- textbox "Type here..."',
      '- StaticText "Lost"',
      '- StaticText "ADDRESS"',
      '- textbox ""',
      '- LabelText ""',
      '  - StaticText "CITY"',
      '  - combobox "Select..." [ref=e1]',
      '    - option "Lima"',
      '    - option "Cusco" [selected=true]',
      '- LabelText ""',
      '  - StaticText "Street"',
      '- textbox ""',
    ],
    fields: [
      field('text', 'Your name', { required: true }),
      field('text', 'Motive'),
      field('select', 'CITY', { refId: '@e1', value: 'Cusco', options: ['Lima', 'Cusco'] }),
      field('text', 'Street'),
    ],
  },
  {
    name: 'groups of options',
    lines: [
      '- group "Visa?*"',
      '  - radio "Yes" [checked=false, ref=e1]',
      '  - LabelText ""',
      '    - radio "No" [checked, ref=e2]',
      '- StaticText "Days"',
      '- group ""',
      '  - checkbox "Mon" [checked=true]',
      '  - checkbox "Tue" [checked=true]',
      '  - checkbox "Wed" [checked=mixed]',
      '- group "Terms"',
      '  - checkbox "I agree" [checked=false]',
      '- group "One"',
      '  - radio "Alone" [checked=true]',
      '- listitem ""',
      '  - text: Team',
      '  - list ""',
      '    - listitem ""',
      '      - radio "Red" [checked=false]',
      '    - listitem ""',
      '      - radio "Blue" [checked=false]',
    ],
    fields: [
      field('radio', 'Visa?', { refId: '@e1', required: true, value: 'No', options: ['Yes', 'No'] }),
      field('checkbox', 'Days', { value: 'Mon, Tue', options: ['Mon', 'Tue', 'Wed'] }),
      field('checkbox', 'Terms'),
      field('radio', 'Team', { options: ['Red', 'Blue'] }),
    ],
  },
  {
    name: 'files',
    lines: [
      '- group "Photo"',
      '  - button "Remove file"',
      '  - button "Attach" [ref=e3]',
      '- group "Your CV"',
      '- group "Other"',
      '  - textbox "Link"',
    ],
    fields: [field('file', 'Photo', { refId: '@e3' }), field('file', 'Your CV'), field('text', 'Link')],
  },
  {
    name: 'lines out of order',
    lines: [
      '  - main',
      '      - textbox "Inside"',
      '    - textbox "Between"',
      '      - textbox "Below"',
      '  - textbox "After"',
      '- textbox "Outside"',
    ],
    fields: [field('text', 'Inside'), field('text', 'After')],
  },
];

for (const { name, lines, fields } of cases) {
  test(`fields of a snapshot: ${name}`, () => assert.deepEqual(scanSnapshotToFields(lines.join('\n')), fields));
}

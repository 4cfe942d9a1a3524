/*
 * Checks how accessibility trees become indented text, both in the forms with refs and in the one
 * for readers who go by names. One test takes its tree from a real page in a running browser; the
 * others build theirs in memory, mostly with axNodes, whose backend ids follow the order of the
 * branches, depth first. Texts are compared whole, so a change of indent, quoting or attribute
 * order breaks these tests.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { AXNode } from '../../../../../shared/web/ax-tree.ts';
import { evaluate, startTestPages } from '../../../../../shell/chromium/testing/pages.ts';
import { formatInteractiveSnapshot, formatSnapshotFromAXNodes, getProp } from './snapshot-text.ts';
import { axNodes } from './testing-tree.ts';

const lines = (...them: string[]) => them.join('\n');
const full = (nodes: AXNode[]) => formatSnapshotFromAXNodes(nodes, false).text;

test('a real page as text', async () => {
  const shell = await startTestPages((_, response) => {
    response.setHeader('content-type', 'text/html');
    response.end(`<!doctype html><title>Jobs</title>
      <h1>Apply</h1>
      <fieldset><legend>Contact</legend>
        <label>Email <input required value="Ada"></label>
        <label><input type="checkbox"> Text me</label>
        <select aria-label="Country"><option>Chad<option>Peru</select>
      </fieldset>
      <div><p aria-hidden="true">Nobody hears this</p><button aria-expanded="false">More</button></div>`);
  });
  try {
    const page = shell.openPage();
    await page.load(shell.site);
    await evaluate(page, '1');
    const { nodes } = (await page.debugger.send('Accessibility.getFullAXTree')) as { nodes: AXNode[] };

    // Each node written here has a backend id, so the refs count the lines from 1 to 14. The
    // aria-hidden paragraph leaves no line, and the div around the button adds no indent.
    assert.equal(
      full(nodes),
      lines(
        '- heading "Apply" [level=1, ref=e1]',
        '  - StaticText "Apply" [ref=e2]',
        '- group "Contact" [ref=e3]',
        '  - StaticText "Contact" [ref=e4]',
        '  - LabelText "" [ref=e5]',
        '    - StaticText "Email " [ref=e6]',
        '    - textbox "Email" [required, ref=e7]: Ada',
        '      - StaticText "Ada" [ref=e8]',
        '  - checkbox "Text me" [checked=false, ref=e9]',
        '  - combobox "Country" [expanded=false, ref=e10]: Chad',
        '    - option "Chad" [ref=e11]',
        '    - option "Peru" [ref=e12]',
        '- button "More" [expanded=false, ref=e13]',
        '  - StaticText "More" [ref=e14]',
      ),
    );
    // From the same nodes, the heading, the texts and the label are gone. Email moves up one
    // level, since the LabelText around it no longer counts for the depth, and no line has a ref.
    assert.equal(
      formatInteractiveSnapshot(nodes),
      lines(
        '- group "Contact"',
        '  - textbox "Email" [required]: Ada',
        '  - checkbox "Text me" [checked=false]',
        '  - combobox "Country" [expanded=false]: Chad',
        '    - option "Chad"',
        '    - option "Peru"',
        '- button "More" [expanded=false]',
      ),
    );
  } finally {
    await shell.close();
  }
});

test('only what each mode shows is written, and refs follow the lines', () => {
  // Depth first, the backend ids are 101 for the root, 102 for the heading, 103 for its text, 104
  // for the hidden button, 106 for the generic node and 107 for the frame. The link would have 105
  // but is given none.
  const nodes = axNodes({
    role: 'RootWebArea',
    children: [
      { role: 'heading', name: 'Apply', properties: { level: 1 }, children: [{ role: 'StaticText', name: 'Apply' }] },
      { role: 'button', name: 'Hidden', ignored: true, children: [{ role: 'link', name: 'Help', isInPage: false }] },
      { role: 'generic', children: [{ role: 'Iframe', name: 'Form' }] },
    ],
  });
  // The ignored button has no line, yet its link does, at the level the button would have had.
  // Without a backend id the link gets no ref and uses up no number, so the frame after it is e3.
  assert.deepEqual(formatSnapshotFromAXNodes(nodes, false), {
    text: lines(
      '- heading "Apply" [level=1, ref=e1]',
      '  - StaticText "Apply" [ref=e2]',
      '- link "Help"',
      '- Iframe "Form" [ref=e3]',
    ),
    refMap: new Map([
      [1, 102],
      [2, 103],
      [3, 107],
    ]),
  });
  // Headings are not written in this mode, so the text below moves to depth 0. Refs are counted
  // anew for the lines of each call: node 103 was e2 above and is e1 here.
  assert.deepEqual(formatSnapshotFromAXNodes(nodes, true), {
    text: lines('- StaticText "Apply" [ref=e1]', '- link "Help"', '- Iframe "Form" [ref=e2]'),
    refMap: new Map([
      [1, 103],
      [2, 107],
    ]),
  });
});

/**
 * Each case is one node and its whole line. `required` shows just for the boolean true, so the
 * text 'true' is dropped, while level, expanded and checked show any value but undefined, even
 * null. The value after the colon must be truthy, which drops the number 0 and keeps the text '0'.
 * Names are not escaped, so a line break in a name also breaks the line.
 */
const lineCases: { name: string; node: Parameters<typeof axNodes>[0]; line: string }[] = [
  {
    name: 'attributes have an order of their own',
    node: { role: 'treeitem', properties: { checked: 'mixed', expanded: false, level: 2, required: true } },
    line: '- treeitem "" [required, level=2, expanded=false, checked=mixed]',
  },
  {
    name: 'only true makes a field required',
    node: { role: 'textbox', properties: { required: 'true', level: null, checked: { a: 1 } } },
    line: '- textbox "" [level=null, checked={"a":1}]',
  },
  { name: 'the value zero is none', node: { role: 'slider', value: 0 }, line: '- slider ""' },
  { name: 'a value of text is one', node: { role: 'slider', value: '0' }, line: '- slider "": 0' },
  { name: 'a name stands as it is', node: { role: 'link', name: ' "a"\n[b] ' }, line: '- link " "a"\n[b] "' },
];

for (const { name, node, line } of lineCases) {
  // Without a backend id the node gets no ref, so the expected lines hold nothing but what the
  // case is about.
  test(name, () => assert.equal(full(axNodes({ ...node, isInPage: false })), line));
}

test('trees of several frames are joined, also where their ids form a circle', () => {
  const [first, second] = [axNodes({ role: 'link', name: 'A' }), axNodes({ role: 'link', name: 'B' })] as const;
  // Each call of axNodes counts its node ids from '1', so the second tree needs another id before
  // the two can be joined in one list.
  second[0]!.nodeId = '2';
  assert.equal(full([...first, ...second]), lines('- link "A" [ref=e1]', '- link "B" [ref=e2]'));

  // The root leads to 1, 1 to 2, and 2 back to 1, while 'gone' names no node in the list. The walk
  // must still end, with one line for each node and none for the missing child.
  const circle: AXNode[] = [
    { ...first[0]!, nodeId: 'root', childIds: ['1', 'gone'] },
    { ...first[0]!, nodeId: '1', childIds: ['2'] },
    { ...second[0]!, nodeId: '2', childIds: ['1'] },
  ];
  assert.equal(full(circle), lines('- link "A" [ref=e1]', '  - link "A" [ref=e2]', '    - link "B" [ref=e3]'));
  assert.deepEqual(formatSnapshotFromAXNodes([], true), { text: '', refMap: new Map() });
});

test('a page may nest deeper than the stack', () => {
  // Each node has the next as its one child, so the last of these, 49999, points to '50000', the
  // link pushed below. A walk that called itself for each level would run out of stack here.
  // Generic nodes are not written and add no depth, so the link stands at the margin.
  const nodes = Array.from({ length: 50_000 }, (_, index): AXNode => {
    return { nodeId: `${index}`, ignored: false, role: { type: 'role', value: 'generic' }, childIds: [`${index + 1}`] };
  });
  nodes.push({ ...axNodes({ role: 'link', name: 'Deep' })[0]!, nodeId: '50000' });
  assert.equal(full(nodes), '- link "Deep" [ref=e1]');
  assert.equal(formatInteractiveSnapshot(nodes), '- link "Deep"');
});

test('without refs, only controls and the named groups around them are left', () => {
  // The group "Empty" holds no control and so gets no line. The group with a blank name, the frame
  // and the ignored group are passed over too, but their controls stay and move up to sit right
  // below "Plan". Year loses its level, which this form leaves out, and shows checked before
  // expanded, the reverse of the form with refs.
  const nodes = axNodes(
    { role: 'group', name: 'Empty', children: [{ role: 'StaticText', name: 'Nothing to do' }] },
    {
      role: 'radiogroup',
      name: 'Plan',
      children: [
        { role: 'group', name: ' ', children: [{ role: 'radio', name: 'Free', properties: { checked: 'true' } }] },
        { role: 'Iframe', name: 'Form', children: [{ role: 'textbox', name: 'Card', value: '4242' }] },
        { role: 'group', ignored: true, name: 'Ignored', children: [{ role: 'link', name: 'Terms' }] },
        { role: 'combobox', name: 'Year', properties: { required: true, expanded: true, checked: 'false', level: 1 } },
      ],
    },
  );
  assert.equal(
    formatInteractiveSnapshot(nodes),
    lines(
      '- radiogroup "Plan"',
      '  - radio "Free" [checked=true]',
      '  - textbox "Card": 4242',
      '  - link "Terms"',
      '  - combobox "Year" [required, checked=false, expanded=true]',
    ),
  );
});

test('properties that are records come as JSON', () => {
  const [node] = axNodes({ role: 'link', properties: { list: [1], nothing: null, off: false, absent: undefined } });
  const names = ['list', 'nothing', 'off', 'absent', 'unknown'];
  // A list becomes JSON text, but null stays null and does not turn into the text 'null'. A
  // property whose value is undefined cannot be told from one that the node lacks.
  assert.deepEqual(
    names.map((name) => getProp(node!, name)),
    ['[1]', null, false, undefined, undefined],
  );
});

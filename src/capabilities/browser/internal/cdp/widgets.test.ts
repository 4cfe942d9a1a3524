/*
 * Drives real form widgets through a DebuggerBridge, to check that controls can be found by name,
 * used, read and cleared whichever library draws them. One page and one bridge serve all tests, so
 * each test begins with open, which navigates to the path of its widget. Widgets appear and change
 * some time after an action, so the helpers poll with until rather than expect a result at once.
 */
import { after, before, test } from 'node:test';
import { until } from '../../../../shell/chromium/testing/engine.ts';
import { bundlePageScript } from '../../../../shell/chromium/testing/page-script.ts';
import { startTestPages, type TestPages } from '../../../../shell/chromium/testing/pages.ts';
import { DebuggerBridge } from './debugger-bridge.ts';
import { acquireDebugger } from './transport.ts';

const ROLES = ['combobox', 'textbox', 'button'];

let shell: TestPages;
let bridge: DebuggerBridge;

before(async () => {
  const script = await bundlePageScript(`${import.meta.dirname}/widgets.page.js`);
  shell = await startTestPages(({ url = '' }, response) => {
    // Requests for the bundled script are answered first. Any other path gets the same page, whose
    // script reads the path to choose its widget.
    if (script.answer(url, response)) return;
    response.setHeader('content-type', 'text/html').end(`<!doctype html><main></main>${script.tag}`);
  });
  const page = shell.openPage();
  bridge = new DebuggerBridge(await acquireDebugger(page), () => page.url);
  await bridge.init();
});
after(async () => {
  // If before failed halfway, either of the two may be unset, and the cleanup must not fail on
  // that.
  await bridge?.close();
  await shell?.close();
});

async function open(widget: string, name = 'it'): Promise<number> {
  await bridge.navigate(`${shell.site}/${widget}`);
  return find(name);
}

async function find(name: string): Promise<number> {
  let found: number[] = [];
  await until(async () => {
    // The index is rebuilt on each try, because a control that the page draws late is missing from
    // an earlier one.
    await bridge.refreshAddressIndex();
    found = await bridge.resolveByNameAll(name, ROLES);
    return found.length > 0;
  });
  // Several controls may share the name, in which case the first of them is used.
  return found[0]!;
}

/** Waits until a line of the page's text is like this, or none. */
async function reads(line: RegExp, is = true): Promise<void> {
  await until(async () => {
    // Takes the refs out, as their numbers depend on the rest of the page. `[required, ref=e7]`
    // becomes `[required]`, and `[ref=e7]` becomes empty brackets that the second step removes, so
    // that patterns may end with `$`.
    const text = (await bridge.snapshot()).replace(/(, )?ref=e\d+/g, '').replaceAll(' []', '');
    return text.split('\n').some((it) => line.test(it)) === is;
  });
}

interface Widget {
  widget: string;
  name?: string;
  /** Days of a calendar are no list of options. */
  day?: string;
  /**
   * Must match a line of the snapshot while the choice stands, and none once it is cleared.
   */
  choice: RegExp;
  clear?: (id: number) => Promise<unknown>;
}

/**
 * Looks for the button when called, which is after the choice has been made.
 */
const clickClear = async () => bridge.click(await find('Clear'));

const widgets: Widget[] = [
  { widget: 'react-select', choice: /^- StaticText "Peru"/ },
  { widget: 'mui-autocomplete', choice: /combobox "it".*: Peru$/ },
  {
    widget: 'mui-select',
    choice: /combobox "it".*: Peru$/,
    // This select is emptied by choosing its option "None", so its list has to be opened a second
    // time.
    clear: async (id) => {
      await until(async () => (await bridge.listVisibleComboboxOptions()).length === 0); // a closing menu lies over all
      await bridge.click(id);
      await until(() => bridge.clickComboboxOptionByText('None'));
    },
  },
  { widget: 'antd-select', choice: /^- StaticText "Peru"/, clear: clickClear },
  { widget: 'antd-date', day: '15', choice: /textbox "it": \d+-\d+-15$/, clear: clickClear },
  { widget: 'select2', name: 'Choose', choice: /combobox "Peru"/ },
  { widget: 'flatpickr', day: '15', choice: /textbox "it": \d+-\d+-15$/, clear: (id) => bridge.fill(id, '') },
];

// Widgets without a way of their own are cleared by bridge.clear.
for (const { widget, name, day, choice, clear = (id: number) => bridge.clear(id) } of widgets) {
  test(`${widget}: opens, chooses, reads and clears`, async () => {
    const id = await open(widget, name);
    await bridge.click(id);
    if (!day) await until(async () => (await bridge.listVisibleComboboxOptions()).includes('Peru'));
    await until(() => bridge.clickComboboxOptionByText(day ?? 'Peru'));
    await reads(choice);
    await clear(id);
    await reads(choice, false);
  });
}

test('intl-tel-input: chooses a country, and takes a number and its end', async () => {
  await bridge.click(await open('intl-tel-input', 'Select country for phone number'));
  await until(() => bridge.clickComboboxOptionByText('Peru (+51)'));
  await reads(/currently selected Peru/);
  // The country button and the number field are two controls, so the field needs an id of its own.
  const id = await find('it');
  await bridge.fill(id, '912 345 678');
  await reads(/textbox "it": 912 345 678$/);
  await bridge.clear(id);
  await reads(/textbox "it"$/);
});

test('quill: takes a text and its end', async () => {
  const id = await open('quill', '');
  // The typing below names no element and goes to whatever has the focus, so the editor must be
  // clicked first.
  await bridge.click(id);
  await bridge.keyboardType('Dear all');
  await reads(/textbox "": Dear all$/);
  await bridge.clear(id);
  await reads(/Dear/, false);
});

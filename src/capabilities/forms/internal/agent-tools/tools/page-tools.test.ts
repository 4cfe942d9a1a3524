/*
 * Runs the page tools against pages that a local server gives to a real browser engine, and checks
 * both the tools' answers and what the page noted in its title. One run serves all the tests and
 * asks for the current tab whenever it needs it, so changing `current` plays a user who switches
 * tabs. Before each test the first tab is loaded anew, which drops what was added to the page and
 * its notes. Handlers on the page append to the title, and notes() reads it back, so a wrong press
 * shows as a wrong word.
 */
import assert from 'node:assert/strict';
import { after, before, beforeEach, test } from 'node:test';
import { setFileWriter } from '../../../../../platform/logging/index.ts';
import { matchesSchema } from '../../../../../shared/sdk/index.ts';
import { until } from '../../../../../shell/chromium/testing/engine.ts';
import { startTestPages, type TestPages } from '../../../../../shell/chromium/testing/pages.ts';
import type { Page } from '../../../../../shell/types.ts';
import { openTestBridge } from '../../../../browser/testing.ts';
import type { PrivateFillRun } from '../fill-run.ts';
import { createTabFillRun, type DrivenTab } from '../tab-fill-run.ts';
import { answerOf, callTool } from '../testing-calls.ts';
import { FILL_TOOLS } from './index.ts';

/**
 * The parts serve different tests. The address is split by tags to see whether it is still masked,
 * both buttons are named "Menu" so that their text has to decide, and the tall paragraph pushes
 * "Comments" out of view. Handlers call log, which the script at the end defines before anybody
 * can click.
 */
const FORM = `<!doctype html><title>Apply</title>
  <p>Signed in as Maria Lopez</p> <p>Write to ma<b>ria</b>@<wbr>example.com</p> <a href="#">maria@<wbr>example.com</a>
  <button aria-label="Menu" onclick="log('first')">Open jobs</button>
  <button aria-label="Menu" onclick="log('second')">Saved jobs</button>
  <label>Email <input value="maria@example.com" onkeydown="log(event.key)"></label>
  <ul id="options"><li role="option" onclick="log('option')">Berlin</li></ul>
  <p style="height: 5000px"></p>
  <label>Comments <textarea></textarea></label>
  <script>const log = (step) => { document.title += ' ' + step; };</script>`;

const PDF = `%PDF-1.4
  1 0 obj <</Type/Catalog/Pages 2 0 R>> endobj
  2 0 obj <</Type/Pages/Kids[3 0 R]/Count 1>> endobj
  3 0 obj <</Type/Page/Parent 2 0 R/MediaBox[0 0 200 200]>> endobj
  trailer <</Root 1 0 R>>`;

let engine: TestPages;
/**
 * The list can grow: a test adds a third tab, and closing at the end goes through whatever is in
 * it.
 */
let tabs: Awaited<ReturnType<typeof openTab>>[];
/** The place in `tabs` of the tab that the user has chosen. */
let current: number;
let run: PrivateFillRun;

before(async () => {
  // Any address but that of the PDF gives the form, also one with a query, so a test can put
  // private text into the address without a page of its own.
  engine = await startTestPages(({ url }, response) => {
    const [type, content] = url === '/menu.pdf' ? ['application/pdf', PDF] : ['text/html', FORM];
    response.writeHead(200, { 'content-type': type }).end(content);
  });
  tabs = [await openTab('first'), await openTab('second')];
  // The source looks up the tab at each call and does not hold one, so a test can change `current`
  // while a tool is still at work.
  run = createTabFillRun({
    source: { current: async () => tabs[current]! },
    profile: { 'First Name': 'Maria', 'Last Name': 'Lopez', Email: 'maria@example.com' },
    signal: new AbortController().signal,
  });
});
beforeEach(async () => {
  current = 0;
  await tabs[0]!.bridge.navigate(engine.site);
});
after(async () => {
  for (const { bridge } of tabs) await bridge.close();
  await engine.close();
});

/**
 * `satisfies` checks the object but keeps its own type, so the tests can still reach `page` and
 * close it as a user would.
 */
async function openTab(tabId: string) {
  const page = engine.openPage();
  return { tabId, page, bridge: await openTestBridge(page) } satisfies DrivenTab & { page: Page };
}

/** What the page noted of what was done to it. */
async function notes(): Promise<string> {
  // The title starts as "Apply" and gets a blank and a word for each step: "Apply second" gives
  // "second", and an untouched page gives an empty text.
  return (await evaluate('document.title')).replace(/^Apply ?/, '');
}

/**
 * Puts the HTML before the page's list of options. Writing it as JSON makes it a proper string in
 * the script, whatever quotes it has. Script elements added in this way do not run, so the added
 * controls carry their handlers as attributes.
 */
async function add(html: string): Promise<void> {
  await evaluate(`document.querySelector('ul').insertAdjacentHTML('beforebegin', ${JSON.stringify(html)})`);
}

/**
 * Goes to the first tab whatever `current` says, so the page can be looked at without the run.
 */
async function evaluate(expression: string): Promise<string> {
  return String(await tabs[0]!.bridge.evaluate(expression));
}

test('a snapshot tells which page it is of, and has placeholders for what is private', async () => {
  await tabs[0]!.bridge.navigate(`${engine.site}/?to=maria@example.com`);
  const { url, snapshot, field_addressing } = (await answerOf(run, 'snapshot')) as Record<string, string>;
  assert.equal(url, `${engine.site}/?to=__PII_EMAIL__`);
  assert.match(snapshot!, /textbox "Email".*: __PII_EMAIL__/);
  assert.match(snapshot!, /Signed in as __PII_FULL_NAME__/);
  // "ria" is the part of the address that stands in a tag of its own, so this fails also when just
  // a piece of it has slipped past the placeholders.
  assert.doesNotMatch(snapshot!, /ria|example/);
  assert.match(field_addressing!, /exact id from scan_form\.fields/);
});

test('of a PDF the model hears that it cannot read it, not that the page is empty or hidden', async () => {
  await tabs[0]!.bridge.navigate(`${engine.site}/menu.pdf`);
  // These calls are rejected and give no answer with ok: false, since a PDF is nothing that the
  // model could mend with another target.
  for (const tool of ['snapshot', 'screenshot', 'scan_form']) {
    await assert.rejects(callTool(run, tool), { message: /^This page is a PDF, which you cannot read/ }, tool);
  }
});

/**
 * Both cases also ask for another case of letters than the page has. "saved JOBS" cannot be found
 * by name, as both buttons are named "Menu".
 */
const clicks = [
  { name: 'by text where the name is not clear', target: 'saved JOBS', noted: 'second' },
  { name: 'on an option of a dropdown', target: 'berlin', noted: 'option' },
];
for (const { name, target, noted } of clicks) {
  test(`a click ${name}`, async () => {
    assert.deepEqual(await answerOf(run, 'click', { target }), { ok: true });
    assert.equal(await notes(), noted);
  });
}

/**
 * The input is invisible, as where a site draws its own stars over it. Its handler notes the first
 * digit in its own HTML; the attributes come before the style, so "2 stars" gives 2 and not the 0
 * of the opacity.
 */
const star = (attributes: string) => `<input type="radio" name="stars" ${attributes}
  style="position: absolute; opacity: 0" onchange="log(this.outerHTML.match(/\\d/)[0])">`;
const icon = (name: string) => `<button aria-label="${name}" onclick="log('${name}')"><svg width="9"></svg></button>`;
/**
 * The names come from a label or a tooltip and not from text. In each case the right control notes
 * 2, so one check serves them all; the box is already checked and notes its change when the click
 * clears it.
 */
const bare = [
  { name: 'star of a rating', html: ['1', '2'].map((it) => star(`aria-label="${it} stars"`)), target: '2 Stars' },
  { name: 'star with a tooltip', html: ['1', '2'].map((it) => star(`title="${it} stars"`)), target: '2 stars' },
  { name: 'checked box', html: ['<input type="checkbox" title="Gift" checked onchange="log(2)">'], target: 'Gift' },
  { name: 'button with an icon', html: [icon('1'), icon('2')], target: '2' },
];
for (const { name, html, target } of bare) {
  test(`a click on a ${name}, which has appeared since the last snapshot`, async () => {
    // Taken before the control is added, so a click that relied on this snapshot would not find
    // it.
    await callTool(run, 'snapshot');
    await add(html.join(''));
    assert.deepEqual(await answerOf(run, 'click', { target }), { ok: true });
    assert.equal(await notes(), '2');
  });
}

const link = (text: string) => `<a href="#" onclick="log('link')">${text}</a>`;
/**
 * `other` is the text of a link that has the target's word in it, such as "Contact us" for "US".
 * The control that is meant notes 2 and the link notes "link", so the note tells which of them was
 * pressed.
 */
const near = [
  {
    name: 'radio button',
    html: '<label><input type="radio" onclick="log(2)">No</label>',
    target: 'No',
    other: 'Not now',
  },
  { name: 'tab', html: '<div role="tab" onclick="log(2)">Order</div>', target: 'Order', other: 'Cancel my order' },
  { name: 'option', html: '<li role="option" onclick="log(2)">US</li>', target: 'US', other: 'Contact us' },
  {
    name: 'option without a role',
    html: '<li class="option" onclick="log(2)">US</li>',
    target: 'US',
    other: 'Join us',
  },
  {
    name: 'item of a menu, beside its shortcut',
    html: '<div role="menuitem" onclick="log(2)"><span>Delete</span><span>Shift+3</span></div>',
    target: 'Delete',
    other: 'Delete all',
  },
  {
    name: 'item of a menu that is an icon',
    html: '<div role="menuitem" aria-label="Archive" onclick="log(2)"><svg width="9"></svg></div>',
    target: 'Archive',
    other: 'Archive all',
  },
  {
    name: 'option in two parts',
    html: '<ul role="listbox"><li role="option" onclick="log(2)"><div>Paris</div><div>France</div></li></ul>',
    target: 'Paris France',
    other: 'France',
  },
  {
    name: 'link around a button',
    html: '<a href="#"><button onclick="log(2)">Go</button></a>',
    target: 'Go',
    other: 'Go on',
  },
];
for (const { name, html, target, other } of near) {
  test(`a click leaves a link alone whose text has the same word as the ${name}`, async () => {
    // The link goes in first, so taking the first place with the word would press the wrong one.
    await add(link(other) + html);
    assert.deepEqual(await answerOf(run, 'click', { target }), { ok: true });
    assert.equal(await notes(), '2');
  });
}

const unclear = (target: string) => `2 controls are named "${target}". Take a snapshot and pass a ref.`;
const missing = (target: string) => `clickByText: no match for '${target}'; no visible dropdown option matched either`;
// `error` is a function because some messages repeat the target. The empty notes matter as much as
// the message: a refusal must not come after a press.
for (const { name, html = '', target, error } of [
  { name: 'what is not there', target: 'Apply now', error: missing },
  { name: 'a part of a word', html: link('Technology'), target: 'No', error: missing },
  {
    name: 'one of two icons with the same name',
    html: icon('Remove') + icon('Remove'),
    target: 'Remove',
    error: unclear,
  },
  {
    name: 'one of two buttons with the same text',
    html: link('Delete account') + '<button onclick="log(1)">Delete</button>'.repeat(2),
    target: 'Delete',
    error: unclear,
  },
  {
    name: 'one of two buttons with the same text and other names',
    html: ['home', 'work'].map((it) => `<button aria-label="Edit ${it}" onclick="log(1)">Edit</button>`).join(''),
    target: 'Edit',
    // The names are "Edit home" and "Edit work", so none is called "Edit" and the search goes on
    // to the text, which both share. That is why the message differs from the one for two equal
    // names.
    error: () => `clickByText: several buttons or links show 'Edit', so name one by its ref`,
  },
  ...['type="radio" aria-label="XL" onchange="log(1)"', 'type="button" value="XL"'].map((it) => ({
    name: `what the page keeps off, such as <input ${it}>`,
    html: `<input disabled ${it}>`,
    target: 'XL',
    error: () => 'The page keeps "XL" off, or does not let it change.',
  })),
  {
    name: 'one of two texts that are the same',
    html: '<p>Invoice <span onclick="log(1)">Delete</span></p>'.repeat(2),
    target: 'Delete',
    error: () => `several places show 'Delete': take a snapshot and pass the ref of the one you mean`,
  },
]) {
  test(`a click on ${name} is refused`, async () => {
    await add(html);
    assert.deepEqual(await answerOf(run, 'click', { target }), { ok: false, error: error(target) });
    assert.equal(await notes(), '');
  });
}

test("a click on a button under another site's frame is refused", async () => {
  // The same server under another host name, which makes it another site for the browser.
  const src = engine.site.replace('127.0.0.1', 'consent.localhost');
  // "Like" is found by its name and "Share" by its text, since that button is named "Card". So
  // both ways of finding a control are tried under the frame.
  await add(`${icon('Like')}<button aria-label="Card" onclick="log('card')">Share</button>`);
  await evaluate(`new Promise((resolve) => {
    const frame = Object.assign(document.createElement('iframe'), { src: '${src}', onload: resolve });
    frame.style = 'position: fixed; inset: 0; width: 100%; height: 100%';
    document.body.append(frame);
  })`);
  const click = (target: string) => answerOf(run, 'click', { target }) as Promise<{ ok: boolean }>;
  await until(async () => !(await click('Like')).ok); // before the frame is drawn, the button gets the click
  for (const target of ['Like', 'Share']) {
    assert.deepEqual(await click(target), { ok: false, error: "another site's frame lies over this control" });
  }
  // Clicks made before the frame was drawn may have left notes, so the title is set back. Without
  // pointer events the frame still covers the button but lets clicks through, and the click is
  // then allowed.
  await evaluate(`document.title = 'Apply'; document.querySelector('iframe').style.pointerEvents = 'none'`);
  assert.deepEqual(await answerOf(run, 'click', { target: 'Like' }), { ok: true });
  assert.equal(await notes(), 'Like');
});

test('a click by ref presses that one of several texts alike, and none that stands among others', async () => {
  await add(['1', '2'].map((it) => `<p>Invoice <span onclick="log(${it})">Delete</span></p>`).join(''));
  const { snapshot } = (await answerOf(run, 'snapshot')) as { snapshot: string };
  // Takes the last text that matches, so for "Delete" the second one, which notes 2. The blanks
  // are trimmed because "Invoice" is followed by one in the page.
  const refOf = (text: string) =>
    [...snapshot.matchAll(/"([^"]*)" \[ref=(e\d+)/g)].findLast((it) => it[1]!.trim() === text)![2];
  assert.deepEqual(await answerOf(run, 'click', { target: 'Delete', ref: refOf('Delete') }), { ok: true });
  const invoice = { target: 'Invoice', ref: refOf('Invoice') };
  const error = `No control has the ref ${invoice.ref} now. Take a new snapshot.`;
  assert.deepEqual(await answerOf(run, 'click', invoice), { ok: false, error });
  assert.equal(await notes(), '2');
});

test('a click by ref presses that one of several alike, until the page has gone', async () => {
  // Two buttons alike in name and look; just the second notes "other", so the note proves which
  // one the ref has reached.
  await add(icon('Add') + icon('Add').replace(/log.*?\)/, "log('other')"));
  const { snapshot } = (await answerOf(run, 'snapshot')) as { snapshot: string };
  const [, ref] = [...snapshot.matchAll(/button "Add" .*ref=(e\d+)/g)].map(([, ref]) => ref);
  await answerOf(run, 'scan_form'); // takes snapshots of its own
  const misnamed = { ok: false, error: `${ref} is "Add". Take a new snapshot.` };
  // The ref alone is not enough: the target has to agree with the name of what it points to, so a
  // mistaken ref does not press something else.
  assert.deepEqual(await answerOf(run, 'click', { target: 'Remove', ref }), misnamed);
  assert.deepEqual(await answerOf(run, 'click', { target: 'Add', ref }), { ok: true });
  assert.equal(await notes(), 'other');

  const refused = { ok: false, error: `No control has the ref ${ref} now. Take a new snapshot.` };
  await evaluate(`document.querySelectorAll('[aria-label=Add]')[1].remove()`);
  assert.deepEqual(await answerOf(run, 'click', { target: 'Add', ref }), refused);
  // The loaded page is the same one again, and the ref must still not come to mean anything on it.
  await tabs[0]!.bridge.navigate(engine.site);
  assert.deepEqual(await answerOf(run, 'click', { target: 'Add', ref }), refused);
});

test('a click by ref presses a control without a name by its role, unless that sends a scanned form', async () => {
  // Takes the name away but leaves the handler, which still notes "close" or "send". Just the
  // second button stands in a form, and that form has been scanned, so the same target "button" is
  // pressed once and refused once.
  const bare = (step: string) => icon(step).replace(/aria-label="\w+"/, '');
  await add(`${bare('close')}<form onsubmit="return false"><input aria-label="Comment">${bare('send')}</form>`);
  await answerOf(run, 'scan_form');
  const { snapshot } = (await answerOf(run, 'snapshot')) as { snapshot: string };
  const [close, send] = [...snapshot.matchAll(/button "" .*ref=(e\d+)/g)].map(([, ref]) => ref);
  const click = (target: string, ref?: string) => answerOf(run, 'click', { target, ref });
  const error = `${close} has no name. Pass its role as the target: "button".`;
  assert.deepEqual(await click('Close', close), { ok: false, error });
  assert.deepEqual(await click('button', close), { ok: true });
  const asks = 'This would send the form. Call submit for that, once the user has asked for it.';
  assert.deepEqual(await click('button', send), { ok: false, error: asks });
  assert.equal(await notes(), 'close');
});

test('a click on a page that the user closes meanwhile tells so', async () => {
  // push gives the new length, so one less is the place of the tab just added.
  current = tabs.push(await openTab('third')) - 1;
  // Not awaited yet, so that the tab closes while the click is under way.
  const answered = answerOf(run, 'click', { target: 'Open jobs' });
  tabs[current]!.page.close();
  assert.deepEqual(await answered, { ok: false, error: 'This page has been closed.' });
});

test('a click needs a target', () => {
  const { parameters } = FILL_TOOLS.find(({ name }) => name === 'click')!;
  assert.ok(!matchesSchema(parameters, { target: ' ' }));
});

test('keys go to the control that has the focus', async () => {
  await evaluate(`document.querySelector('input').focus()`);
  assert.deepEqual(await answerOf(run, 'press_key', { key: 'ArrowDown' }), { ok: true });
  assert.equal(await notes(), 'ArrowDown');
  const refusal = (await answerOf(run, 'press_key', { key: 'Any' })) as { ok: boolean; error: string };
  assert.equal(refusal.ok, false);
  assert.match(refusal.error, /^unknown key 'Any'/);
});

// "Comments" lies below a paragraph 5000 pixels high, so the page has to scroll before it is in
// view. For a name that is not there, the answer lists the labels that could be used.
test('a field comes into view by its name', async () => {
  assert.deepEqual(await answerOf(run, 'scroll_to', { id: '', field: 'Comments' }), { ok: true });
  assert.notEqual(await evaluate('scrollY'), '0');
  const refusal = (await answerOf(run, 'scroll_to', { id: 'Salary' })) as { ok: boolean; error: string };
  assert.equal(refusal.ok, false);
  assert.match(refusal.error, /Available: \["Email","Comments"\]/);
});

test('only public addresses are opened', async () => {
  // The test server's own address is among them, as it is on this machine. The other tests can
  // load it because they go through the bridge and not through open_url.
  for (const url of ['file:///etc/passwd', 'data:text/html,x', 'javascript:1', engine.site, 'http://192.168.1.1/']) {
    assert.deepEqual(await answerOf(run, 'open_url', { url }), { ok: false, error: 'unsupported-url' }, url);
  }
  assert.equal(await notes(), '');
});

test('what a log tells of a failure is not private', async (t) => {
  const lines: string[] = [];
  // Collects what would go to the log file. The writer is taken away again after the test, as it
  // is shared by the whole process.
  setFileWriter((line) => lines.push(line));
  t.after(() => setFileWriter(null));
  await answerOf(run, 'click', { target: 'Maria Lopez, Berlin' });
  await answerOf(run, 'open_url', { url: 'https://example.com:1/apply?token=secret' }); // no browser uses this port
  await answerOf(run, 'scan_form');
  await answerOf(run, 'fill_field', { label: 'Friends of Maria Lopez', value: 'Ada' });
  const log = lines.join('\n');
  // The name is replaced while "Berlin" stays, so a failed click can still be told from the log.
  // Of the address that failed, the log has the host but neither path nor query, which is where
  // the token stood.
  assert.match(log, /click: __PII_FULL_NAME__, Berlin: /);
  assert.match(log, /fill item failed \(field=Friends of __PII_FULL_NAME__/);
  assert.match(log, /open_url: example\.com: navigation to example\.com failed/);
  assert.doesNotMatch(log, /Maria|secret/);
});

test('a picture is a masked one, and none when the user goes to another tab meanwhile', async () => {
  const { bridge } = tabs[0]!;
  const bare = await bridge.screenshot({ fullPage: false });
  const [picture, ...others] = (await callTool(run, 'screenshot')).content;
  assert.ok(picture?.type === 'image' && picture.mimeType === 'image/png');
  // The page shows private text, so a picture equal to the bare one would mean that nothing was
  // masked.
  assert.notEqual(picture.data, bare.toString('base64'));
  assert.deepEqual(others, []);

  // The call is left running while the user's choice moves to the second tab. It must fail, since
  // a picture of either tab could be taken for the other.
  const late = callTool(run, 'screenshot');
  current = 1;
  await assert.rejects(late, { message: 'The current page changed during the screenshot. Take it again.' });
});

test('a key scrolls the list of a page that stands still', async () => {
  const { bridge } = tabs[0]!;
  const list = '<div style="height: 200px; overflow: auto"><p style="height: 5000px">Jobs</div>';
  await bridge.evaluate(`document.body.innerHTML = ${JSON.stringify(list)}`);
  await answerOf(run, 'press_key', { key: 'End' });
  // The box scrolls and not the page, so its own position is read. It is polled, as the scrolling
  // need not be finished when the key has been pressed.
  await until(async () => Number(await bridge.evaluate('document.querySelector("div").scrollTop')) > 1_000);
});

// The editor stands in a footer, which on other pages holds little that a user fills in. A scan
// that left out footers would give just "Find".
test('a scan finds the message field that a messenger has in the footer of its chat', async () => {
  const editor = (name: string) => `<div contenteditable role="textbox" aria-label="${name}"></div>`;
  const chat = `${editor('Find')}<div><p>Lunch?</p><footer>${editor('Message')}</footer></div>`;
  await tabs[0]!.bridge.evaluate(`document.body.innerHTML = ${JSON.stringify(chat)}`);
  const { fields } = (await answerOf(run, 'scan_form')) as { fields: { label: string }[] };
  assert.deepEqual(
    fields.map(({ label }) => label),
    ['Find', 'Message'],
  );
});

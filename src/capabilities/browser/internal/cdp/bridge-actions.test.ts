/*
 * Runs the bridge's actions against small pages in a real engine and checks what the page itself
 * noticed. One page and one bridge are shared by the whole file, so the tests depend on running
 * one after the other. `show` replaces the body, resets the page's variable `told` and gives the
 * id of the control under test; the handlers in the markup then write to `told`, and `tells` waits
 * for the expected value. The tables list cases for plain actions, covered controls and uploads,
 * and a loop after each turns them into tests. The last test navigates away and has to come back
 * to the start page.
 */
import assert from 'node:assert/strict';
import { basename } from 'node:path';
import { after, before, test } from 'node:test';
import { until } from '../../../../shell/chromium/testing/engine.ts';
import { startTestPages, type TestPages } from '../../../../shell/chromium/testing/pages.ts';
import { ClickRefusedError, RefUnreachableError } from './bridge-types.ts';
import { DebuggerBridge } from './debugger-bridge.ts';
import { acquireDebugger } from './transport.ts';

const FILE = import.meta.filename;
const SPACE = '<div style="height: 2000px"></div>';
/**
 * The paragraph has room for about 25 characters of some 12 pixels, so the link breaks after "of
 * the" and "terms" starts the next line. The middle of the box around both pieces then lies on
 * neither of them, and a click aimed there would miss the link.
 */
const WRAPPED_LINK = `<p style="font: 20px monospace; width: 300px">
  I have read all <a href="#" aria-label="it" onclick="told = true">of the terms</a> and agree`;

let shell: TestPages;
let bridge: DebuggerBridge;

before(async () => {
  shell = await startTestPages(({ url = '' }, response) => {
    const frame = (site: string, path: string, style: string) => {
      const address = `${shell.site.replace('127.0.0.1', `${site}.localhost`)}${path}`;
      return `${SPACE}<iframe src="${address}" style="width: 500px; ${style}"></iframe>${SPACE}`;
    };
    // The form is three frames deep. A point inside the first frame is shifted by its border and
    // padding as well as by its place: 70 + 50 = 120 pixels to the right and 70 + 30 = 100 down.
    // Each document also has 2000 pixels of space before its content, so every level has to
    // scroll.
    const pages: Record<string, string> = {
      '/frames': frame('shop', '/outer', 'height: 4500px; border: 70px solid; padding: 30px 50px'),
      '/outer': frame('www.shop', '/between', 'height: 400px'), // in the same process
      '/between': frame('bank', '/form', 'height: 300px; border: 0'),
      '/form': `${SPACE}<input aria-label="Name"><input><input><a href="#sent">Send</a>${SPACE}`,
    };
    response.writeHead(200, { 'content-type': 'text/html' }).end(`<!doctype html>${pages[url] ?? ''}`);
  });
  const page = shell.openPage();
  bridge = new DebuggerBridge(await acquireDebugger(page), () => page.url);
  await bridge.init();
  await bridge.navigate(shell.site);
});
after(async () => {
  await bridge.close();
  await shell.close();
});

/** Gives the one control of this name. */
async function show(html: string, name = 'it'): Promise<number> {
  // setHTMLUnsafe builds shadow trees from templates with shadowrootmode, which assigning
  // innerHTML would not do. The expression ends in a promise that waits for the load of all
  // iframes, so that the index is refreshed when their controls exist.
  await bridge.evaluate(`document.body.setHTMLUnsafe(${JSON.stringify(html)}); scrollTo(0, 0); told = undefined;
    Promise.all([...document.querySelectorAll('iframe')].map((it) => new Promise((resolve) => { it.onload = resolve; })))`);
  await bridge.refreshAddressIndex();
  return bridge.resolveByName(name, ['button', 'link', 'textbox', 'combobox', 'checkbox', 'radio']);
}

/** An action is over a moment before the page has heard of it. */
async function tells(told: unknown): Promise<void> {
  await until(async () => (await bridge.evaluate('told')) === told);
}

/** `told`: what the page has in its variable of this name after the action. */
const cases: { name: string; html: string; act: (id: number) => Promise<unknown>; result?: unknown; told?: unknown }[] =
  [
    {
      name: 'fills a field',
      html: '<input aria-label="it" value="Bob" oninput="told = this.value">',
      act: (id) => bridge.fill(id, 'Ada'),
      told: 'Ada',
    },
    {
      name: 'fills a date',
      html: '<input type="date" aria-label="it" onchange="told = this.value">',
      act: (id) => bridge.fill(id, '2001-02-03'),
      told: '2001-02-03',
    },
    {
      name: 'empties a field',
      html: '<textarea aria-label="it" oninput="told = this.value">Bob</textarea>',
      // With an empty value there is no text to insert, so fill takes its other branch and presses
      // Delete on the selected text.
      act: (id) => bridge.fill(id, ''),
      told: '',
    },
    {
      name: 'fills a field that refuses what is typed',
      html: '<input aria-label="it" onbeforeinput="return false" onchange="told = this.value">',
      // The field cancels the input, so fill reads back an empty value instead of 'Ada' and turns
      // to the element's own setter. That path has to raise the change event, or `told` would stay
      // undefined.
      act: (id) => bridge.fill(id, 'Ada'),
      told: 'Ada',
    },
    {
      name: 'fills an editor',
      html: '<div contenteditable role="textbox" aria-label="it" oninput="told = this.innerText"><p>Bob<p>Eve</div>',
      // A div has no `value`, so fill reads back undefined and takes the text as inserted. Both
      // paragraphs must have been selected, or a rest of Bob or Eve would show up in `told`.
      act: (id) => bridge.fill(id, 'Ada'),
      told: 'Ada',
    },
    {
      name: 'types behind a value',
      html: '<input aria-label="it" value="Ada " oninput="told = this.value">',
      act: (id) => bridge.typeText(id, 'É.'),
      told: 'Ada É.',
    },
    {
      name: 'clears a field',
      html: '<input aria-label="it" value="Ada" oninput="told = this.value">',
      act: (id) => bridge.clear(id),
      told: '',
    },
    {
      name: 'picks the first option with the text',
      html: '<select aria-label="it" onchange="told = this.value"><option>Yes<option>None<option>No</select>',
      // The search ignores case and accepts a part of the text: 'no' fits None as well as No, and
      // the first in the list wins although the second fits exactly.
      act: (id) => bridge.select(id, 'no'),
      told: 'None',
    },
    {
      name: 'leaves a select list without such an option alone',
      html: '<select aria-label="it" onchange="told = this.value"><option>Yes</select>',
      act: (id) => bridge.select(id, 'no'),
    },
    {
      name: 'checks a box',
      html: `${SPACE}<input type="checkbox" aria-label="it" onclick="told = event.isTrusted">`,
      // The box starts 2000 pixels down, so the click has to scroll to it. isTrusted is true for
      // real input and false for a click made by script.
      act: (id) => bridge.check(id, true),
      told: true,
    },
    {
      name: 'leaves a checked box alone',
      html: '<input type="checkbox" checked aria-label="it" onclick="told = true">',
      act: (id) => bridge.checkByBackendId(id, true),
      result: 'noop',
    },
    {
      name: 'checks a box under something else',
      html: `<input type="checkbox" aria-label="it" onchange="told = this.checked">
        <div style="position: absolute; inset: 0"></div>`,
      // The layer would make an ordinary click be refused. This action works on the element from
      // within the page, so the layer does not matter.
      act: (id) => bridge.checkByBackendId(id, true),
      result: 'click-set',
      told: true,
    },
    {
      name: 'checks a radio button that takes no click',
      html: '<input type="radio" aria-label="it" onclick="return false" onchange="told = this.checked">',
      // Cancelling the click makes the browser undo the choice, so the button is still unchecked
      // afterwards. The other outcome, 'react-set', shows that a second way was needed, and that
      // way must raise the change event.
      act: (id) => bridge.checkByBackendId(id, true),
      result: 'react-set',
      told: true,
    },
    {
      name: 'clicks what only looks like a box',
      html: '<div role="checkbox" aria-checked="true" aria-label="it" onclick="told = true">x</div>',
      // A div has no `checked` property to compare, so it is clicked even though aria-checked
      // already says true.
      act: (id) => bridge.checkByBackendId(id, true),
      result: 'clicked',
      told: true,
    },
    {
      name: 'clicks a link that goes on in the next line',
      html: WRAPPED_LINK,
      act: (id) => bridge.click(id),
      told: true,
    },
    {
      name: 'clicks by text a link that goes on in the next line',
      html: WRAPPED_LINK,
      act: () => bridge.clickByText('the terms'),
      told: true,
    },
    {
      name: 'clicks a link whose text floats outside it',
      html: '<a href="#" aria-label="it" onclick="told = true"><span style="float: right">Terms</span></a>',
      // The link contains nothing but a floating span, which gives the link's own inline box no
      // area. The click has to aim at what is inside it.
      act: (id) => bridge.click(id),
      told: true,
    },
    {
      name: 'clicks by text what lies far below',
      html: `<div style="display: none"><a>Apply</a></div><a style="visibility: hidden">Apply</a><p>Apply</p>${SPACE}
        <button aria-label="it" onclick="told = event.isTrusted"> APPLY now</button>`,
      // Of the four places with the word, two are hidden and one is a plain paragraph. That leaves
      // the button, which only has the word among others and in capitals, and which has to be
      // scrolled to.
      act: () => bridge.clickByText('apply'),
      told: true,
    },
    {
      name: 'clicks by text what does not scroll',
      html: '<button aria-label="it" onclick="told = true" style="position: fixed; bottom: 0">Apply</button>',
      act: () => bridge.clickByText('apply'),
      told: true,
    },
    {
      name: 'chooses an option as the user would',
      html: `<button>it</button><li role="option" style="visibility: hidden">Peru</li><li role="option" onclick="told = event.isTrusted">Peru</li>`,
      // The hidden twin must not count, or the text would be ambiguous and the click refused. The
      // option is clicked with the real mouse, as isTrusted shows.
      act: () => bridge.clickComboboxOptionByText(' PERU '),
      result: true,
      told: true,
    },
    {
      name: 'chooses an option under something else',
      html: `<button>it</button><li role="option" onclick="told = event.isTrusted">Peru</li>
        <div style="position: absolute; inset: 0"></div>`,
      // A layer lies over the option, so the click is dispatched on the element by script. `told`
      // is therefore false, the value of isTrusted, and not undefined, which would mean no click
      // at all.
      act: () => bridge.clickComboboxOptionByText('Peru'),
      result: true,
      told: false,
    },
    {
      name: 'chooses no option that cannot be seen',
      html: `<button>it</button><li role="option" onclick="told = true" style="position: fixed; left: -900px">Peru</li>`,
      // No scrolling can bring in something fixed 900 pixels to the left. The answer is false, and
      // the option must not be clicked by script either.
      act: () => bridge.clickComboboxOptionByText('Peru'),
      result: false,
    },
  ];

// A case that leaves out `result` or `told` expects undefined there: the action gives nothing
// back, or the page's handler did not run.
for (const { name, html, act, result, told } of cases) {
  test(name, async () => {
    const id = await show(html);
    assert.equal(await act(id), result);
    await tells(told);
  });
}

const ALL = 'position: absolute; inset: 0';
/**
 * Handlers write to `top.told` because the same markup is also used inside a srcdoc frame; in the
 * page itself `top` is the same window.
 */
const it = '<button aria-label="it" onclick="top.told = true">Apply</button>';
/**
 * A click that lands on the layer sets `told` to false, which differs from the undefined of no
 * click and the true of a click on the control.
 */
const over = (text: string, style = '') => `<div style="${ALL}; ${style}" onclick="top.told = false">${text}</div>`;
/**
 * The later declarations win over those of `ALL`: the bar is fixed and its top is released, so it
 * is 90 pixels high at the lower edge of the window.
 */
const bar = over('<button>Place</button> <button>order</button>', 'position: fixed; top: auto; height: 90px');
/**
 * The relative position makes the row the frame of reference for an `inset: 0` layer, which then
 * covers the row and not the whole page.
 */
const row = (html: string) => `<div style="position: relative; width: 200px">${html}</div>`;
/**
 * With `cover` the click has to be refused, and the text is how the message names the obstacle.
 * Without it the click has to be made, either because the point can be freed, by scrolling or by
 * waiting 300 milliseconds for a layer to go, or because what lies on top serves the control, such
 * as its label or a link to the same address.
 */
const covers: { name: string; html: string; cover?: string }[] = [
  { name: "a bar at the page's end", html: `${SPACE}${it}${bar}`, cover: '"Place order"' },
  {
    name: 'a bar over a frame',
    html: `${SPACE}<iframe style="height: 40px" srcdoc='${it}'></iframe>${bar}`,
    cover: '"Place order"',
  },
  {
    name: 'a layer in a shadow tree',
    html: `${it}<div><template shadowrootmode="open">${over('Welcome')}</template></div>`,
    cover: '"Welcome"',
  },
  { name: 'a layer without a text', html: `${it}${over('')}`, cover: '<div class="">' },
  { name: 'another button of its row', html: row(`${it}${over('<button>Delete</button>')}`), cover: '"Delete"' },
  {
    name: 'another link of its row',
    html: row(`<a href="#" aria-label="it">Show</a>${over('<a href="#">Delete</a>')}`),
    cover: '"Delete"',
  },
  {
    name: 'suggestions for the field above',
    html: row(`<input>${over('Berlin', 'top: 20px; height: 60px')}<p>${it}</p>`),
    cover: '"Berlin"',
  },
  { name: 'a bar that scrolling avoids', html: `${SPACE}${it}${SPACE}${bar}` },
  { name: 'a layer that lets clicks through', html: `${it}${over('', 'pointer-events: none')}` },
  {
    name: 'a layer that closes',
    html: `${it}${over('<img src="" onerror="setTimeout(() => this.parentNode.remove(), 300)">')}`,
  },
  {
    name: 'the box that a page draws for it',
    html: row(`<input type="checkbox" aria-label="it"><span onclick="told = true" style="${ALL}">`),
  },
  {
    name: 'a link to the same page, however tall',
    html: `<div style="position: relative; height: 90vh"><a href="/mug" aria-label="it">Mug</a>
      <a href="/mug" style="${ALL}" onclick="told = true; return false"></a></div>`,
  },
  {
    name: 'a picture until the pointer is there',
    html: `<style>p { pointer-events: none; position: relative; z-index: 1 } div:hover p { pointer-events: auto }
      body { margin-left: 300px }</style>${row(`<p>${it}</p><button>Buy</button><br><br><br><i style="${ALL}"></i>`)}`,
  },
  {
    name: 'nothing, in a frame that is drawn small',
    html: `<iframe style="width: 900px; height: 500px; scale: 0.3" srcdoc='${SPACE}${it}'></iframe>`,
  },
  {
    name: 'its label',
    html: `<input id="a" aria-label="it"><label for="a" onclick="told = true" style="${ALL}">A`,
  },
];

for (const { name, html, cover } of covers) {
  test(`a click on a control under ${name} ${cover ? 'is refused' : 'is made'}`, async () => {
    const clicked = bridge.click(await show(html));
    if (!cover) {
      await clicked;
      return tells(true);
    }
    // The refusal must come before any mouse event: a click that went to the layer would have left
    // false in `told`.
    await assert.rejects(clicked, new ClickRefusedError(`${cover} lies over this control`));
    assert.equal(await bridge.evaluate('told'), undefined);
  });
}

// The paragraph is not a control of its own, so the link on top may take the click. The same
// layout over a button or another link is refused in the cases above. The extra button is there
// because `show` needs a control named "it".
test("a click on a card's text presses the link that lies over the card", async () => {
  await show(row(`<p>Mug</p><button>it</button><a href="#" onclick="told = true" style="${ALL}"></a>`));
  await bridge.clickByCss('p');
  await tells(true);
});

test('a click by text on a control under something else is refused', async () => {
  await show(`${SPACE}${it}${bar}`);
  await assert.rejects(bridge.clickByText('Apply'), new ClickRefusedError('"Place order" lies over this control'));
  assert.equal(await bridge.evaluate('told'), undefined);
});

/**
 * The intended input reports the file's name, any other one reports 0, so a file that lands in the
 * wrong place never gives the expected value.
 */
const right = 'type="file" onchange="told = this.files[0].name"';
const wrong = 'type="file" onchange="told = 0"';
/**
 * Many inputs here are hard to address by a selector: an id with a digit first and a space, a name
 * with a backslash and a quote, ids that occur twice, or nothing to go by. In the form, a field
 * named "children" hides the form's own `children` property, so code that walks the tree through
 * it would get the field instead.
 */
const uploads: { name: string; html: string; fails?: true }[] = [
  { name: 'into the input itself', html: `<input ${right} aria-label="it">` },
  { name: 'beside a button', html: `<input ${wrong}><div><p><button>it</button><p><input id="1 a" ${right}></div>` },
  {
    name: 'into the second of two inputs with the same id and name',
    html: `<input ${wrong} id="cv" name="cv"><p><button>it</button><input ${right} id="cv" name="cv"></p>`,
  },
  {
    name: 'into an input whose name has marks of code',
    html: `<input ${wrong}><p><button>it</button><input ${right} name='a\\"]'></p>`,
  },
  { name: 'into an input without a name', html: `<input ${wrong}><p><button>it</button><input ${right}></p>` },
  {
    name: 'into an input beside a field called children',
    html: `<input ${wrong}><form><input name="children"><button>it</button><input ${right}></form>`,
  },
  {
    name: 'into an input of a frame, not into its twin around the frame',
    html: `<input ${wrong} id="cv"><iframe srcdoc='<button>it</button><input id="cv" ${right.replace('told', 'parent.told')}>'></iframe>`,
  },
  {
    name: 'into an input of a shadow tree',
    html: `<input ${wrong}><p><template shadowrootmode="closed"><button>it</button><input ${right}></template></p>`,
  },
  {
    name: 'nowhere, when the input is too far away',
    html: `<div><p><p><input ${wrong}>${'<div>'.repeat(6)}<button>it</button></div>`,
    fails: true,
  },
];

for (const { name, html, fails } of uploads) {
  test(`puts a file ${name}`, async () => {
    const id = await show(html);
    // In the failing case six nested divs surround the button, so the first ancestor that also
    // contains the input is the seventh, beyond the limit of five.
    const message = `upload(ref=${id}): no <input type="file"> found within 5 ancestor levels; can't upload`;
    if (fails) return assert.rejects(bridge.upload(id, [FILE]), { message });
    await bridge.upload(id, [FILE]);
    await tells(basename(FILE));
  });
}

test('puts no file that is missing into a page', async () => {
  const id = await show(`<input ${wrong} aria-label="it">`);
  // The input would report 0 on a change, so undefined shows that it was not touched.
  await assert.rejects(bridge.upload(id, ['/no/such/file']), { message: 'the file is missing or cannot be read' });
  assert.equal(await bridge.evaluate('told'), undefined);
});

test('does nothing to an element that the page has replaced, and says so', async () => {
  const html = '<input type="file" aria-label="it">';
  const id = await show(html);
  // The new element looks exactly like the old one, but the id still belongs to the old one, which
  // is no longer in the document.
  await bridge.evaluate(`document.body.innerHTML = '${html}'`);
  const acts = [
    () => bridge.upload(id, [FILE]),
    () => bridge.checkByBackendId(id, true),
    () => bridge.click(id),
    () => bridge.scrollToCenter(id),
  ];
  for (const act of acts) await assert.rejects(act, new RefUnreachableError(id));
});

test('finds a control by its name also after the page has replaced it', async () => {
  const html = '<button aria-label="it" onclick="told = true">x</button>';
  const id = await show(html);
  await bridge.evaluate(`document.body.innerHTML = '${html}'`);
  // The index is not refreshed by the test here, so the lookup itself has to notice the
  // replacement. The second replacement checks the same for the lookup of a single control.
  assert.notDeepEqual(await bridge.resolveByNameAll('it', ['button']), [id]);
  await bridge.evaluate(`document.body.innerHTML = '${html}'`);
  await bridge.click(await bridge.resolveByName('it', ['button']));
  await tells(true);
});

test('refuses to click what is not there', async () => {
  await assert.rejects(bridge.clickByCss('#none'), { message: 'no element matches #none' });
  await assert.rejects(bridge.clickByText('none'), { message: "clickByText: no match for 'none'" });
  // An option that does not exist is an ordinary answer, not an error, so that callers can try
  // again until a list has opened.
  assert.equal(await bridge.clickComboboxOptionByText('none'), false);
});

test('fills and clicks in a frame of another site within a frame of another site, wherever they scrolled', async () => {
  await bridge.navigate(`${shell.site}/frames`);
  await until(() => bridge.focusFormFrame());
  const name = await bridge.resolveByName('Name', ['textbox']);
  await bridge.click(name);
  await bridge.keyboardType('Ada');
  assert.equal(await bridge.callOnRef(name, 'function () { return this.value; }'), 'Ada');
  await bridge.clickByText('send');
  // The link is in the innermost document, so the hash changes there and not in the page around
  // it.
  await until(() => bridge.evaluate(`location.hash === '#sent'`));
  await bridge.navigate(shell.site); // the others begin with a page
});

/*
 * Drives real dropdowns in a browser page through `selectIn`, `writeUnlisted`, `readOptions` and
 * `readAnswer`, and checks what the page holds afterwards. A local server gives out one page,
 * whose script draws the dropdowns described in the address. The tests share one page and one
 * bridge, opened before the first and closed after the last, so they must run one after another.
 * Each loads the page afresh, mostly through `show`, and the control ids it gets hold just until
 * the next load.
 */
import assert from 'node:assert/strict';
import { after, before, test } from 'node:test';
import { until } from '../../../../shell/chromium/testing/engine.ts';
import { bundlePageScript } from '../../../../shell/chromium/testing/page-script.ts';
import { evaluate, startTestPages, type TestPages } from '../../../../shell/chromium/testing/pages.ts';
import type { Page } from '../../../../shell/types.ts';
import { openTestBridge } from '../../../browser/testing.ts';
import { readAnswer, readOptions } from '../form-adapters/widgets/index.ts';
import { selectIn, writeUnlisted } from './select.ts';

/**
 * Travels to the page as JSON in its address, so it can hold plain data but no functions.
 */
interface Shown {
  widget: string;
  options: string[];
  /**
   * The answers it has from the start, none by default.
   */
  held?: string[];
  isMulti?: boolean;
  /** Until one types, and the server has answered that. */
  offered?: string[];
  /** Nothing happens when one clicks an option. */
  isDeaf?: boolean;
}

/**
 * Spain is left out, so that it can serve as the value that no option answers.
 */
const COUNTRIES = ['Chile', 'France', 'Peru', 'Portugal'];
/**
 * "Town 25" is the beginning of "Town 250", so a match by the first letters would land on the
 * wrong one.
 */
const LONG = Array.from({ length: 300 }, (_, at) => `Town ${at}`);

let shell: TestPages;
let page: Page;
let bridge: Awaited<ReturnType<typeof openTestBridge>>;

before(async () => {
  const script = await bundlePageScript(`${import.meta.dirname}/dropdowns.page.js`);
  shell = await startTestPages(({ url = '' }, response) => {
    // The page's script is asked for from the same server and must be answered first, or it would
    // get the HTML below.
    if (script.answer(url, response)) return;
    // With a submit button in the form, Enter in a text field can send it. That would show as the
    // title "sent", while `return false` keeps the page from being left.
    const form = '<form onsubmit="document.title = `sent`; return false"><input type="submit"></form>';
    response.setHeader('content-type', 'text/html').end(`<!doctype html>${form}${script.tag}`);
  });
  page = shell.openPage();
  bridge = await openTestBridge(page);
});
// If `before` failed halfway, one or both of these are still undefined, and closing them must not
// hide the first error.
after(async () => {
  await bridge?.close();
  await shell?.close();
});

/** Shows the dropdowns and gives their controls. */
async function show(...dropdowns: Shown[]): Promise<number[]> {
  // `...it` comes last, so what a test gives replaces these defaults. The name follows the
  // position, and the first one is the label that `select` passes.
  const described = dropdowns.map((it, at) => ({ held: [], isMulti: false, name: `dropdown ${at}`, ...it }));
  await bridge.navigate(`${shell.site}/?${encodeURIComponent(JSON.stringify(described))}`);
  let ids: number[] = [];
  // The controls are drawn by script, so the tree is read again until there are at least as many
  // as dropdowns asked for.
  await until(async () => {
    const nodes = await bridge.getAXTree();
    // A native select that takes several answers has the role listbox, not combobox.
    const controls = nodes.filter(({ role }) => ['combobox', 'listbox'].includes(String(role?.value)));
    ids = controls.map((it) => it.backendDOMNodeId!);
    return ids.length >= dropdowns.length;
  });
  return ids;
}

/**
 * `ref` decides which control is used, even for a second dropdown. The label appears in errors and
 * serves to find a control again that the page has replaced.
 */
function select(ref: number, value: string, profile = {}): Promise<string> {
  return selectIn(bridge, profile, { field: 'dropdown 0', value, ref });
}

for (const widget of [
  ...['native', 'select2', 'react-select', 'antd', 'antd without a search', 'mui autocomplete', 'mui select'],
]) {
  test(`${widget}: replaces an answer, and keeps it for a value that is no option`, async () => {
    const [id = 0] = await show({ widget, options: COUNTRIES, held: ['Chile'] });
    assert.deepEqual(await readOptions(bridge, id), COUNTRIES);
    // The first pass replaces Chile despite the small letter, and the second asks for what is
    // already held.
    for (const value of ['peru', 'Peru']) assert.equal(await select(id, value), 'Peru');
    // The error lists the options that were seen, so a caller can choose among them.
    await assert.rejects(select(id, 'Spain'), /did not commit\. Options seen: \["Chile","France","Peru","Portugal"\]/);
    assert.equal(await writeUnlisted(bridge, id, 'Spain'), '');
    // Both failed attempts may have cleared the field by searching, so the earlier answer has to
    // be back.
    assert.equal(await readAnswer(bridge, id), 'Peru');
    assert.equal(await evaluate(page, 'document.title'), '', 'the form was not sent');
  });

  test(`${widget}: finds an option far down a long list`, async () => {
    const [id = 0] = await show({ widget, options: LONG });
    assert.deepEqual(await readOptions(bridge, id), LONG);
    assert.equal(await select(id, 'Town 250'), 'Town 250');
    assert.equal(await readAnswer(bridge, id), 'Town 250');
  });

  if (widget === 'antd without a search') continue;
  test(`${widget}: adds to the answers where it takes several`, async () => {
    const [id = 0] = await show({ widget, options: COUNTRIES, held: ['Chile'], isMulti: true });
    // Peru is asked for three times, since choosing a held answer again must not remove it. "Peru,
    // France" is no option as a whole and is split into two.
    for (const value of ['Peru', 'Peru', 'Peru, France']) await select(id, value);
    // Sorted, because the order in which answers are shown is not what is tested.
    assert.deepEqual((await readAnswer(bridge, id)).split(', ').toSorted(), ['Chile', 'France', 'Peru']);
  });
}

test('antd: reads a long list in full that a busy page draws late', async () => {
  const options = LONG.slice(0, 30);
  const [id = 0] = await show({ widget: 'antd', options });
  // Holds back the browser's own scroll events before the list hears them, and sends a copy 400 ms
  // later. The copy is not trusted, so it passes the check and is not delayed again.
  await evaluate(
    page,
    `addEventListener('scroll', (event) => {
      if (!event.isTrusted) return;
      event.stopImmediatePropagation();
      setTimeout(() => event.target.dispatchEvent(new Event('scroll')), 400);
    }, true)`,
  );
  assert.deepEqual(await readOptions(bridge, id), options);
});

/**
 * Both begin with the same city, so the state has to decide.
 */
const PLACES = ['Maine', 'Oregon'].map((state) => `Portland, ${state}, United States`);

for (const widget of ['async react-select', 'typeahead']) {
  test(`${widget}: finds what comes only to what is typed, and late`, async () => {
    const [id = 0] = await show({ widget, options: PLACES });
    await assert.rejects(select(id, 'Portland, TX'), /Options seen: \["Portland, Maine, United States",/);
    assert.equal(await readAnswer(bridge, id), '', 'nothing is left of the search');
    assert.equal(await select(id, 'Portland, OR'), PLACES[1]);
    assert.equal(await readAnswer(bridge, id), PLACES[1]);
    assert.equal(await select(id, 'Portland, ME'), PLACES[0]);
    // The city alone fits both, and the profile's state settles it. Maine is held at this point,
    // so the answer must really change.
    assert.equal(await select(id, 'Portland', { City: 'Portland', State: 'OR' }), PLACES[1]);
  });
}

// The id from `show` is stale once the control is replaced, so the answer is read from the one
// found again by its label.
for (const widget of ['native made anew', 'react-select made anew']) {
  test(`${widget} with each answer: the new one is read`, async () => {
    const [id = 0] = await show({ widget, options: COUNTRIES });
    assert.equal(await select(id, 'Peru'), 'Peru');
  });
}

test('a typeahead keeps its answer when a search finds nothing, and a text that is only typed is none', async () => {
  const [id = 0, deaf = 0] = await show(
    { widget: 'typeahead', options: COUNTRIES },
    { widget: 'typeahead', options: COUNTRIES, isDeaf: true },
  );
  await select(id, 'Peru');
  await assert.rejects(select(id, 'Spain'));
  assert.equal(await readAnswer(bridge, id), 'Peru');
  // The typed text matches an option, but the click has no effect, so it must neither count as an
  // answer nor stay in the field.
  await assert.rejects(select(deaf, 'Peru'));
  assert.equal(await readAnswer(bridge, deaf), '');
});

test('a typeahead that offers a part of the value may still find the whole', async () => {
  const options = ['Biology', 'Molecular Biology'];
  // "Biology" is offered first and lies within the value, so it counts as a partial find and must
  // not end the search.
  const [id = 0] = await show({ widget: 'typeahead', options, offered: ['Art', 'Biology'] });
  assert.equal(await select(id, 'Molecular Biology'), 'Molecular Biology');
});

test('the recipients of a mail are people whom it suggests, and any address', async () => {
  const [id = 0] = await show({ widget: 'recipients', options: ['Bob Smith bob@example.com', 'Eve eve@example.com'] });
  // The address is also the beginning of Bob's, and has to be entered as it is, not completed to
  // the suggestion.
  assert.equal(await select(id, 'bob@example.co'), 'bob@example.co');
  // A name is no mail address, so it goes through the suggestions. The address then names the same
  // person, who must not be added twice.
  for (const value of ['Eve', 'eve@example.com']) {
    assert.equal(await select(id, value), 'bob@example.co, eve@example.com');
  }
  assert.equal(await readAnswer(bridge, id), 'bob@example.co, eve@example.com');
});

test('an input with suggestions takes one, or the value itself', async () => {
  const [id = 0] = await show({ widget: 'suggestions', options: COUNTRIES });
  assert.deepEqual(await readOptions(bridge, id), COUNTRIES);
  assert.equal(await select(id, 'peru'), 'Peru');
  // No option answers it, but this input takes free text, so the value itself is set.
  assert.equal(await select(id, 'Spain'), 'Spain');
});

test('a country or a state under another of its names, and no other that begins so', async () => {
  // The islands come first and begin with the same words, and WV stands before VA, so taking the
  // first similar option would fail.
  const options = ['United States Minor Outlying Islands', 'United States of America', 'WV', 'VA', 'West Indies'];
  const [id = 0] = await show({ widget: 'native', options });
  for (const value of ['United States', 'US']) assert.equal(await select(id, value), 'United States of America');
  assert.equal(await select(id, 'Virginia'), 'VA');
});

test('a country in the language of the page', async () => {
  // In each list Germany is second and the United States third. The last list also has dialling
  // codes, which leads through the matching by country name and code.
  const lists = [
    ['Frankreich', 'Deutschland', 'Vereinigte Staaten'],
    ['Algérie', 'Allemagne', 'États-Unis'],
    ['Argelia', 'Alemania', 'Estados Unidos'],
    ['Francja (+33)', 'Niemcy (+49)', 'Stany Zjednoczone (+1)'],
  ];
  for (const options of lists) {
    const [id = 0] = await show({ widget: 'native', options });
    assert.equal(await select(id, 'Germany'), options[1]);
    assert.equal(await select(id, 'US'), options[2]);
  }
});

test('a country code that the page shortens', async () => {
  const options = ['Canada +1', 'Peru +51', 'United States +1'];
  const [id = 0] = await show({ widget: 'react-select that shortens', options, held: ['Peru +51'] });
  assert.equal(await select(id, '+1', { Country: 'United States' }), '+1');
  // The page shows "+1" for Canada as well, so the value that the form would send has to tell
  // which was chosen.
  const sent = `new FormData(document.forms[0]).get('dropdown 0')`;
  assert.equal(await evaluate(page, sent), 'United States +1');
});

for (const widget of ['select2', 'react-select', 'antd', 'mui autocomplete', 'mui select']) {
  test(`${widget}: two with the same options are told apart`, async () => {
    // With equal options, a list taken from the wrong dropdown would go unnoticed until the
    // answers of both are compared.
    const [first = 0, second = 0] = await show({ widget, options: COUNTRIES }, { widget, options: COUNTRIES });
    await select(first, 'Peru');
    await select(second, 'France');
    assert.deepEqual([await readAnswer(bridge, first), await readAnswer(bridge, second)], ['Peru', 'France']);
  });
}

test('a search goes into no field that the user has turned to meanwhile', async () => {
  const [id = 0] = await show({ widget: 'react-select', options: LONG });
  // Moves the focus to the note just after it enters a field, as a user would who clicks elsewhere
  // during the search.
  await evaluate(
    page,
    `document.body.insertAdjacentHTML('beforeend', '<label>Note <input id="note" value="mine"></label>');
    document.addEventListener('focusin', () => setTimeout(() => note.focus()))`,
  );
  await select(id, 'Town 250').catch(() => {}); // it may be found all the same
  assert.equal(await evaluate(page, 'note.value'), 'mine');
});

test('a list that closes only by its own button is closed, too: its options would be taken for those of the next', async () => {
  await bridge.navigate(shell.site);
  // The list opens and closes by a click on the button and by nothing else here, so a key or a
  // click beside it leaves it open.
  await evaluate(
    page,
    `document.body.innerHTML = '<button aria-haspopup="listbox" aria-expanded="false" aria-label="Veteran">Select</button>' +
      '<ul role="listbox" hidden><li role="option">No</ul>';
    document.querySelector('button').onclick = ({ target }) => {
      target.nextSibling.hidden = !target.nextSibling.hidden;
      target.ariaExpanded = String(!target.nextSibling.hidden);
    }`,
  );
  // The control is a button, which `show` does not look for, so it is found by its label.
  const button = (await bridge.getAXTree()).find(({ name }) => name?.value === 'Veteran');
  assert.deepEqual(await readOptions(bridge, button!.backendDOMNodeId!), ['No']);
  assert.equal(await evaluate(page, `document.querySelector('ul').hidden`), true);
});

/*
 * Runs the expressions for dropdown options in a real page, where layout, scrolling and hit
 * testing count. One page is loaded once and shared: `show` swaps the content of its `main` and
 * clears the global `chosen`, which a listener in the page sets to the nearest id around a
 * `mousedown`. The cases try both ways of choosing, a press at the located point and events
 * dispatched on the option. Since `chosen` outlives a press, `show` has to come before each
 * attempt.
 */
import assert from 'node:assert/strict';
import { after, before, test } from 'node:test';
import { evaluate, startTestPages, type TestPages } from '../../../../shell/chromium/testing/pages.ts';
import type { Page } from '../../../../shell/types.ts';
import {
  buildClickComboboxOptionByTextExpr,
  buildDispatchClickComboboxOptionExpr,
  LIST_VISIBLE_COMBOBOX_OPTIONS_EXPR,
  type OptionClickTarget,
} from './combobox-probes.ts';

let shell: TestPages;
let page: Page;

before(async () => {
  shell = await startTestPages((_, response) => {
    response.setHeader('content-type', 'text/html; charset=utf-8');
    // With smooth scrolling a list would still be moving when the probe measures the option,
    // unless its `instant` overrules the style. The listener captures on the window, so it runs
    // ahead of handlers on the elements.
    response.end(`<!doctype html>
      <style>
        * { scroll-behavior: smooth }
        body { margin: 0 }
        .cover { position: absolute; inset: 0 }
        .row { position: relative }
      </style>
      <main></main>
      <script>
        addEventListener('mousedown', ({ target }) => { chosen = target.closest('[id]')?.id ?? null; }, true);
      </script>`);
  });
  page = shell.openPage();
  await page.load(shell.site);
});
after(() => shell.close());

/** The option that is meant has the id `this`. `covered`: by what, where no click reaches it. */
const cases: { name: string; html: string; text?: string; covered?: string }[] = [
  {
    name: 'a listbox whose option is far down',
    html: `<ul role="listbox" style="height: 90px; overflow: auto">${'<li role="option">Bern</li>'.repeat(50)}
      <li role="option" id="this"> Berlin </li></ul>`,
  },
  {
    name: 'options without a role or a telling name',
    html: '<div>Where?</div><div><div id="this"><b>Berlin</b></div><div>Bern</div></div>',
  },
  {
    name: 'an option beats the same text elsewhere',
    html: '<p>Berlin</p><div class="pac-item" id="this"><i></i><span>Berlin</span></div><li role="option">Berlin</li>',
  },
  {
    name: 'a list that is taller than its only option',
    html: '<div id="Suggestions" style="height: 300px"><div data-suggestion id="this">Berlin</div></div>',
  },
  {
    name: 'a list for screen readers ahead of the one that is seen',
    html: `<div style="width: 0; height: 0; overflow: hidden"><div role="option">Berlin</div></div>
      <div style="display: none"><div role="option">Berlin</div></div>
      <div class="select-Option" id="this">Berlin</div>`,
  },
  {
    name: 'a row under a layer of its own that takes clicks',
    html: '<li class="option row" id="this"><span>Berlin</span><a class="cover"></a></li>',
  },
  {
    name: 'a row whose left part lies under something else',
    html: `<li role="option" class="row" id="this" style="width: 400px">Berlin</li>
      <div class="cover" style="width: 150px"></div>`,
  },
  {
    name: 'a row under something else',
    html: '<li role="option" id="this">Berlin</li><div class=" cover glass"></div>',
    covered: 'DIV.cover',
  },
  {
    name: 'a row that cannot come into view',
    html: '<li role="option" id="this" style="position: absolute; left: -500px; width: 90px">Berlin</li>',
    covered: 'null',
  },
  {
    name: 'a text with marks of code',
    html: `<li role="option" id="this">"Ber\\lin" \${'</li>`,
    text: `"ber\\lin" \${'`,
  },
];

for (const { name, html, text = 'berlin', covered } of cases) {
  test(name, async () => {
    await show(html);
    // Null, for an option that is not found, makes the next line throw. With the 150 pixel cover
    // over the 400 pixel row, the tries at x = 8 and 100 hit the cover, and 200 reaches the row.
    const place = (await evaluate(page, buildClickComboboxOptionByTextExpr(text))) as OptionClickTarget;
    assert.equal(place.obscured, covered !== undefined);
    assert.equal(place.obscuredBy, covered);
    if (!covered) {
      await press(place);
      assert.equal(await evaluate(page, 'chosen'), 'this');
    }

    // Set anew, so that the press above cannot count for this attempt. Covered options are chosen
    // here too, because dispatched events skip hit testing.
    await show(html);
    assert.equal(await evaluate(page, buildDispatchClickComboboxOptionExpr(text)), true);
    assert.equal(await evaluate(page, 'chosen'), 'this');
  });
}

test('options that can be seen are listed, and no other is found', async () => {
  await show(`<div role="option"> Bern <i>CH</i></div> <div role="menuitem">Bern</div> <div role="listitem">Bern</div>
    <li id="OPTION-1">Bonn</li> <li class="x-option">Bonn</li> <li>Nowhere</li> <li role="option"> </li>
    <div class="options"><div data-suggestion>Paris</div></div> <div style="display: none" role="option">Hidden</div>`);
  // `Paris` comes twice, since the box with the class `options` matches as well as the suggestion
  // in it. `Nowhere` has no telling attribute, and the blank option is dropped.
  const options = ['Bern CH', 'Bern', 'Bern', 'Bonn', 'Bonn', 'Paris', 'Paris'];
  assert.deepEqual(await evaluate(page, LIST_VISIBLE_COMBOBOX_OPTIONS_EXPR), options);
  // The first text is in the page but not displayed; the second is only the start of `Bern`, and
  // texts have to match whole.
  for (const text of ['hidden', 'ber']) {
    assert.equal(await evaluate(page, buildClickComboboxOptionByTextExpr(text)), null);
    assert.equal(await evaluate(page, buildDispatchClickComboboxOptionExpr(text)), false);
  }
});

async function show(html: string): Promise<void> {
  await evaluate(page, `chosen = null; document.querySelector('main').innerHTML = ${JSON.stringify(html)}`);
}

/**
 * The engine finds the element under the point by itself, so a wrong point shows up as a wrong
 * `chosen`.
 */
async function press({ x, y }: OptionClickTarget): Promise<void> {
  for (const type of ['mousePressed', 'mouseReleased']) {
    await page.debugger.send('Input.dispatchMouseEvent', { type, x, y, button: 'left', clickCount: 1 });
  }
}

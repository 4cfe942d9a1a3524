/*
 * Tries the page search on a page of a running browser engine. The first hook starts the test
 * server and opens one page, which the tests share, so those that look at matches first put their
 * own content into it with `show`. `find` then runs the search there, and `evaluate` reads back
 * from the page what the search left behind: highlights, scroll positions and the selection. The
 * last test needs a page that never answers, so it takes an in-memory shell and mocked timers
 * instead.
 */
import assert from 'node:assert/strict';
import { after, before, mock, test } from 'node:test';
import { evaluate, startTestPages, type TestPages } from '../../../shell/chromium/testing/pages.ts';
import { createMemoryShell } from '../../../shell/memory/index.ts';
import type { Page } from '../../../shell/types.ts';
import { findInPage } from './find-in-page.ts';

let engine: TestPages;
let page: Page;

before(async () => {
  // The same document answers each request. The id of its body also makes `finding` a named
  // property of the window, so the search runs beside a global of that name.
  engine = await startTestPages((_, response) => {
    response
      .writeHead(200, { 'content-type': 'text/html' })
      .end('<!doctype html><title>Text</title><body id="finding">');
  });
  page = engine.openPage();
  await page.load(`${engine.site}/`);
});
after(() => engine.close());

/** Settles once the frames in it have loaded. */
async function show(html: string): Promise<void> {
  await find(''); // what it knows may be a second old
  // `setHTMLUnsafe` also builds shadow roots from `<template shadowrootmode>`, which `innerHTML`
  // would leave as plain templates. Without frames the promise settles at once. The final 0
  // replaces the array of load events, so that a plain value comes back.
  await evaluate(
    page,
    `document.body.setHTMLUnsafe(${JSON.stringify(html)});
    Promise.all([...document.querySelectorAll('iframe')].map((it) => new Promise((done) => (it.onload = done)))).then(() => 0)`,
  );
}
const find = (text: string, move: 'stay' | 'next' | 'previous' | 'leave' = 'stay') => findInPage(page, { text, move });

/**
 * Each row becomes the body, in which `text` must be found `count` times. In the row with accents
 * the three words end in a plain e, in a single é, and in an e (&#101;) followed by a combining
 * accent (&#769;). In the last row the inputs and images shadow built-in properties:
 * `form.parentElement`, for one, gives an input there and not the parent.
 */
const texts: { name: string; html: string; text: string; count: number }[] = [
  { name: 'in any case', html: 'Lamp lamp LAMP', text: 'lamp', count: 3 },
  { name: 'across elements of a line', html: 'a <b>desk</b> l<i>am</i>p', text: 'desk lamp', count: 1 },
  { name: 'across line ends of the source', html: 'a desk\n   lamp', text: 'desk lamp', count: 1 },
  { name: 'a gap that begins with a line end', html: '<br><p>desk<br>lamp', text: ' lamp', count: 1 },
  { name: 'not across paragraphs', html: '<p>desk<p>lamp', text: 'desklamp', count: 0 },
  { name: 'with and without accents', html: 'cafe café caf&#101;&#769;', text: 'cafe', count: 3 },
  { name: 'words with a place to split them', html: 'Schreib&shy;tisch', text: 'Schreibtisch', count: 1 },
  { name: 'characters with a meaning in patterns', html: '1+1 (a.b) [c] \\d', text: '(a.b) [c] \\d', count: 1 },
  { name: 'quotes of any kind', html: 'don’t', text: 'don‘t', count: 1 },
  {
    name: 'nothing hidden',
    html: `<style>.lamp{}</style><script>lamp</script><p hidden>lamp</p><p style="visibility:hidden">lamp</p>
      <details><summary>More</summary>lamp</details><textarea>lamp</textarea><template>lamp</template>lamp`,
    text: 'lamp',
    count: 1,
  },
  {
    name: 'in frames and components of the page',
    html: `<iframe srcdoc="a lamp"></iframe><div><template shadowrootmode="open">a lamp</template></div>`,
    text: 'lamp',
    count: 2,
  },
  {
    name: 'beside parts that take the names of built-in ones',
    html: `<img name="createTreeWalker"><img name="defaultView"><form id="f"><input name="parentElement">
      <input name="checkVisibility"><input name="shadowRoot"><input name="localName">lamp</form>`,
    text: 'lamp',
    count: 1,
  },
];
for (const { name, html, text, count } of texts) {
  test(`finds ${name}`, async () => {
    await show(html);
    assert.equal((await find(text)).count, count);
  });
}

test('each match comes into sight in turn, and the last one is selected in the end', async () => {
  // Higher than the view, so that no two matches are in sight together and each step has to
  // scroll.
  const far = '<div style="height: 3000px"></div>';
  // The second match lies in a box that scrolls by itself, so both the box and the window must
  // move. The spacer's quotes change to single ones because double quotes would end the `srcdoc`
  // attribute.
  await show(`<p>One lamp</p>${far}<div id="box" style="height: 90px; overflow: auto">${far}Two <b>la</b>mps</div>${far}
    <iframe srcdoc="${far.replaceAll('"', "'")}Three lamps"></iframe>`);
  // Makes one step and gives, for example, "2 of 3: lamp", or "2 of 3: false" when the match is
  // out of sight.
  const inSight = async (move: 'stay' | 'next' | 'previous') => {
    const { at, count } = await find('lamp', move);
    // Each document has its own highlights, so the window and the frame are both asked. A new
    // range is built from the boundary points because measuring needs a live one. A match in the
    // frame must lie within the frame's view, and the frame within the window's.
    const seen = await evaluate(
      page,
      `(() => {
        const frame = document.querySelector('iframe');
        const shown = [window, frame.contentWindow].flatMap((it) => [...(it.CSS.highlights.get('found-text-now') ?? [])]);
        const [{ startContainer: node, startOffset, endContainer, endOffset }] = shown;
        const range = node.ownerDocument.createRange();
        range.setStart(node, startOffset);
        range.setEnd(endContainer, endOffset);
        const isIn = (inner, outer) => inner.top >= outer.top && inner.bottom <= outer.bottom;
        const view = (it) => ({ top: 0, bottom: it.innerHeight });
        const box = range.getBoundingClientRect();
        const around = document.querySelector('#box');
        const areas = { 1: [], 2: [around.getBoundingClientRect()], 3: [] }[${at}];
        const isFramed = node.ownerDocument !== document;
        const isSeen = isFramed
          ? isIn(box, view(frame.contentWindow)) && isIn(frame.getBoundingClientRect(), view(window))
          : [view(window), ...areas].every((area) => isIn(box, area));
        return isSeen && String(range);
      })()`,
    );
    return `${at} of ${count}: ${seen}`;
  };
  const steps = ['stay', 'next', 'next', 'next', 'previous', 'previous'] as const;
  const seen: string[] = [];
  // One after the other, as each move starts from the place that the one before it reached.
  for (const step of steps) seen.push(await inSight(step));
  const all = ['1 of 3: lamp', '2 of 3: lamp', '3 of 3: lamp'];
  // The third "next" wraps from 3 to 1, and the first "previous" wraps back from 1 to 3.
  assert.deepEqual(seen, [...all, all[0], all[2], all[1]]);
  // The search stands at the second "lamp". "One lamp" does not match the longer text, so the same
  // place is now the first of two.
  assert.equal((await find('lamps')).at, 1, 'the same place while the text grows');

  await find('lamps', 'leave');
  assert.deepEqual(await evaluate(page, '[String(getSelection()), CSS.highlights.size]'), ['lamps', 0]);
});

test('a search gives way to the next one, and stops at too many matches', async () => {
  await show(`${'<p>Some'.repeat(10_001)}<p>The end`);
  // Not awaited, so that the second search overtakes it. It counts 0 although "The end" holds a
  // match.
  const first = find('end');
  const second = await find('some');
  assert.deepEqual([(await first).count, second.count, second.isCut], [0, 10_000, true]);
});

test('the page does not take it for a touch of the user', async () => {
  // `hasBeenActive` stays true for the life of a document once it is set, hence a fresh one.
  await page.load(`${engine.site}/`);
  await find('lamp');
  if (!page.debugger.isAttached) await page.debugger.attach();
  const question = { expression: 'navigator.userActivation.hasBeenActive' };
  // Asked without `userGesture`, as the question itself would otherwise count as a touch.
  const { result } = await page.debugger.send('Runtime.evaluate', question);
  assert.deepEqual(result, { type: 'boolean', value: false });
});

test('a page that hangs does not get the keyboard, and is not waited for', async () => {
  // `setImmediate` stays real, because the loop below needs it to let promises go on.
  mock.timers.enable({ apis: ['setTimeout'] });
  const shell = createMemoryShell();
  shell.answers.script = () => new Promise(() => {});
  const hanging = shell.createHiddenPage();
  // The expectation is attached before time moves, so the rejection finds a handler.
  const refused = assert.rejects(findInPage(hanging, { text: 'lamp', move: 'leave' }), { code: 'unavailable' });
  // Two rounds for two limits: the first runs out the wait before the focus, and only then does
  // `findInPage` begin the wait for the answer, which the second round ends.
  for (const _ of 'ab') {
    mock.timers.runAll();
    await new Promise(setImmediate);
  }
  await refused;
  assert.equal(shell.page(hanging).hasFocus, false);
});

/*
 * Drives browser pages to check that pictures taken through `PrivacyShutter` hide what is private,
 * and that none comes back when the page interferes. One page, behind `bridge`, is photographed; a
 * second one, `viewer`, counts the colours in the pictures. Private content is painted pink and
 * the rest green, so a test shows some HTML, captures it, and compares pixel counts or expects a
 * rejection. The tests share the one page and rely on `show` to load it afresh, which drops the
 * scripts, timers and masks of the test before.
 */
import assert from 'node:assert/strict';
import { mkdtemp, readdir, readFile, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { after, before, test } from 'node:test';
import { until } from '../../../../../shell/chromium/testing/engine.ts';
import { evaluate, startTestPages, type TestPages } from '../../../../../shell/chromium/testing/pages.ts';
import type { Page } from '../../../../../shell/types.ts';
import { openTestBridge } from '../../../../browser/testing.ts';
import { applyPiiMaskInPage, removePiiMaskInPage } from './privacy-shutter.page.js';
import { PrivacyShutter, type ShutterPage } from './privacy-shutter.ts';
import { ResultScrubber } from './result-scrubber.ts';

/**
 * The values overlap and clash on purpose: one name contains another, `İ` grows in lower case,
 * `IN` is also a word, and `Pará` without its accent is the ordinary word `para`. The cases below
 * depend on these exact values, so a change here alters what they prove.
 */
const PLAN = new ResultScrubber([
  { attribute: 'First Name', value: 'Maria' },
  { attribute: 'Full Name', value: 'Maria Lopez' },
  { attribute: 'Email', value: 'maria@example.com' },
  { attribute: 'Phone', value: '+1 415 555 0137' },
  { attribute: 'City', value: 'İzmir' },
  { attribute: 'State', value: 'IN' },
  { attribute: 'Last Name', value: "João D'Ávila" },
  { attribute: 'Town', value: 'Gießen-Süd' },
  { attribute: 'Region', value: 'Pará' },
]).maskEntries();

/** Private things are pink, all others green. */
const STYLE = `<style>
  b, input, textarea, select, [contenteditable] { background: #f0f; color: #f0f; border: 0; font: 16px monospace }
  i, .open { background: #0f0; color: #0f0 }
</style>`;
/**
 * The style is repeated inside because rules of the outer document do not reach into a shadow
 * tree. The host has `display: contents`, so it adds no box of its own to the layout.
 */
const inTree = (mode: string, html: string) =>
  `<div style="display: contents"><template shadowrootmode="${mode}">${STYLE}${html}</template></div>`;
const FRAME = inTree('closed', '<input value="typed"> <b>Maria</b>');

/**
 * These are set in `before`, so nothing that runs while the tests are being declared may read
 * them. The tables below therefore hold only strings, and `siteOf` is called inside the tests.
 */
let shell: TestPages;
let bridge: Awaited<ReturnType<typeof openTestBridge>>;
/** Looks at the pictures. */
let viewer: Page;

before(async () => {
  shell = await startTestPages(({ url = '' }, response) => {
    // An unknown path, such as the root that `show` opens, gets an empty page that still has the
    // colours. The doctype keeps pages in standards mode; the case without one has to rewrite the
    // document.
    const pages: Record<string, string> = { '/frame': FRAME, '/open-frame': `${FRAME} <i>open</i>` };
    response.writeHead(200, { 'content-type': 'text/html' }).end(`<!doctype html>${STYLE}${pages[url] ?? ''}`);
  });
  const page = shell.openPage();
  viewer = shell.openPage();
  await viewer.load(shell.site);
  bridge = await openTestBridge(page);
});
// The bridge goes first because it works on a page that belongs to the shell.
after(async () => {
  await bridge.close();
  await shell.close();
});

/** Two sites that share a process. */
const siteOf = (name: 'jobs' | 'ads') => shell.site.replace('127.0.0.1', `${name}.shop.localhost`);

/**
 * Loads an empty page, fills its body, waits for the frames, and only then runs `script`, so a
 * script can count on the content being there. It runs inside an async function and may use
 * `await`. The green text added at the end gives each page something that must stay visible.
 */
async function show(html: string, script = ''): Promise<void> {
  await bridge.navigate(siteOf('jobs'));
  // `setHTMLUnsafe` is needed because `innerHTML` would leave the shadow root templates as plain
  // templates. The load handlers are set in the same turn as the HTML, before a frame fetched over
  // the network can finish.
  await bridge.evaluate(`(async () => {
    document.body.setHTMLUnsafe(${JSON.stringify(`${html} <i>open</i>`)});
    const frames = [...document.querySelectorAll('iframe')];
    await Promise.all(frames.map((it) => new Promise((resolve) => { it.onload = resolve; })));
    ${script}
  })()`);
}

/** How many pixels have each colour. */
async function look(png: Buffer): Promise<{ pink: number; green: number }> {
  // A channel counts as on above 128, which tolerates slight colour shifts. Pure pink (255, 0,
  // 255) adds to `pink` and pure green (0, 255, 0) to `green`, while white and black add to
  // neither.
  const count = `(async () => {
    const image = await createImageBitmap(new Blob([Uint8Array.fromBase64('${png.toString('base64')}')]));
    const canvas = new OffscreenCanvas(image.width, image.height).getContext('2d');
    canvas.drawImage(image, 0, 0);
    const { data } = canvas.getImageData(0, 0, image.width, image.height);
    let [pink, green] = [0, 0];
    for (let at = 0; at < data.length; at += 4) {
      const [red, lime, blue] = [data[at] > 128, data[at + 1] > 128, data[at + 2] > 128];
      if (red && !lime && blue) pink++;
      if (!red && lime && !blue) green++;
    }
    return { pink, green };
  })()`;
  // The counting runs in the other page, so it cannot disturb the one under test.
  return (await evaluate(viewer, count)) as { pink: number; green: number };
}

/**
 * Each case needs enough pink to be measurable, and its green parts must survive. Those green
 * parts are often the near misses, such as `in` beside `IN` or an empty input beside a filled one.
 * `ADS` stands for the second site's address, which is not known until the server runs.
 */
const masked: { name: string; html: string; script?: string }[] = [
  {
    name: 'text, whatever markup parts it',
    html: `<style>p::first-letter { font-size: 60px; float: left }</style><p><b>Maria</b></p>
      <b>MARIA</b> <b>maria@<wbr>example.com</b> <b>+1 (415) <u>555</u>-0137</b> <b>Maria</b><b>Lopez</b> İİİİ <b>İzmir</b>
      <style>[title]::after { content: attr(title) }</style> <b title="Maria"></b>
      <div style="width: 90px"><b>maria\n lopez maria\n lopez</b></div>`,
  },
  {
    name: 'two letters only where they are no word',
    html: '<b>IN</b> <b>IN</b> <b>I</b><b>N</b> <i>in In in In in In</i>',
  },
  {
    name: 'names without their accents, but no ordinary word',
    html: `<b>JOAO D’AVILA</b> <b>Joa\u0303o d'Ávila</b> <b>Gießen-Süd</b> <b>giessen-sued</b> <b>Giessen-Sud</b> <b>pará</b>
      <i>para para para</i>`,
  },
  {
    name: 'controls that are filled or show a private text',
    html: `<input value="x"> <textarea>x</textarea> <input type="date" value="2020-01-01"> <div contenteditable>x</div>
      <div contenteditable="plaintext-only">x</div> <select><option>Maria</select> <select><option>Call 415.555.0137</select>
      <input type="submit" value="Go on as Maria"> <input placeholder="maria@example.com">
      <input class="open"> <input class="open" type="submit" value="Go on"> <select class="open"><option>Yes</select>`,
  },
  {
    name: 'shadow trees and frames',
    html: `${inTree('open', `<b>Maria</b> ${inTree('closed', `<input value="x"> ${inTree('open', '<b>Maria</b>')}`)}`)}
      <iframe src="/open-frame" style="border: 9px solid; padding: 30px"></iframe> <iframe src="ADS/frame"></iframe>`,
  },
  {
    name: 'what lies in an open dialog',
    html: '<dialog><input value="x"> <b>Maria</b></dialog>',
    script: `document.querySelector('dialog').showModal();`,
  },
  {
    name: 'a page that scrolls, zooms and hides foreign elements',
    html: `<style>
        html { zoom: 1.3; position: relative; transform: translateX(40px) } body { height: 4000px }
        div { display: none !important; opacity: 0 !important; transform: scale(0) !important }
      </style>
      <p style="margin-top: 700px"><b>Maria</b> <input value="x"></p>`,
    script: 'scrollTo(0, 600);',
  },
  {
    name: 'a long page without a doctype',
    html: '',
    script: `document.open();
      document.write(${JSON.stringify(`${STYLE}<p style="position: absolute; top: 3000px"><b>Maria</b> <input value="x"> <i>open</i></p>`)});
      document.close();
      scrollTo(0, 3000);`,
  },
  {
    name: 'what moves',
    html: `<style>p { animation: move 0.3s infinite alternate } @keyframes move { to { translate: 400px 200px } }</style>
      <p><b>Maria</b> <input value="x"></p>`,
  },
];

for (const { name, html, script } of masked) {
  test(`covers ${name}`, async () => {
    await show(html.replace('ADS', siteOf('ads')), script);
    // This reference picture is taken without a mask and with the same viewport setting that the
    // shutter uses, so the two counts can be compared.
    const before = await look(await bridge.screenshot({ fullPage: false }));
    const after = await look(await new PrivacyShutter(bridge, PLAN).capture());
    // The lower bound proves that the case drew something private at all; otherwise a blank page
    // would pass. With 10,000 pink pixels before, fewer than 200 may be left.
    assert.ok(before.pink > 500 && after.pink < before.pink / 50, `pink: ${before.pink}, then ${after.pink}`);
    // Guards against covering too much: a mask over the whole page would hide all pink but fail
    // here. Of 2,000 green pixels more than 1,800 must remain.
    assert.ok(after.green > before.green * 0.9, `green: ${before.green}, then ${after.green}`);
  });
}

/** Runs `script` once the mask is there, as `mask`. */
const onMask = (script: string) => `new MutationObserver((records, observer) => {
  const mask = document.getElementById('__zivra_privacy_shutter__');
  observer.disconnect();
  ${script}
}).observe(document.documentElement, { childList: true });`;

/**
 * Most scripts wait for the mask and then act once, in the gap between masking and the picture.
 * The last two begin beforehand, since steady movement and a running view transition are already
 * under way when the mask arrives.
 */
const refused: { name: string; script: string }[] = [
  { name: 'removes the mask', script: onMask('mask.remove()') },
  {
    name: 'removes the mask for a moment',
    script: onMask('mask.remove(); document.documentElement.append(mask); mask.showPopover()'),
  },
  { name: 'moves the mask', script: onMask(`mask.style.cssText = ''`) },
  { name: 'shows another private text', script: onMask(`document.body.append('Maria')`) },
  { name: 'opens a dialog over the mask', script: onMask(`document.querySelector('dialog').showModal()`) },
  {
    name: 'moves its text by a script',
    script: `let left = 0; setInterval(() => { document.querySelector('p').style.marginLeft = (left += 2) + 'px' })`,
  },
  {
    name: 'shows pictures of what it was',
    script: `document.head.append(Object.assign(document.createElement('style'), {
        textContent: '::view-transition-group(*) { animation-duration: 60s }' }));
      await document.startViewTransition(() => document.querySelector('p').remove()).ready;`,
  },
];

for (const { name, script } of refused) {
  test(`gives no picture of a page that ${name}`, async () => {
    // The paragraph gives the mask something to cover, and the closed dialog is there for the
    // script that opens it over the mask.
    await show('<p><b>Maria</b></p><dialog>Maria</dialog>', script);
    await assert.rejects(new PrivacyShutter(bridge, PLAN).capture(), {
      message: 'The page changed during the screenshot. Take it again.',
    });
    // A refused picture must not leave a mask behind either, even where the script put it back
    // itself.
    assert.equal(await isMasked(), false);
  });
}

test('a page does not learn from the mask which of its texts are private', async () => {
  // The text lies 5000 pixels to the right inside a clipped 50 pixel box, so it is private but not
  // visible. A box drawn there could widen the page and give it away.
  const far = (text: string) =>
    `<div style="width: 50px; overflow: hidden"><b style="margin-left: 5000px">${text}</b></div>`;
  // `look` gathers what a page script could read: the mask's text, children and shadow root, the
  // element under the pointer, and the scroll width. `seen` is left undeclared so that it becomes
  // a global which a later `evaluate` can reach.
  await show(
    `<b>Maria</b> ${far('Maria')}`,
    `const text = document.querySelector('b');
    const { x, y } = text.getBoundingClientRect();
    const look = (mask) => [
      mask?.textContent ?? '', mask?.childNodes.length ?? 0, mask?.shadowRoot ?? null,
      document.elementFromPoint(x + 9, y + 9) === text, document.documentElement.scrollWidth,
    ].join();
    seen = [look()];
    ${onMask('seen.push(look(mask));')}`,
  );
  await new PrivacyShutter(bridge, PLAN).capture();
  const [before, masked] = (await bridge.evaluate('seen')) as string[];
  // Without a mask the list joins to something like `,0,,true,1280`, as `join` turns both the
  // empty text and `null` into nothing.
  assert.match(before!, /^,0,,true,/);
  // The second reading is made when the mask is added and must be identical. Had the observer
  // never fired, it would be `undefined` and fail here as well.
  assert.equal(masked, before);
});

test('gives no picture of a page that came meanwhile', async () => {
  await show('');
  // The navigation falls between masking and the picture, so the picture shows a document that
  // never had the mask. Removing the mask by its id then finds none, and that is what rejects the
  // capture.
  const page = portOf({
    async screenshot(options) {
      await bridge.navigate(`${siteOf('jobs')}/frame`);
      return bridge.screenshot(options);
    },
  });
  // A pattern is tested against the error as a string, so this checks its name along with the
  // message.
  await assert.rejects(
    new PrivacyShutter(page, PLAN).capture(),
    /^PageChangedError: The page changed during the screenshot/,
  );
});

test('gives up a page that does not answer, and takes the mask off it as soon as it does', async () => {
  await show('<b>Maria</b>');
  // Not awaited on purpose: the loop blocks the page for 1.5 seconds while the shutter tries to
  // mask it. `masks` notes each change as nodes added minus nodes removed.
  const busy = bridge.evaluate(`
    masks = [];
    new MutationObserver((records) => masks.push(...records.map((it) => it.addedNodes.length - it.removedNodes.length)))
      .observe(document.documentElement, { childList: true });
    for (const end = Date.now() + 1_500; Date.now() < end; );
  `);
  const shutter = new PrivacyShutter(bridge, PLAN, { captureTimeoutMs: 100 });
  // Masking gives up after 100 ms and the clean-up waits at most another second, so the capture
  // rejects after about 1.1 seconds, while the page is still blocked.
  await assert.rejects(shutter.capture(), { message: 'masking timed out after 100ms' });
  await busy;
  // The mask still arrives late, then goes: `1` for adding, `-1` for removing. Removal has to be
  // chained after masking, or it would run first and leave the mask standing.
  await until(async () => (await bridge.evaluate('masks.join()')) === '1,-1');
});

test('takes the mask off when there is no picture', async () => {
  await show('<b>Maria</b>');
  const page = portOf({ screenshot: () => Promise.reject(new Error('the page is gone')) });
  // The caller gets the screenshot's own error, not one from the clean-up.
  await assert.rejects(new PrivacyShutter(page, PLAN).capture(), { message: 'the page is gone' });
  assert.equal(await isMasked(), false);

  // A page without a browser, whose masking succeeds at once and whose screenshot never settles,
  // so that only the time limit can end the capture.
  const still: ShutterPage = {
    evaluateIsolated: async () => true,
    cdpSend: async () => ({ result: {}, text: [] }),
    screenshot: () => new Promise(() => {}),
  };
  const shutter = new PrivacyShutter(still, PLAN, { captureTimeoutMs: 50 });
  await assert.rejects(shutter.capture(), { message: 'screenshot timed out after 50ms' });
});

test('a mask that nobody removes goes by itself, and no picture that came later passes', async () => {
  await show('<b>Maria</b>');
  // Makes the page's timers run a hundred times faster, so a delay of 30 seconds would take 0.3.
  // The braces keep `wait` from becoming a global of the page.
  await bridge.evaluate('{ const wait = setTimeout; setTimeout = (run, ms) => wait(run, ms / 100); }');
  // The mask has expired before the picture is taken, and another one with a different id stands
  // there afterwards. Finding some mask at the end is therefore not enough; it must be the one
  // this capture put up.
  const page = portOf({
    evaluateIsolated: (fn, arg) => bridge.evaluate(fn, arg), // where time runs faster
    async screenshot(options) {
      await until(async () => !(await isMasked()));
      const png = await bridge.screenshot(options);
      await bridge.evaluate(applyPiiMaskInPage, { id: 'next', entries: PLAN });
      return png;
    },
  });
  await assert.rejects(new PrivacyShutter(page, PLAN).capture(), { name: 'PageChangedError' });
});

test('keeps both pictures for an audit, and takes none without a mask', async (t) => {
  const folder = await mkdtemp(join(tmpdir(), 'audit-'));
  // These variables belong to the whole process. Left set, they would make later captures write
  // files or be refused.
  t.after(async () => {
    delete process.env.ZIVRA_REDACTION_AUDIT;
    delete process.env.ZIVRA_UNMASKED_SCREENSHOTS;
    await rm(folder, { recursive: true });
  });
  await show('<b>Maria</b>');
  process.env.ZIVRA_REDACTION_AUDIT = folder;
  const shutter = new PrivacyShutter(bridge, PLAN);
  const png = await shutter.capture();
  // Sorting puts `masked` before `unmasked`, whatever order the folder is read in. Both files
  // carry the number 001, which pairs them.
  const [masked, unmasked] = (await readdir(folder)).sort();
  assert.deepEqual([masked, unmasked], ['001-screenshot-masked.png', '001-screenshot-unmasked.png']);
  assert.deepEqual(await readFile(join(folder, masked!)), png);

  // Environment values are strings, and `'false'` is not empty, so it counts as set and the
  // capture is refused.
  process.env.ZIVRA_UNMASKED_SCREENSHOTS = 'false';
  await assert.rejects(shutter.capture(), {
    message: 'Unmasked screenshots cannot cross the workload privacy boundary',
  });
});

test('a box tells what it covers where it has room for that', async () => {
  await show(`<input value="x"><input><p style="font: 16px monospace">Maria</p>
    <p style="font: 30px monospace; width: 5ch">maria lopez</p><select><option>maria lopez, Berlin</select>`);
  // The mask's shadow root is closed to the page, so the test forces it open in order to read the
  // labels. This works because the masks below are applied with `evaluate`, in the same world as
  // the changed prototype.
  await bridge.evaluate(`{
    const { attachShadow } = Element.prototype;
    Element.prototype.attachShadow = function () { return attachShadow.call(this, { mode: 'open' }); };
  }`);
  await bridge.evaluate(applyPiiMaskInPage, { id: 'first', entries: PLAN });
  await bridge.evaluate(applyPiiMaskInPage, { id: 'second', entries: PLAN }); // in place of the first
  const labels = `Array.from(document.getElementById('__zivra_privacy_shutter__').shadowRoot.children, (it) => it.textContent)`;
  // The empty input gets no box, and the controls come before the texts although the select stands
  // last in the page. The filled input and the 16 pixel text stay blank, while the select and the
  // 30 pixel text have room for a token.
  const [input, select, small, ...large] = (await bridge.evaluate(labels)) as string[];
  assert.deepEqual([input, select, small], ['', '__PII_FIRST_NAME__', '']);
  assert.deepEqual(large, ['__PII_FIRST_NAME__', '__PII_FULL_NAME__', '']);
  const removed: unknown[] = [];
  // Removal answers true only if the mask with that id was still there: `first` was replaced,
  // `second` is removed once, and the repeat finds nothing.
  for (const id of ['first', 'second', 'second']) removed.push(await bridge.evaluate(removePiiMaskInPage, id));
  assert.deepEqual(removed, [false, true, false]);
});

function isMasked(): Promise<unknown> {
  return bridge.evaluate(`document.getElementById('__zivra_privacy_shutter__') !== null`);
}

/**
 * Builds a page that passes calls on to the real bridge, except for the methods in `changes`,
 * which are spread last so that they win.
 */
function portOf(changes: Partial<ShutterPage>): ShutterPage {
  return {
    evaluateIsolated: (fn, arg) => bridge.evaluateIsolated(fn, arg),
    cdpSend: (...command) => bridge.cdpSend(...command),
    screenshot: (options) => bridge.screenshot(options),
    ...changes,
  };
}

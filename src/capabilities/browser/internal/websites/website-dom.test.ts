import assert from 'node:assert/strict';
import { after, before, test } from 'node:test';
import type { WebsiteRecipe } from '../../../../shared/sdk/index.ts';
import { startTestPages, type TestPages } from '../../../../shell/chromium/testing/pages.ts';
import type { Page } from '../../../../shell/types.ts';
import { readWebsiteDom } from './website-dom.ts';

let engine: TestPages;
let page: Page;

before(async () => {
  engine = await startTestPages((_, response) => {
    response.writeHead(200, { 'content-type': 'text/html' }).end('<title>Lamps</title><base href="/shop/"><body>');
  });
  page = engine.openPage();
  await page.load(`${engine.site}/search`);
});
after(() => engine.close());

const show = (html: string) => page.runScript(`document.body.innerHTML = ${JSON.stringify(html)}; 0`);

const recipe: WebsiteRecipe = {
  version: 1,
  name: 'lamps',
  description: 'Lamps',
  origin: 'https://shop.example',
  urlTemplate: 'https://shop.example/',
  inputs: [],
  ready: 'ul',
  rows: 'li',
  fields: [
    { name: 'name', selector: 'b', read: 'text', required: true },
    { name: 'price', selector: 'i', read: 'textContent', required: false },
    { name: 'link', selector: 'a', read: 'attribute', attribute: 'href', required: false },
  ],
  limit: 10,
  maxPages: 1,
  empty: '.none',
  login: '.login',
  next: '.next',
};

const ROW = '<li><b>Lamp</b></li>';
const LAMP = { name: 'Lamp', price: null, link: null };
const extracts: { name: string; html: string; change?: Partial<WebsiteRecipe>; limit?: number; answer: object }[] = [
  {
    name: 'what it shows and what it keeps for screen readers',
    html: `<ul><li><b> Red <s hidden>old</s> lamp</b><i hidden> 5 € </i><a href="1"></a></li><li hidden><b>x</b></li></ul>`,
    answer: { rows: [{ name: 'Red lamp', price: '5 €', link: 'SITE/shop/1' }], next: null, truncated: false },
  },
  {
    name: 'what the engine has not drawn, far below',
    html: `<ul style="padding-top: 9000px"><li style="content-visibility: auto"><b>Lamp</b></li></ul>`,
    answer: { rows: [LAMP] },
  },
  { name: 'a page that is not ready', html: '<p>…', answer: { state: 'ok', ready: false, rows: [] } },
  {
    name: 'a sign-in, though the page is ready',
    html: `<ul>${ROW}</ul><p class=login>x`,
    answer: { state: 'login_required', rows: [] },
  },
  { name: 'no rows, as the page says', html: '<ul>-</ul><p class=none>x', answer: { state: 'empty' } },
  { name: 'no rows without a word', html: '<ul>-</ul>', answer: { state: 'source_changed', issues: ['rows_missing'] } },
  {
    name: 'more rows than wanted',
    html: `<ul>${ROW}${ROW}</ul>`,
    limit: 1,
    answer: { rows: [LAMP], truncated: true },
  },
  {
    name: 'the next page',
    html: `<ul>${ROW}</ul><a class=next href="?page=2">x</a>`,
    answer: { next: 'SITE/shop/?page=2' },
  },
  {
    name: 'two next pages',
    html: `<ul>${ROW}</ul><a class=next href=1>x</a><a class=next href=2>x</a>`,
    answer: { rows: [], issues: ['ambiguous_next_link'] },
  },
  {
    name: 'a field found twice',
    html: `<ul>${ROW}<li><b>1</b><b>2</b></li></ul>`,
    answer: { state: 'source_changed', rows: [], issues: ['ambiguous_field:name'] },
  },
  { name: 'a missing field', html: '<ul><li><b> </b></li></ul>', answer: { issues: ['missing_field:name'] } },
  {
    name: 'a field that is no text',
    html: `<ul><li><b>${'x'.repeat(4_097)}</b></li></ul>`,
    answer: { issues: ['field_too_long:name'] },
  },
  {
    name: 'a link that runs code',
    html: '<ul><li><b>Lamp</b><a href="javascript:alert()">x</a></li></ul>',
    answer: { rows: [LAMP] },
  },
  {
    name: 'a selector that is none',
    html: `<ul>${ROW}</ul>`,
    change: { rows: 'li[' },
    answer: { state: 'source_changed', issues: ['invalid_selector_or_link'] },
  },
];
for (const { name, html, change, limit = 10, answer } of extracts) {
  test(`a recipe reads ${name}`, async () => {
    await show(html);
    const read = await readWebsiteDom(page, 'extract', { recipe: { ...recipe, ...change }, limit });
    const expected = JSON.parse(JSON.stringify(answer).replaceAll('SITE', engine.site));
    assert.deepEqual({ ...read, ...expected }, read);
  });
}

const clicks: { name: string; html: string; issue?: string }[] = [
  { name: 'a button', html: '<button>x</button>' },
  { name: 'a plain button of a form', html: '<form><button type=Button>x</button></form>' },
  { name: 'a place in the page', html: '<a href="/search#there"><button type=button>x</button></a>' },
  { name: 'one of two', html: '<button>x</button><button>y</button>', issue: 'ambiguous_click' },
  { name: 'a button that is off', html: '<fieldset disabled><button>x</button></fieldset>', issue: 'disabled_click' },
  { name: 'an inert button', html: '<p inert><button>x</button></p>', issue: 'disabled_click' },
  { name: 'what submits', html: '<button type=submit>x</button>', issue: 'submit_not_supported' },
  { name: 'what submits by default', html: '<form><button>x</button></form>', issue: 'submit_not_supported' },
  {
    name: 'what submits a form elsewhere',
    html: '<form id=f></form><button form=f><i class=target>x</i></button>',
    issue: 'submit_not_supported',
  },
  {
    name: 'the label of what submits',
    html: '<form><label class=target for=b>x</label><input id=b type=submit></form>',
    issue: 'submit_not_supported',
  },
  { name: 'a link away', html: '<a class=target href="//other.example">x</a>', issue: 'click_left_origin' },
  { name: 'a link that runs code', html: '<a class=target href="javascript:0">x</a>', issue: 'click_left_origin' },
];
for (const { name, html, issue } of clicks) {
  test(`a click on ${name} ${issue ? 'is refused' : 'goes through'}`, async () => {
    await show(html);
    await page.runScript(`clicked = 0; document.body.onclick = (event) => { clicked++; event.preventDefault(); }; 0`);
    const selector = html.includes('target') ? '.target' : 'button';
    const answer = await readWebsiteDom(page, 'click', { selector });
    assert.deepEqual(answer, issue ? { state: 'source_changed', issue } : { state: 'ok' });
    assert.equal(await page.runScript('clicked'), issue ? 0 : 1);
  });
}

test('a step waits for its element, and says when the selector is none', async () => {
  await show('<p hidden>x</p>');
  assert.deepEqual(await readWebsiteDom(page, 'wait', { selector: 'p' }), { state: 'pending' });
  const answer = await readWebsiteDom(page, 'click', { selector: '!' });
  assert.deepEqual(answer, { state: 'source_changed', issue: 'invalid_click_or_wait' });
});

test('an inspection gives each visible element a selector of its own', async () => {
  await show(`
    <main id="1st"><p>${'a'.repeat(299)}💡</p><p title="two">two</p><p hidden>x</p><script><p></script>
    <svg role="img" width="9" height="9"><text>icon</text></svg><form role="search"><input name="id"></form></main>
    <p id="twin">1</p><p id="twin">2</p>`);
  const { elements, ...rest } = await readWebsiteDom(page, 'inspect', { scope: 'main', limit: 100 });
  assert.deepEqual(rest, { state: 'ok', title: 'Lamps', truncated: false });
  assert.deepEqual(elements.slice(1), [
    { selector: 'main:nth-of-type(1) > p:nth-of-type(1)', tag: 'p', role: '', text: 'a'.repeat(299), attributes: {} },
    {
      selector: 'main:nth-of-type(1) > p:nth-of-type(2)',
      tag: 'p',
      role: '',
      text: 'two',
      attributes: { title: 'two' },
    },
    { selector: 'svg:nth-of-type(1)', tag: 'svg', role: 'img', text: 'icon', attributes: {} },
    { selector: 'form:nth-of-type(1)', tag: 'form', role: 'search', text: '', attributes: {} },
  ]);
  assert.equal(elements[0]?.selector, '#\\31 st');

  const cut = await readWebsiteDom(page, 'inspect', { scope: 'main', limit: 2 });
  assert.deepEqual([cut.elements.length, cut.truncated], [2, true]);
  for (const scope of ['#twin', '.missing', '!']) {
    const answer = await readWebsiteDom(page, 'inspect', { scope, limit: 9 });
    assert.deepEqual(answer, { state: 'source_changed', title: 'Lamps', elements: [], truncated: false });
  }
});

import assert from 'node:assert/strict';
import { readFileSync } from 'node:fs';
import { after, before, test } from 'node:test';
import { evaluate, startTestPages, type TestPages } from '../../../../shell/chromium/testing/pages.ts';
import { openTestBridge } from '../../../browser/testing.ts';
import type { FormField } from '../form-adapters/form-adapter.ts';
import { createTabFillRun } from './tab-fill-run.ts';
import { answerOf } from './testing-calls.ts';

const FORM = readFileSync(new URL('./fill-plan.page.html', import.meta.url));

let shell: TestPages;

before(async () => {
  process.env.ZIVRA_FILL_DWELL_MS = '20';
  shell = await startTestPages((_, response) => {
    response.writeHead(200, { 'content-type': 'text/html; charset=utf-8' }).end(FORM);
  });
});
after(() => shell.close());

/** What the page then holds, if that is not the value itself. */
const ANSWERS: [label: string, value: string, name: string, kept?: string][] = [
  ['Full name', 'Ada Lovelace', 'name'],
  ['Email', 'ada@example.com', 'email'],
  ['Expected pay', '$120,000', 'pay', '120000'],
  ['Start date', 'March 15, 2027', 'start', '2027-03-15'],
  ['Cover note', 'Dear all,\r\nI count.\r\nAda', 'note', 'Dear all,\nI count.\nAda'],
  ['Motivation', 'I like engines.\nAnd numbers.', 'motivation'],
  ['I accept the terms', 'Yes', 'terms', 'true'],
  ['Send me updates', 'No', 'updates', 'false'],
  ['Ready to relocate', 'Yes', 'relocate', 'true'],
  ['Works from home', 'yes', 'remote', 'true'],
  ['Work permit', 'No', 'permit'],
  ['Will you need a visa to work here?', 'No', 'visa'],
  ['Would you travel once a month?', 'Yes', 'travel'],
];

for (const { name, mode } of [
  { name: 'fills every kind of field that is no list', mode: '' },
  { name: 'finds the fields again that the page builds anew after each answer', mode: 'rebuild' },
]) {
  test(name, async () => {
    await using form = await openForm(mode);
    for (const round of ['at first', 'with the answers that are there']) {
      const wanted = ANSWERS.map(([label]) => ({ label, ok: true }));
      assert.deepEqual(await form.fill(ANSWERS), wanted, round);
      const kept = Object.fromEntries(ANSWERS.map(([, value, key, answer = value]) => [key, answer]));
      assert.deepEqual(await form.answers(), kept, round);
    }
    assert.equal(await evaluate(form.page, 'document.querySelector("[data-zivra-fill-prev], [style*=outline]")'), null);
  });
}

async function openForm(mode: string) {
  const page = shell.openPage();
  const bridge = await openTestBridge(page);
  await bridge.navigate(`${shell.site}/?${mode}`);
  const source = { current: async () => ({ tabId: 'a', bridge }) };
  const run = createTabFillRun({ source, profile: {}, signal: new AbortController().signal });
  const { fields } = (await answerOf(run, 'scan_form')) as { fields: FormField[] };
  const idOf = (label: string) => fields.find((it) => it.label === label)?.id;
  return {
    page,
    fill: (answers: readonly (readonly [label: string, value: string, ...unknown[]])[]) =>
      answerOf(run, 'fill_fields', { fields: answers.map(([label, value]) => ({ id: idOf(label), value })) }),
    answers: () => evaluate(page, 'answers'),
    [Symbol.asyncDispose]: () => bridge.close(),
  };
}

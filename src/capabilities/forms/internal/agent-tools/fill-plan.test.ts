/*
 * Runs the fill tools against a form page in a real Chromium tab, served by a local server, and
 * compares what the tools report with what the page then holds. `openForm` picks a behavior of the
 * page through the query, scans the form and gives back helpers that turn labels into scanned ids.
 * The tests share one shell, one dwell time in the environment and one promise for the page that
 * hangs.
 */
import assert from 'node:assert/strict';
import { readFileSync } from 'node:fs';
import { basename } from 'node:path';
import { after, before, test } from 'node:test';
import type { PanelRow } from '../../../../shared/fill-panel.ts';
import { until } from '../../../../shell/chromium/testing/engine.ts';
import { evaluate, startTestPages, type TestPages } from '../../../../shell/chromium/testing/pages.ts';
import { openTestBridge } from '../../../browser/testing.ts';
import type { FormField } from '../form-adapters/form-adapter.ts';
import { createTabFillRun } from './tab-fill-run.ts';
import { answerOf } from './testing-calls.ts';

const FORM = readFileSync(new URL('./fill-plan.page.html', import.meta.url));

let shell: TestPages;
/** Resolves with what lets the page that hangs go on. */
const hanging = Promise.withResolvers<() => void>();

before(async () => {
  // Holds for the whole process: the test of answers that are taken back raises it and sets this
  // value again at its end.
  process.env.ZIVRA_FILL_DWELL_MS = '20';
  shell = await startTestPages(({ url }, response) => {
    // The response stays open until the test calls the function it gets here. The form itself
    // comes from `/?hang`, which is another url and is answered at once.
    if (url === '/hang') return hanging.resolve(() => response.end());
    response.writeHead(200, { 'content-type': 'text/html; charset=utf-8' }).end(FORM);
  });
});
after(() => shell.close());

/** What the page then holds, if that is not the value itself. */
const ANSWERS: [label: string, value: string, name: string, kept?: string][] = [
  ['Full name', 'Ada Lovelace', 'name'],
  ['Email', 'ada@example.com', 'email'],
  ['Phone', '+1 (415) 555-0132', 'phone', '(415) 555-0132'],
  ['Expected pay', '$120,000', 'pay', '120000'],
  ['Start date', 'March 15, 2027', 'start', '2027-03-15'],
  ['Day of birth', '1990-03-31', 'birth', '31/03/1990'],
  ['Code that takes only keys', 'A-1', 'code'],
  ['Town', 'Lisbon', 'town', 'Lisbon, Portugal'],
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
    // Cut by position, starting at "Motivation": a row added further up in `ANSWERS` moves the
    // cut.
    const toggles = ANSWERS.slice(9); // once more: a click could take their answers back
    for (const answers of [ANSWERS, toggles]) {
      const wanted = answers.map(([label]) => ({ label, ok: true }));
      assert.deepEqual(await form.fill(answers), wanted);
      // Without a fourth entry the value itself is expected: the email stays as it is, while
      // "$120,000" must be kept as "120000". The second round fills only part of the form, yet all
      // answers are compared again.
      const kept = Object.fromEntries(ANSWERS.map(([, value, key, answer = value]) => [key, answer]));
      assert.deepEqual(await form.answers(), kept);
    }
    assert.equal(await form.marks(), 0);
  });
}

test('reports each answer that the page takes back', async () => {
  process.env.ZIVRA_FILL_DWELL_MS = '300';
  await using form = await openForm('restore');
  const labels = ['Cover note', 'I accept the terms', 'Works from home', 'Work permit'];
  // The results follow the order of `ANSWERS`, not that of `labels`, so a moved row would also
  // move the expected flags below.
  const results = await form.fill(ANSWERS.filter(([label]) => labels.includes(label)));
  assert.deepEqual(
    results.map(({ ok }) => ok),
    [false, false, true, false], // the third answer was there before
  );
  process.env.ZIVRA_FILL_DWELL_MS = '20';
});

test('reports a text that the page takes back once the field is left', async () => {
  await using form = await openForm('');
  const [result] = await form.fill([['Shift that is early or late', 'never', '']]);
  assert.equal(result!.ok, false);
});

test('fills nothing on another site that the page turns to', async () => {
  await using form = await openForm('move');
  const results = await form.fill(ANSWERS);
  assert.deepEqual(
    results.map(({ ok }) => ok),
    ANSWERS.map(([label]) => label === 'Full name'),
  );
  // "Send me updates" is answered with "No", which would have left "false" here. That it is still
  // "true", and that no name is held, shows that no answer reached the new page.
  assert.deepEqual(await form.answers(), { updates: 'true', remote: 'true' });
});

test('tells the user of each field, and marks none that is done', async () => {
  await using form = await openForm('');
  await form.fill([
    ['Full name', 'Ada', ''],
    ['Start date', 'soon', ''],
  ]);
  // Taken from the last row, so that the comparison below can demand the same text without
  // spelling it out; only its beginning is checked.
  const error = form.rows.at(-1)?.note;
  assert.match(error!, /^type\(field="Start date"\) did not persist/);
  assert.deepEqual(
    form.rows.map(({ id: _, ...row }) => row),
    [
      { label: 'Full name', state: 'active' },
      { label: 'Full name', state: 'filled', value: 'Ada', note: 'text' },
      { label: 'Start date', state: 'active' },
      { label: 'Start date', state: 'error', value: '', note: error },
    ],
  );
  assert.equal(await form.marks(), 0);
});

test('attaches a file to its own field, where another has the same name', async () => {
  await using form = await openForm('');
  // `idOf` would find only the first field of that name, so the ids are picked here and the second
  // is used.
  const ids = form.fields.filter(({ label }) => label === 'Attach').map(({ id }) => id);
  const answer = await answerOf(form.tools, 'fill_field', { id: ids[1], attribute: 'resumePath' });
  assert.deepEqual(answer, { ok: true, field: 'Attach' });
  const read = '[...document.querySelectorAll("[type=file]")].map((it) => it.files[0]?.name ?? "")';
  // The profile gives this test file as the resume, hence its name in the second input, while the
  // first must stay empty.
  assert.deepEqual(await evaluate(form.page, read), ['', basename(import.meta.filename)]);
});

test('stops with the run, also while the page hangs', async () => {
  await using form = await openForm('hang');
  // Not awaited, as it can't settle before the run is stopped below.
  const filling = form.fill(ANSWERS);
  // Comes only once the page has asked for `/hang`, so the stop falls in the middle of a fill. The
  // promise resolves once, which leaves it to a single test.
  const release = await hanging.promise;
  const reason = new Error('stopped');
  form.stop(reason);
  await assert.rejects(filling, reason);
  // Only after the rejection: this proves that the run ended without waiting for the page.
  release();
  // Polled, because the marks can go only after the page responds again, when `fill` has long been
  // rejected.
  await until(async () => (await form.marks()) === 0);
  // The one row is that of the field being filled at the stop; no later field was begun.
  assert.equal(form.rows.length, 1);
});

async function openForm(mode: string) {
  const page = shell.openPage();
  const bridge = await openTestBridge(page);
  await bridge.navigate(`${shell.site}/?${mode}`);
  const run = new AbortController();
  const source = { current: async () => ({ tabId: 'a', bridge }) };
  const tools = createTabFillRun({ source, profile: { resumePath: import.meta.filename }, signal: run.signal });
  // The scan has to come first, since `fill` sends the ids that it returns.
  const { fields } = (await answerOf(tools, 'scan_form')) as { fields: FormField[] };
  const rows: Partial<PanelRow>[] = [];
  // Set after the scan, and other kinds of operations are dropped, so `rows` holds just the field
  // rows in the order they were reported.
  tools.fill.panel = (ops) => rows.push(...ops.flatMap((it) => (it.op === 'fields' ? (it.fields as PanelRow[]) : [])));
  const idOf = (label: string) => fields.find((it) => it.label === label)?.id;
  return {
    ...{ page, tools, fields, rows },
    stop: (reason: Error) => run.abort(reason),
    fill: (answers: typeof ANSWERS) =>
      answerOf(tools, 'fill_fields', {
        fields: answers.map(([label, value]) => ({ id: idOf(label), value })),
      }) as Promise<{ label: string; ok: boolean }[]>,
    answers: () => evaluate(page, 'answers'),
    marks: () => evaluate(page, 'document.querySelectorAll("[data-zivra-fill-prev], [style*=outline]").length'),
    // Called by `await using` when a test ends, also when an assertion fails.
    [Symbol.asyncDispose]: () => bridge.close(),
  };
}

/*
 * Drives the field tools against real pages in a browser, and checks both what a tool answers and
 * what the page holds afterwards. One bridge serves all tests; before each of them the form is
 * loaded anew, a fresh run scans it, and `ids` maps its labels to field ids. A table covers the
 * plain calls. The later tests mostly replace the form by a script that imitates a difficult
 * widget, so they have to scan again before they fill, as the ids from before belong to fields
 * that are gone.
 */
import assert from 'node:assert/strict';
import { after, before, beforeEach, test } from 'node:test';
import { startTestPages, type TestPages } from '../../../../../shell/chromium/testing/pages.ts';
import { openTestBridge } from '../../../../browser/testing.ts';
import type { FieldTarget } from '../../form-adapters/form-adapter.ts';
import { SELECT_ALL } from '../../form-adapters/widgets/index.ts';
import type { FieldIndex } from '../field-index.ts';
import type { PrivateFillRun } from '../fill-run.ts';
import { createTabFillRun } from '../tab-fill-run.ts';
import { answerOf, callTool, startTestRun } from '../testing-calls.ts';

/**
 * The labels are chosen for their edge cases. One answer on the degree begins with "Yes" but two
 * with "No", so a bare "No" is ambiguous; "Early" is there twice, so its text picks neither; and
 * one label on veterans contains the words of the other.
 */
const FORM = `<!doctype html><title>Apply</title><form>
  <label>First name <input></label>
  <label>Middle name or initial <input></label>
  <label>Motto <input maxlength="5"></label>
  <label>Country <select><option value="">Select...</option><option>Spain</option><option>Portugal</option></select></label>
  <fieldset><legend>Do you need a visa?</legend>
    <label><input type="radio" name="visa"> Yes</label> <label><input type="radio" name="visa"> No</label></fieldset>
  <fieldset><legend>Do you have a degree?</legend>
    <label><input type="radio" name="degree"> Yes, I have</label>
    <label><input type="radio" name="degree"> No, but soon</label>
    <label><input type="radio" name="degree"> No, I have none</label></fieldset>
  <fieldset><legend>Veteran</legend>
    <label><input type="radio" name="veteran"> Protected veteran</label>
    <label><input type="radio" name="veteran"> Not a protected veteran</label></fieldset>
  <fieldset><legend>When may we call?</legend>
    <label><input type="radio" name="call"> Early</label> <label><input type="radio" name="call"> Early</label></fieldset>
  <fieldset><legend>What do you know?</legend>
    <label><input type="checkbox" name="skill"> Python</label> <label><input type="checkbox" name="skill"> SQL</label></fieldset>
  <label><input type="checkbox"> I agree</label></form>`;

let engine: TestPages;
let bridge: Awaited<ReturnType<typeof openTestBridge>>;
let run: PrivateFillRun;
/**
 * From the label to the id that the last scan gave. Of two fields with one label, the later would
 * win.
 */
let ids: Record<string, string>;

before(async () => {
  engine = await startTestPages((_request, response) => {
    // Any path gets the same form, so it does not matter what else the browser asks for.
    response.writeHead(200, { 'content-type': 'text/html' }).end(FORM);
  });
  bridge = await openTestBridge(engine.openPage());
});
/** Some tests leave another page behind. */
beforeEach(async () => {
  // Loading the page again drops whatever the test before has written into it or put in its place.
  await bridge.navigate(engine.site);
  const profile = { 'First Name': 'Maria', Pronouns: 'she/her', Nickname: '' };
  // A new run as well, so that no index or scan of the last test is carried over.
  run = startTestRun(bridge, profile);
  const { content } = await callTool(run, 'scan_form');
  const [text, picture] = content;
  assert.ok(text?.type === 'text' && picture?.type === 'image');
  const { fields, attributes, values } = JSON.parse(text.text);
  // "Full Name" is offered though the profile lacks it, and the empty nickname is not. Only the
  // pronouns come with their value: the first name is listed without it, for the model to pass on
  // by its attribute.
  assert.deepEqual([attributes, values], [['First Name', 'Pronouns', 'Full Name'], { Pronouns: 'she/her' }]);
  ids = Object.fromEntries(fields.map(({ id, label }: { id: string; label: string }) => [label, id]));
});
after(async () => {
  // The bridge goes first, while the browser that it speaks to is still there.
  await bridge.close();
  await engine.close();
});

/** A label in the place of an id stands for it. */
const calls: { tool: string; params: Record<string, string>; answer: object }[] = [
  { tool: 'fill_field', params: { id: 'First name', attribute: 'firstName' }, answer: { ok: true } },
  {
    tool: 'fill_field',
    params: { id: 'Middle name or initial', attribute: 'Second Given Name' },
    answer: { ok: false, error: 'no value for attribute' },
  },
  {
    tool: 'fill_field',
    params: { id: 'First name', attribute: 'Nickname' },
    answer: { ok: false, error: 'no value for attribute' },
  },
  {
    tool: 'fill_field',
    params: { id: 'First name', attribute: 'First Name', value: 'Ada' },
    answer: { ok: false, error: 'pass exactly one of attribute or value' },
  },
  {
    tool: 'fill_field',
    params: { id: 'Motto', value: 'Onward' },
    answer: { ok: false, error: "value exceeds the field's 5 character limit" },
  },
  {
    tool: 'fill_field',
    params: { id: 'Do you need a visa?', value: 'Perhaps' },
    answer: { ok: false, error: 'value matches none of the 2 options for this field' },
  },
  { tool: 'fill_field', params: { id: 'Do you have a degree?', value: 'Yes' }, answer: { ok: true } },
  {
    tool: 'fill_field',
    params: { id: 'Do you have a degree?', value: 'No' },
    answer: { ok: false, error: 'value matches none of the 3 options for this field' },
  },
  { tool: 'fill_field', params: { id: 'Veteran', value: 'I am not a protected veteran' }, answer: { ok: true } },
  {
    tool: 'fill_field',
    params: { id: 'What do you know?', value: 'Python, SQL' },
    answer: { ok: false, error: 'value matches none of the 2 options for this field' },
  },
  { tool: 'choose', params: { field_id: 'Do you need a visa?', option: 'no' }, answer: { ok: true } },
  {
    tool: 'choose',
    params: { field_id: 'Do you need a visa?', option: 'Perhaps' },
    answer: { ok: false, error: 'no such option (field has 2 options; pass an option id from scan_form)' },
  },
  {
    tool: 'choose',
    params: { field_id: 'When may we call?', option: 'Early' },
    answer: { ok: false, error: 'no such option (field has 2 options; pass an option id from scan_form)' },
  },
  { tool: 'choose', params: { field_id: 'Country', option: 'Portugal' }, answer: { ok: true } },
  { tool: 'choose', params: { field_id: 'I agree', option: 'Yes' }, answer: { ok: true } },
  {
    tool: 'choose',
    params: { field_id: 'I agree', option: 'Perhaps' },
    answer: { ok: false, error: 'no such option (a checkbox takes "Yes" or "No")' },
  },
  {
    tool: 'choose',
    params: { field_id: 'First name', option: 'Yes' },
    answer: { ok: false, error: 'field is a text, not a choice — use fill_field with a profile attribute' },
  },
  { tool: 'get_options', params: { id: 'Country' }, answer: { ok: true, options: ['Spain', 'Portugal'] } },
];
for (const { tool, params, answer } of calls) {
  test(`${tool} ${JSON.stringify(params)}`, async () => {
    // The first key tells which parameter names the field, `id` or `field_id`, so an entry of the
    // table has to list it first. Its label is then replaced by the id from the scan.
    const [name] = Object.keys(params);
    const field = params[name!]!;
    const { field: named, ...rest } = (await answerOf(run, tool, { ...params, [name!]: ids[field] })) as {
      field: string;
    };
    assert.deepEqual(rest, answer);
    // The answer may name the field by its label or by its id. This is checked apart, so that the
    // table need not know an id that differs from page to page.
    assert.ok([field, ids[field]].includes(named));
  });
}

test('an id of nothing on the form is answered with those that there are', async () => {
  // An id such as "e102" has the form of a snapshot ref. `fill_field` answers it with the ids that
  // exist, `get_options` with a hint at the mix-up.
  const { error } = (await answerOf(run, 'fill_field', { id: 'e102', value: 'x' })) as { error: string };
  assert.match(error, /^Unknown scan_form ID\. .*\{"id":"f0:\d+","label":"First name"\}.* re-scan the form\.$/);
  const refused = (await answerOf(run, 'get_options', { id: 'e102' })) as { error: string };
  assert.equal(refused.error, 'Use a scan_form field id, not a snapshot ref — re-scan the form');
});

test('several fields are filled in turn, whatever becomes of one of them', async () => {
  // The second entry has no id, and the third has 6 characters for a field that takes 5. Neither
  // may stop the last, which has exactly 5 with its space and goes into the field that has just
  // refused.
  const fields = [
    { id: ids['First name'], value: 'Ada' },
    { value: 'x' },
    { id: ids.Motto, value: 'Onward' },
    { id: ids.Motto, value: 'Go on' },
  ];
  assert.deepEqual(await answerOf(run, 'fill_fields', { fields }), [
    { label: 'First name', ok: true },
    { label: '', ok: false, error: 'id is required' },
    { label: 'Motto', ok: false, error: "value exceeds the field's 5 character limit" },
    { label: 'Motto', ok: true },
  ]);
});

test('the end of a run names the questions that still need an answer, a file or its text once', async () => {
  const target = (id: string, label: string, rest = {}) => ({
    id,
    label,
    required: true,
    provenance: 'schema',
    ...rest,
  });
  // Both ways to hand in the résumé share this group, so one of them is enough.
  const either = { requiredAlternativeGroup: 'resume' };
  const targets = [
    target('a', 'Name'),
    target('b', 'Resume', either),
    target('c', 'Resume (text)', either),
    target('d', 'City'),
  ];
  const answers: Record<string, string> = { d: 'Lisbon' };
  // Reads `answers` at each call, so an answer added later counts at the next `done`. An empty
  // string stands for a field without a value.
  const adapter = { readValue: async (_: unknown, { id }: FieldTarget) => answers[id] ?? '' };
  // Only the parts of an index that this test needs, hence the cast.
  const index = { adapter, targets: () => targets } as unknown as FieldIndex;
  const ending = startTestRun(bridge, {}, index);
  const end = () => answerOf(ending, 'done', { status: 'stuck' });
  const name = { id: 'a', label: 'Name' };
  // The city has an answer and drops out. The group is named once, by its own id and the label of
  // its first field, though both of its fields are empty.
  assert.deepEqual(await end(), { ok: true, required_empty: [name, { id: 'resume', label: 'Resume' }] });
  // Fills the second field of the group. The first stays empty, yet the whole group is settled.
  answers.c = 'My resume';
  assert.deepEqual(await end(), { ok: true, required_empty: [name] });
});

test('a field that keeps only what is chosen from its list gets that, and no text', async () => {
  // The options exist only after a click, and a choice lands in a separate list while the input
  // holds nothing of it. The script uses `source` without a lookup, as browsers offer elements
  // with an id as global variables.
  await bridge.evaluate(`document.forms[0].innerHTML = \`<label for="source">Source</label>
      <div><input id="source" data-uxi-widget-type="selectinput" placeholder="Search">
        <ul role="listbox" aria-label="items selected"></ul></div><div role="listbox"></div>\`;
    const [chosen, list] = document.querySelectorAll('[role=listbox]');
    source.onclick = () => { list.innerHTML = '<p role="option">Job board</p><p role="option">Referral</p>'; };
    list.onclick = ({ target }) => {
      chosen.innerHTML = '<li role="option" data-automation-id="selectedItem">' + target.textContent + '</li>';
      list.replaceChildren();
    };`);
  const { fields } = (await answerOf(run, 'scan_form')) as { fields: { id: string; label: string }[] };
  assert.deepEqual(
    fields.map(({ label }) => label),
    ['Source'],
  );
  // The second round starts with a choice already made, which must give way to the new one. Text
  // typed into the input would not show up in the element that is read here.
  for (const value of ['Referral', 'Job board']) {
    const answer = { id: fields[0]!.id, value };
    assert.deepEqual(await answerOf(run, 'fill_field', answer), { ok: true, field: 'Source' });
    assert.equal(await bridge.evaluate('document.querySelector("li")?.textContent'), value);
  }
});

test('a field that suggests places gets one of them, and an address as it is', async () => {
  // Imitates a list of suggested places that opens on input and takes a choice on mousedown. Both
  // entries have the same city and differ only in the state, so the first one is not always right.
  await bridge.evaluate(`document.forms[0].innerHTML = '<label>Location <input id="place" class="pac-target-input"></label>';
    document.body.insertAdjacentHTML('beforeend', '<div id="places" hidden>' + ['ME', 'OR'].map((state) =>
      '<div class="pac-item"><i></i><span><b>Portland</b></span><span>' + state + ', USA</span></div>').join('') + '</div>');
    place.oninput = () => { places.hidden = false; };
    places.onmousedown = ({ target }) => {
      place.value = 'Portland, ' + target.closest('.pac-item').lastChild.textContent;
      places.hidden = true;
    };`);
  const { fields } = (await answerOf(run, 'scan_form')) as { fields: { id: string }[] };
  // "Oregon" has to be matched with "OR" to reach the second entry. The street address keeps its
  // text, although the entry for its city and state would fit in part and would lose the street.
  for (const [value, kept] of [
    ['Portland, Oregon', 'Portland, OR, USA'],
    ['1 Main St, Portland, ME', '1 Main St, Portland, ME'],
  ]) {
    assert.deepEqual(await answerOf(run, 'fill_field', { id: fields[0]!.id, value }), { ok: true, field: 'Location' });
    assert.equal(await bridge.evaluate('place.value'), kept);
  }
});

test('a telephone number goes without its code beside a list that has it', async () => {
  // The list stands right before "Phone", with "Mobile" further on, and is at its first option,
  // +1, from the start.
  await bridge.evaluate(`document.forms[0].innerHTML = \`<label>Code <select>
      <option>United States (+1)</option><option>Germany (+49)</option></select></label>
      <label>Phone <input></label> <label>Mobile <input></label>\``);
  const { fields } = (await answerOf(run, 'scan_form')) as { fields: { id: string; label: string }[] };
  const kept = [];
  for (const value of ['+1 (415) 555-0132', '+14155550132', '+49 30 1234567']) {
    // Leaves out the list itself, which is the first field of the scan.
    const answers = fields.slice(1).map(({ id }) => ({ id, value }));
    await answerOf(run, 'fill_fields', { fields: answers });
    kept.push(await bridge.evaluate(`[...document.querySelectorAll('input')].map((it) => it.value)`));
  }
  // Only "Phone" loses its code, and only the +1 that is selected beside it: "+1 (415) 555-0132"
  // becomes "(415) 555-0132". The German number stays whole in both, since cutting off +49 would
  // leave it to be read with +1.
  assert.deepEqual(kept, [
    ['(415) 555-0132', '+1 (415) 555-0132'],
    ['4155550132', '+14155550132'],
    ['+49 30 1234567', '+49 30 1234567'],
  ]);
});

test('a field in which nobody can type gets what its list offers, or what its form sends as it stands', async () => {
  // Five kinds of read-only input. "Start" has neither a list nor a name, so its form would not
  // send it; "Notice" opens a list; "Late" and "Opened" become writable on focus and on click;
  // "Picker" stays read-only, but has a name under which its form sends the value.
  await bridge.evaluate(`document.forms[0].innerHTML = \`<label>Start <input readonly></label>
      <label>Notice <input readonly id="notice" aria-haspopup="listbox"></label>
      <div role="listbox" id="list" hidden><p role="option">1 month</p><p role="option">2 months</p></div>
      <label>Late <input readonly onfocus="this.readOnly = false"></label>
      <label>Opened <input readonly onclick="this.readOnly = false"></label>
      <label>Picker <input readonly name="date"></label>\`;
    notice.onclick = () => { list.hidden = false; };
    list.onclick = ({ target }) => { notice.value = target.textContent; list.hidden = true; };`);
  const { fields } = (await answerOf(run, 'scan_form')) as { fields: { id: string; label: string }[] };
  const results = [];
  // One after the other, since the fields of a page share its focus.
  for (const { id } of fields) results.push(await answerOf(run, 'fill_field', { id, value: '2 months' }));
  assert.deepEqual(results, [
    { ok: false, field: 'Start', error: '"Start" takes no text: click it and choose there' },
    { ok: true, field: 'Notice' },
    { ok: true, field: 'Late' },
    { ok: true, field: 'Opened' },
    { ok: true, field: 'Picker' },
  ]);
  const read = `[...document.querySelectorAll('input')].map((it) => it.value).join()`;
  // The empty place before the first comma is "Start": a refused field must not be changed by the
  // attempt.
  assert.equal(await bridge.evaluate(read), ',2 months,2 months,2 months,2 months');
});

test('a date goes part by part into fields that hear only keys, and show only with the focus', async () => {
  // The page cancels the browser's own input and keeps its state in `held`, so text that is merely
  // put into the element does not count. Typing "17" gives 1 and then 17, and each new focus
  // starts again from nothing. Backspace empties all parts at once, so a tool that clears a part
  // with it would lose those filled before.
  await bridge.evaluate(`document.forms[0].innerHTML = '<div id="date" style="opacity: 0">' + ['Month', 'Day', 'Year'].map((it) =>
      '<span role="spinbutton" contenteditable aria-label="' + it + '">' + it + '</span> ').join('') + '</div>';
    window.held = {};
    date.addEventListener('focusin', () => { date.style.opacity = 1; window.typed = ''; });
    date.onkeydown = ({ key }) => { if (key === 'Backspace') window.held = {}; };
    date.onbeforeinput = (event) => {
      event.preventDefault();
      typed += event.data;
      held[event.target.ariaLabel] = Number(typed);
      event.target.textContent = typed.padStart(2, '0');
    };`);
  const { fields } = (await answerOf(run, 'scan_form')) as { fields: { id: string }[] };
  const results = [];
  // The fourth value goes back to the first part, as 3 % 3 is 0. A whole date does not fit into
  // the month and must be refused.
  for (const [at, value] of ['5', '17', '2019', '2026-03-15'].entries()) {
    results.push(await answerOf(run, 'fill_field', { id: fields[at % 3]!.id, value }));
  }
  assert.deepEqual(
    results.map((it) => (it as { ok: boolean }).ok),
    [true, true, true, false],
  );
  // The month is still 5, so the refused date has left no trace, and filling one part has not
  // cleared another.
  assert.deepEqual(await bridge.evaluate('held'), { Month: 5, Day: 17, Year: 2019 });
});

test('an answer for the form of one tab does not land in that of another, where the user has gone', async () => {
  const other = await openTestBridge(engine.openPage());
  await other.navigate(engine.site);
  const tabs = [bridge, other].map((it, index) => ({ tabId: String(index), bridge: it }));
  let current = tabs[0]!;
  // Built without `startTestRun`, whose source knows a single tab, because `current` has to change
  // between the calls.
  const both = createTabFillRun({
    source: { current: async () => current },
    profile: {},
    signal: new AbortController().signal,
  });
  await answerOf(both, 'scan_form');
  current = tabs[1]!;
  const { fields } = (await answerOf(both, 'scan_form')) as { fields: { id: string }[] };
  // The ids in `fields` now belong to the tab that the user has left. Both tabs show the same
  // form, so a mix-up would go unnoticed but for the check of the empty input.
  current = tabs[0]!;
  const { ok } = (await answerOf(both, 'fill_field', { id: fields[0]!.id, value: 'Ada' })) as { ok: boolean };
  assert.deepEqual([ok, await bridge.evaluate(`document.querySelector('input').value`)], [false, '']);
  // A scan makes the first tab the one that was read last, after which its fields can be filled
  // again. The id comes from the scan before the test and still holds, as the page was not loaded
  // again.
  await answerOf(both, 'scan_form');
  assert.equal(
    ((await answerOf(both, 'fill_field', { id: ids['First name'], value: 'Ada' })) as { ok: boolean }).ok,
    true,
  );
  await other.close();
});

test('a search holds any text, whatever it suggests', async () => {
  // A click on the suggestion would replace the text by one word of it, so the check below fails
  // when the tool chooses from the list.
  await bridge.evaluate(`document.forms[0].innerHTML = \`<input name="q" role="combobox" aria-label="Search" aria-controls="list">
      <div role="listbox" id="list"><p role="option" onclick="document.forms[0].q.value = this.textContent">netflix</p></div>\`;`);
  await answerOf(run, 'scan_form');
  // The field is named by its label here, which the tool takes as well as an id.
  const filled = await answerOf(run, 'fill_field', { label: 'Search', value: 'cancel netflix' });
  const held = await bridge.evaluate(`document.querySelector('input').value`);
  assert.deepEqual([filled, held], [{ ok: true, field: 'Search' }, 'cancel netflix']);
});

test('an answer that is not suggested is typed, unless the page wants one from its list', async () => {
  // The same list serves three fields that differ in what they do on leaving. The first keeps any
  // text, the second empties itself unless it holds the first option, and the third keeps the text
  // but marks itself as invalid.
  const field = (name: string, onblur: string) =>
    `<label>${name} <input role="combobox" aria-controls="list" onblur="${onblur}"></label>`;
  const fields = [
    field('Employer', ''),
    field('City', `if (this.value !== 'Acme') this.value = ''`),
    field('School', `this.ariaInvalid = this.value !== 'Acme' && this.value !== ''`),
  ];
  const options = ['Acme', 'Initech North', 'Initech South'].map((it) => `<p role="option">${it}</p>`);
  const html = `${fields.join('')}<div role="listbox" id="list" hidden>${options.join('')}</div>`;
  // The list shows only while a field has the focus. A press on it writes the first option into
  // that field, whichever option was hit.
  await bridge.evaluate(`document.forms[0].innerHTML = ${JSON.stringify(html)};
    for (const type of ['focusin', 'focusout']) {
      document.forms[0].addEventListener(type, () => { list.hidden = type === 'focusout'; });
    }
    list.onmousedown = () => { document.activeElement.value = 'Acme'; list.hidden = true; };`);
  const read = `[...document.querySelectorAll('input')].map((it) => it.value).join()`;
  const scanned = (await answerOf(run, 'scan_form')) as { fields: { id: string }[] };
  const fill = async (value: string) => {
    const answers = scanned.fields.map(({ id }) => ({ id, value }));
    const results = (await answerOf(run, 'fill_fields', { fields: answers })) as { ok: boolean; advice?: string }[];
    // An advice marks text that was typed without a match in the list, so "typed" is told apart
    // from a plain success.
    return results.map(({ ok, advice }) => (advice ? 'typed' : ok));
  };
  // The third field would have kept the refused text, yet it ends up empty: the tool has to take
  // it out again.
  assert.deepEqual([await fill('Globex'), await bridge.evaluate(read)], [['typed', false, false], 'Globex,,']);
  assert.deepEqual([await fill('Acme'), await bridge.evaluate(read)], [[true, true, true], 'Acme,Acme,Acme']);
  // Now the last two had an answer before. A refused one must not cost them that, though the
  // second field empties itself on leaving.
  assert.deepEqual([await fill('Globex'), await bridge.evaluate(read)], [['typed', false, false], 'Globex,Acme,Acme']);
  // Two options begin with this word. Even the field that takes any text is refused here, so that
  // neither option is picked by chance.
  assert.deepEqual(await fill('Initech'), [false, false, false], 'which of the two is for the model to choose');
});

/**
 * `lines` gives the lines expected once a text was written, which shows where it belongs. The last
 * editor undoes each input that no `beforeinput` came before, and turns a typed line break into a
 * paragraph itself, so the text has to arrive as if by keys.
 */
const editors = [
  {
    name: 'a mail',
    html: '<div><br></div><p>Maria, Acme</p><p>Bob wrote: hello</p>',
    // A mail begins with an empty line above the signature and the quoted text, and the new text
    // goes there.
    lines: (it: string) => [it, 'Maria, Acme', 'Bob wrote: hello'],
  },
  {
    name: 'a document',
    html: '<h1>Plan</h1><ul><li>one</li><li>two</li></ul>',
    // Without such an empty line the text goes to the end, behind what is there.
    lines: (it: string) => ['Plan', 'one', 'two', it],
  },
  {
    name: 'an editor that takes only keys and else draws its own lines anew',
    html: '<p>Plan</p><p>one</p>',
    handlers: `onfocus="this.lines = this.innerHTML"
      onbeforeinput="this.isTyped = true;
        if (event.data === '\\n') { event.preventDefault(); document.execCommand('insertParagraph'); }"
      oninput="if (this.isTyped) this.lines = this.innerHTML; else this.innerHTML = this.lines; this.isTyped = false"`,
    lines: (it: string) => ['Plan', 'one', it],
  },
];
for (const { name, html, handlers = '', lines } of editors) {
  test(`a text goes into ${name} beside what others wrote there, and a later one takes its place`, async () => {
    const editor = `<div contenteditable aria-label="Body" ${handlers}>${html}</div>`;
    await bridge.evaluate(`document.body.innerHTML = ${JSON.stringify(editor)}`);
    const { fields } = (await answerOf(run, 'scan_form')) as { fields: { id: string }[] };
    // Splits at runs of line breaks, so empty lines between paragraphs do not count.
    const read = () => bridge.evaluate(`document.querySelector('div').innerText.trim().split(/\\n+/)`);
    // The second text must replace the first and nothing else: `lines` is called with the latest
    // value alone, so a rest of "Dear Bob" would fail.
    for (const value of ['Dear Bob,\nthanks.', 'Hi Bob']) {
      const { ok, advice } = (await answerOf(run, 'fill_field', { id: fields[0]!.id, value })) as Record<
        string,
        unknown
      >;
      assert.equal(ok, true);
      assert.match(String(advice), /^The editor still holds its other text/);
      // A value of two lines is one entry in `lines` and is split here, to compare with the page
      // line by line.
      assert.deepEqual(
        await read(),
        lines(value).flatMap((it) => it.split('\n')),
      );
    }
    // Empties the editor as a user would. From then on it holds nothing of others, so the answers
    // below come without the advice and the text stands alone.
    for (const key of [SELECT_ALL, 'Delete']) await answerOf(run, 'press_key', { key });
    for (const value of ['One\nTwo', 'Three\nFour']) {
      assert.deepEqual(await answerOf(run, 'fill_field', { id: fields[0]!.id, value }), { ok: true, field: 'Body' });
      assert.deepEqual(await read(), value.split('\n'));
    }
  });
}

test('a field that nobody sees stays empty, whatever it asks for', async () => {
  // Four ways to hide a field while it stays in the document: off the screen, clipped to nothing,
  // in a box without height, and transparent.
  const hidden = [
    'position: absolute; left: -5000px',
    'position: absolute; clip-path: inset(50%)',
    'height: 0; overflow: hidden',
    'opacity: 0',
  ];
  const field = (name: string, style: string) => `<div style="${style}"><label>${name} <input></label></div>`;
  // The field itself has no hiding style. What hides it is the frame around it, so the check must
  // look beyond the field's own document.
  const frame = `<iframe style="opacity: 0" srcdoc="<label>Framed <input></label>"></iframe>`;
  // Transparent for the first 300 ms, as the animation applies its first frame during the delay,
  // and then fading in for a second. Such a field is about to be seen and must not be refused.
  const late = `<style>@keyframes late { from { opacity: 0 } }</style>${field('Late', 'animation: late 1s 300ms backwards')}`;
  const select = (name: string) =>
    `<select aria-label="${name}"><option value="">Select<option>Ada<option>Maria</select>`;
  const list = `<div style="${hidden[0]}">${select('List')}</div>`;
  const unseen = 'style="position: absolute; opacity: 0"';
  // A select that is transparent because a visible button is drawn in its place, so a user does
  // see it. `replace` changes only the first ">", which closes the start tag of the select.
  const drawn = `<p>${select('Drawn anew').replace('>', ` ${unseen}>`)}<button>Select</button></p>`;
  // The visible neighbour is a field of its own here and does not stand for the select, which
  // therefore counts as hidden.
  const trap = `<p><label>Open <input name="open" value="x"></label>${select('Trap').replace('>', ` ${unseen}>`)}</p>`;
  const free = `<p><b>Free</b><input aria-label="Free" list="names" ${unseen}><datalist id="names"></datalist></p>`;
  const all = [...hidden.map((style, at) => field(`Phone ${at}`, style)), frame, late, list, drawn, trap, free];
  const html = all.join('');
  await bridge.evaluate(`document.forms[0].innerHTML = ${JSON.stringify(html)}`);
  const { fields } = (await answerOf(run, 'scan_form')) as { fields: { id: string; label: string }[] };
  // The scan still lists all eleven; whether a field can be seen is decided when it is filled.
  // Sorting makes the check independent of their order on the page.
  assert.deepEqual(fields.map(({ label }) => label).toSorted(), [
    ...['Drawn anew', 'Framed', 'Free', 'Late', 'List', 'Open', 'Phone 0', 'Phone 1', 'Phone 2', 'Phone 3', 'Trap'],
  ]);
  for (const { id, label } of fields) {
    const error = `nobody can see "${label}" on the page, so it stays empty`;
    // The three that may be filled: one that fades in, one with a button drawn for it, and one
    // that is plainly visible. The selects have the profile's first name among their options, so a
    // refusal cannot come from a missing one.
    const isSeen = ['Late', 'Drawn anew', 'Open'].includes(label);
    const answer = await answerOf(run, 'fill_field', { id, attribute: 'First Name' });
    assert.deepEqual(answer, { field: label, ...(isSeen ? { ok: true } : { ok: false, error }) });
  }
});

// Each recipient becomes an element of its own once the field is left.
const recipients = {
  'an input beside them': `<div><span><b role="option">anna@example.com</b> </span><input role="combobox" aria-label="To"
    onblur="if (this.value) this.previousSibling.insertAdjacentHTML('beforeend', '<b role=option>' + this.value + '</b> ');
      this.value = ''"></div>`,
  'an editor around them': `<div contenteditable role="textbox" aria-label="To" onblur="
    for (const it of this.childNodes) if (it.localName !== 'b' && it.textContent.trim()) {
      it.replaceWith(Object.assign(document.createElement('b'), { contentEditable: 'false', textContent: it.textContent }));
    }"><b contenteditable="false">anna@example.com</b></div>`,
};
for (const [name, html] of Object.entries(recipients)) {
  test(`a mail keeps its recipients when another one comes, and the answer says so: ${name}`, async () => {
    await bridge.evaluate(`document.body.innerHTML = ${JSON.stringify(html)}`);
    const { fields } = (await answerOf(run, 'scan_form')) as { fields: { id: string }[] };
    // Passes the new recipient alone. The one who is there already must neither be lost nor have
    // to be repeated.
    const answer = await answerOf(run, 'fill_field', { id: fields[0]!.id, value: 'bob@example.com' });
    assert.match(String((answer as { advice?: string }).advice), /still holds/);
    // The new recipient becomes such an element only when the field loses the focus, so this also
    // shows that the tool has left it. In the first variant the input is empty by then, which must
    // not pass for a failed fill.
    const names = await bridge.evaluate(`[...document.querySelectorAll('b')].map((it) => it.textContent.trim())`);
    assert.deepEqual(names, ['anna@example.com', 'bob@example.com']);
  });
}

test('a message is written once, also where its emoji becomes an element', async () => {
  // Each input redraws the whole content, so the nodes and the caret from before are gone. A tool
  // that took this for a failure and wrote once more would leave the text there twice.
  const html = `<div contenteditable role="textbox" aria-label="Message" oninput="
    this.innerHTML = this.textContent.replace('🙂', '<span contenteditable=false>🙂</span>')"></div>`;
  await bridge.evaluate(`document.body.innerHTML = ${JSON.stringify(html)}`);
  const { fields } = (await answerOf(run, 'scan_form')) as { fields: { id: string }[] };
  // Both texts begin and end alike, and the second must replace the first in full, including the
  // element made of the emoji.
  for (const value of ['Thanks 🙂 see you', 'Thanks a lot 🙂 see you']) {
    await answerOf(run, 'fill_field', { id: fields[0]!.id, value });
    assert.equal(await bridge.evaluate(`document.querySelector('div').textContent`), value);
  }
});

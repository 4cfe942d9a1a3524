// @ts-nocheck: runs in a test page
// What a page of the vendor does while somebody fills its form: each answer makes it build the whole form anew.
const { applicationForm, surveyForms } = window.__appData.posting;
/**
 * Puts the questions of all sections in one list, the application form before the surveys. The
 * field of an entry may be an object or JSON text; either way its keys are spread last and win
 * over those of the entry.
 */
const entries = [applicationForm, ...surveyForms]
  .flatMap(({ sections }) => sections.flatMap(({ fieldEntries }) => fieldEntries))
  .map(({ field, ...entry }) => ({ ...entry, ...(typeof field === 'string' ? JSON.parse(field) : field) }));
const root = document.querySelector('#root');

/**
 * All three begin with "Portland", so typing the city alone does not settle which one is meant.
 */
const PLACES = ['Portland, Maine, United States', 'Portland, Texas, United States', 'Portland, Oregon, United States'];
/**
 * Matched against the title: these questions are drawn as a searchable list, though their type
 * would give radios or checkboxes.
 */
const AS_COMBOBOX = /study|tools/;
/**
 * The question on the left is shown only while the one on the right is answered with Yes.
 */
const LATER = { 'Which visa do you hold?': 'Will you need sponsorship?' };
const INPUT_TYPES = { Email: 'email', Phone: 'tel', Number: 'number' };

/** By the path of the question: a text, a list of texts or a file. */
const answers = {};
/**
 * Part of the ids and names below, so those of one build are gone in the next.
 */
let builds = 0;

/**
 * The answer counts at once, but the old form stays for another 60 ms. Whoever acts in that gap
 * works on elements that are about to be replaced. Undefined takes an answer back.
 */
function answer(path, value) {
  answers[path] = value;
  setTimeout(build, 60);
}

function make(tag, attributes = {}, ...children) {
  const element = document.createElement(tag);
  for (const [name, value] of Object.entries(attributes)) {
    // An attribute such as onclick becomes a listener for "click". Of the others, false is left
    // out and true is written as an empty attribute, so required: false really means not required.
    if (name.startsWith('on')) element.addEventListener(name.slice(2), value);
    else if (value !== false) element.setAttribute(name, value === true ? '' : value);
  }
  element.append(...children);
  return element;
}

function build() {
  builds++;
  const shown = entries.filter(({ title, isHidden }) => {
    // Finds the question that this one waits for; a title without an entry in LATER finds none and
    // is shown.
    const first = entries.find((it) => it.title === LATER[title]);
    return !isHidden && (!first || answers[first.path] === 'Yes');
  });
  // A file put here overwrites the name with "RESUME", so an upload to the wrong input shows up in
  // the answers.
  const autofill = make(
    'div',
    { class: 'ashby-application-form-autofill-uploader' },
    ...['Autofill from resume', make('input', { type: 'file', onchange: () => answer('_systemfield_name', 'RESUME') })],
  );
  const submit = make('button', { type: 'button', onclick: send }, applicationForm.formControls[0].title);
  const captcha = make('textarea', { class: 'g-recaptcha-response', hidden: true });
  // Replaces every element, even those that did not change, so references, focus and open lists
  // are lost.
  root.replaceChildren(autofill, ...shown.map(question), captcha, submit);
}

function question(entry) {
  const { path, title, isRequired } = entry;
  const label = make('label', { class: 'ashby-application-form-question-title', for: path }, title);
  // The star is part of the label's text though hidden from assistive technology; a reader of the
  // label has to strip it to get the title.
  if (isRequired) label.append(make('span', { 'aria-hidden': 'true' }, '*'));
  return make('div', { 'data-field-path': path }, label, ...controls(entry));
}

function controls({ path, title, type, isRequired, selectableValues = [] }) {
  const options = selectableValues.filter(({ isArchived }) => !isArchived).map((it) => it.label);
  // An empty search finds no place, unlike the lists below, which then show all their options.
  if (type === 'Location') return combobox(path, (text) => (text ? PLACES.filter((it) => begins(it, text)) : []));
  if (type === 'File') {
    const input = make('input', { type: 'file', hidden: true, onchange: () => answer(path, input.files[0]) });
    const { name = '' } = answers[path] ?? {};
    // A new file input starts empty, and a script can fill it only with a file list; DataTransfer
    // is used to make one from the stored file.
    if (name) {
      const files = new DataTransfer();
      files.items.add(answers[path]);
      input.files = files.files;
    }
    return [input, make('button', { type: 'button' }, 'Upload File'), name];
  }
  // Has to come before the checks by type, or these questions would be drawn as radios and
  // checkboxes.
  if (AS_COMBOBOX.test(title)) {
    return combobox(path, (text) => options.filter((it) => has(it, text)), type === 'MultiValueSelect');
  }
  if (type === 'ValueSelect') return options.map((text, at) => option(path, text, at, 'radio'));
  if (type === 'MultiValueSelect') return options.map((text, at) => option(path, text, at, 'checkbox'));
  if (type === 'Boolean' && title.endsWith('?')) return yesNo(path);
  if (type === 'Boolean') {
    const toggle = () => answer(path, answers[path] ? undefined : 'agreed');
    const input = make('input', { type: 'checkbox', id: path, name: path, required: isRequired, onchange: toggle });
    input.checked = Boolean(answers[path]);
    return [input];
  }
  const input = make(type === 'LongText' ? 'textarea' : 'input', { id: path, name: path, required: isRequired });
  if (type !== 'LongText') input.type = INPUT_TYPES[type] ?? 'text';
  input.value = answers[path] ?? '';
  input.addEventListener('change', () => answer(path, input.value));
  // A score has a hidden input before the visible one, so the first input in its box is not the
  // one to fill.
  return type === 'Score' ? [make('input', { type: 'hidden' }), input] : [input];
}

function option(path, text, at, type) {
  // The first radio of question "a" in the third build gets the id "3_a-labeled-radio-0", and
  // "4_a-labeled-radio-0" one answer later.
  const id = `${builds}_${path}-labeled-${type}-${at}`;
  const chosen = [answers[path] ?? []].flat();
  const toggle = () => {
    const others = chosen.filter((it) => it !== text);
    // A radio replaces the answer. A checkbox adds to the list or takes away: with English chosen,
    // Other gives [English, Other], and English again would leave an empty list.
    answer(path, type === 'radio' ? text : chosen.includes(text) ? others : [...others, text]);
  };
  const input = make('input', { type, id, name: `${builds}_${path}`, onchange: toggle });
  input.checked = chosen.includes(text);
  return make('div', { class: 'option-box' }, input, make('label', { for: id }, text));
}

/** The button that is pressed already takes the answer back. */
function yesNo(path) {
  const button = (text) => {
    const isPressed = answers[path] === text;
    const press = () => answer(path, isPressed ? undefined : text);
    const state = { 'data-option': text.toLowerCase(), 'aria-pressed': String(isPressed) };
    return make('button', { type: 'button', ...state, onclick: press }, text);
  };
  // This checkbox does not follow the answer; only aria-pressed on the buttons tells which one is
  // chosen.
  const box = make('input', { type: 'checkbox', tabindex: '-1', hidden: true });
  return [button('Yes'), button('No'), box];
}

/** Its list first says that it is looking, then grows. */
function combobox(path, find, isMultiple = false) {
  const list = make('div', { role: 'listbox', id: `${builds}-list-${path}`, hidden: true });
  const input = make('input', { role: 'combobox', placeholder: 'Start typing...', 'aria-controls': list.id });
  // Makes one shape of no answer, a text or a list: undefined gives [], "Git" gives [Git].
  const chosen = [answers[path] ?? []].flat();
  if (!isMultiple) input.value = chosen[0] ?? '';
  let timers = [];
  const rowOf = (text) => {
    const row = make('div', { role: 'option' }, text);
    row.addEventListener('click', () => answer(path, isMultiple ? [...chosen, text] : text));
    return row;
  };
  const look = () => {
    // Stops the search before this one, whose rows would otherwise appear in the new list.
    timers.forEach(clearTimeout);
    list.hidden = false;
    input.ariaExpanded = 'true';
    list.replaceChildren(make('div', { role: 'option' }, 'Loading...'));
    // Text that equals the current choice is not a search, so a click on an answered list shows
    // all options again.
    const found = find(input.value === chosen[0] ? '' : input.value);
    const show = (rows) => list.replaceChildren(...(rows.length ? rows.map(rowOf) : ['No results']));
    // "Portland" shows only Maine after 100 ms and Texas and Oregon as well after 250 ms, so a
    // reader that takes the first rows it sees can miss the right one.
    timers = [setTimeout(() => show(found.slice(0, 1)), 100), setTimeout(() => show(found), 250)];
  };
  input.addEventListener('input', look);
  input.addEventListener('click', look);
  input.addEventListener('blur', () => {
    timers.forEach(clearTimeout);
    list.hidden = true;
    input.ariaExpanded = 'false';
    if (!isMultiple && chosen.length > 0) input.value = chosen[0]; // any other text stays as it is
  });
  const chips = isMultiple ? chosen.map((text) => make('span', { class: '_selectedValue_1x' }, text)) : [];
  return [...chips, input, list];
}

function has(text, part) {
  return text.toLowerCase().includes(part.toLowerCase());
}

function begins(text, part) {
  return text.toLowerCase().startsWith(part.toLowerCase());
}

/** Leaves what is sent for the test to read. */
function send() {
  // A required question counts as missing only if its box is on the page, so the visa question
  // does not block sending while it is not shown.
  const missing = entries.filter(
    ({ path, isRequired }) => isRequired && !answers[path] && document.querySelector(`[data-field-path="${path}"]`),
  );
  if (missing.length > 0) {
    document.title = `missing: ${missing.map(({ title }) => title)}`;
    return;
  }
  // Leaves out answers taken back and those of length 0, such as a list with every box unticked. A
  // file has no length and is kept.
  const sent = entries.filter(({ path }) => answers[path]?.length !== 0 && answers[path] !== undefined);
  document.title = 'sent';
  document.body.textContent = JSON.stringify(
    sent.map(({ title, path }) => [title, answers[path] instanceof File ? answers[path].name : answers[path]]),
  );
}

build();

// In a field it could send the form at any time.
addEventListener('keydown', ({ key }) => key === 'Enter' && document.body.replaceChildren('sent by accident'), true);

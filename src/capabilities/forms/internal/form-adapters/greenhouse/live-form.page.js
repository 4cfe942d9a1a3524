// Brings the sample of a form to life with the widgets that such forms are made of, and sends what they hold.
import intlTelInput from 'intl-tel-input/intlTelInputWithUtils';
import 'intl-tel-input/styles';
import { createElement } from 'react';
import { flushSync } from 'react-dom';
import { createRoot } from 'react-dom/client';
import Select from 'react-select';
import AsyncSelect from 'react-select/async';

/**
 * Three of the four contain "Portland", so a search for the city alone leaves several rows to tell
 * apart.
 */
const PLACES = [
  'Portland, Maine, United States',
  'Portland, Oregon, United States',
  'Porto, Portugal',
  'South Portland, Maine, United States',
];
const SCHOOLS = ['Portland State University', 'University of Portland', 'University of Porto'];
/**
 * Keyed by the id of a list's input. A list that is neither here nor in SEARCHED makes build
 * throw.
 */
const OPTIONS = {
  country: ['Canada +1', 'Portugal +351', 'United Kingdom +44', 'United States +1', 'US Virgin Islands +1'],
  'degree--0': ["Bachelor's Degree", "Master's Degree", 'Doctor of Medicine (M.D.)'],
  'discipline--0': ['Business', 'Law', 'Law Enforcement'],
  question_39004003002: ['Yes', 'No'],
  question_39004004002: ['Yes', 'No'],
  question_39004005002: ['Canada', 'Mexico', 'Other'],
  4033064002: ['Female', 'Male', "I don't wish to answer"],
  4033069002: ['Caucasian', 'Asian', 'Black, or African American', 'White'],
};
const IN_US = 'question_39004004002';
const SEARCHED = { 'candidate-location': PLACES, 'school--0': SCHOOLS };
/**
 * The whole query string is one URI-encoded JSON object. With no query it reads as {}, which gives
 * a form without old answers whose lists stay as built.
 */
const { old = {}, isRebuilding = false } = JSON.parse(decodeURIComponent(location.search.slice(1)) || '{}');

const answers = { ...old };
const toOption = (label) => ({ label, value: label });

/** Each with its root: a list keeps its place on the page when it is built anew. */
const lists = [...document.querySelectorAll('.select-shell')].map((shell) => {
  const { id } = shell.querySelector('.select__input');
  const isMulti = shell.querySelector('.select__value-container--is-multi') !== null;
  const place = document.createElement('div');
  // The static markup gives way to an empty div that becomes the React root. The detached shell
  // can still be queried for its required input.
  shell.replaceWith(place);
  return { id, isMulti, place, isRequired: shell.querySelector('input[required]') !== null };
});

/**
 * Builds a list from scratch in its place. Its starting value comes from answers, so a choice
 * survives the rebuild although the DOM nodes are new.
 */
function build(list) {
  const { id, isMulti, place, isRequired } = list;
  list.root?.unmount();
  list.root = createRoot(place);
  // Brings one answer, several or none to an array: 'Yes' gives one option, ['Asian', 'White']
  // two, and a missing answer none.
  const given = [answers[id] ?? []].flat().map(toOption);
  const props = {
    ...{ inputId: id, instanceId: id, isMulti, required: isRequired, 'aria-labelledby': `${id}-label` },
    ...{ className: 'select-shell', classNamePrefix: 'select', defaultValue: isMulti ? given : (given[0] ?? null) },
    onChange(chosen) {
      // A cleared single list gives null, which is stored as undefined, and JSON.stringify then
      // leaves the key out.
      answers[id] = isMulti ? chosen.map(({ value }) => value) : chosen?.value;
      if (id === IN_US && answers[id] === 'No') askForCountry(place);
      // Waits for the handler to end, because build unmounts the very list that is reporting its
      // change.
      if (isRebuilding) setTimeout(() => lists.forEach(build));
    },
  };
  if (id === 'country') {
    // The menu shows the whole label, but the chosen value only what follows the last space:
    // "United States +1" becomes "+1".
    props.formatOptionLabel = ({ label }, { context }) => (context === 'value' ? label.replace(/^.* /, '') : label);
  }
  const search = (text) =>
    new Promise((resolve) => {
      const found = SEARCHED[id].filter((it) => it.toLowerCase().includes(text.toLowerCase()));
      // The delay makes suggestions arrive well after the keys, as from a server.
      setTimeout(() => resolve(found.map(toOption)), 300);
    });
  const element =
    id in SEARCHED
      ? createElement(AsyncSelect, { ...props, loadOptions: search })
      : createElement(Select, { ...props, options: OPTIONS[id].map(toOption) });
  // Renders synchronously, so the list's input is in the page when build returns.
  flushSync(() => list.root.render(element));
}
lists.forEach(build);

/**
 * Adds the follow-up question right after the list that triggers it. The label serves as the sign
 * that it is there already, so a second "No" adds nothing.
 */
function askForCountry(before) {
  const id = 'question_39004005002';
  if (document.getElementById(`${id}-label`)) return;
  const place = document.createElement('div');
  before.after(place);
  place.insertAdjacentHTML('beforebegin', `<label id="${id}-label" for="${id}">If not, in which country?</label>`);
  // Once in lists, the new question is rebuilt along with the others.
  lists.push({ id, place, isMulti: false, isRequired: false });
  build(lists.at(-1));
}

const phone = document.querySelector('#phone');
// Takes the input out of its saved wrapper, so that the library can put its own around it.
phone.closest('.iti').replaceWith(phone);
const telephone = intlTelInput(phone, { initialCountry: 'us' });

const form = document.querySelector('form');
for (const input of form.querySelectorAll('input[type="file"]')) {
  input.addEventListener('change', () => {
    // The name must be kept before the next step, which removes the input and with it the only
    // other record of the file.
    answers[input.id] = input.files[0].name;
    input.closest('.file-upload__wrapper').textContent = answers[input.id]; // where the input was
  });
}
// In a field it could send the form at any time.
addEventListener('keydown', ({ key }) => key === 'Enter' && Object.assign(answers, { isEnterPressed: true }), true);

// Lists took their old answers in build, and the phone number goes through its widget below, which
// also derives the country from it.
for (const input of form.querySelectorAll('input[id], textarea[id]')) {
  if (old[input.id] && input.id !== 'phone' && !input.closest('.select-shell')) input.value = old[input.id];
}
if (old.phone) telephone.setNumber(old.phone);

form.addEventListener('submit', (event) => {
  event.preventDefault();
  const controls = [...form.querySelectorAll('input[id], textarea[id]')].filter(
    (it) => !it.closest('.select-shell, .iti'),
  );
  const plain = controls.map((it) => [it.id, it.type === 'checkbox' ? it.checked : it.value]);
  // Later entries win: the current values of plain inputs replace old answers of the same id, and
  // the phone number comes from the widget instead of the raw text. Lists and chosen files stay as
  // answers holds them.
  const sent = { ...answers, ...Object.fromEntries(plain), phone: telephone.getNumber() };
  fetch('/sent', { method: 'POST', body: JSON.stringify(sent) });
});
// Comes last, so the title shows that all the set-up above ran without throwing.
document.title = 'alive';

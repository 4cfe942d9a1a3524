// Shows the dropdowns that the page's address describes, each with a name.
import Autocomplete from '@mui/material/Autocomplete';
import MenuItem from '@mui/material/MenuItem';
import TextField from '@mui/material/TextField';
import AntdSelect from 'antd/es/select';
import $ from 'jquery';
import { createElement, useState } from 'react';
import { createRoot } from 'react-dom/client';
import ReactSelect from 'react-select';
import AsyncSelect from 'react-select/async';
import addSelect2 from 'select2';
import 'select2/dist/css/select2.css';

// Registers `select2` on this jQuery, so it must run before `showSelect` calls
// `$(select).select2`.
addSelect2(window, $);

const asItems = (texts) => texts.map((value) => ({ value, label: value }));
const style = { width: 300 };

/**
 * Each choice raises the key, and React builds a component with a new key from scratch. The chosen
 * value lives on in the state out here, but an element that a caller found before the choice is no
 * longer in the page.
 */
function SelectAnew(props) {
  const [{ value, key }, choose] = useState({ value: null, key: 0 });
  return createElement(ReactSelect, { ...props, value, key, onChange: (to) => choose({ value: to, key: key + 1 }) });
}

/** Each gives a component and its properties. `held`: what is chosen at first. */
const components = {
  'react-select that shortens': ({ name, options, held }) => {
    // Cuts all up to the last space, but only in the closed control: "United States" is listed in
    // full and then shown as "States". A label of one word stays whole.
    const formatOptionLabel = ({ label }, { context }) => (context === 'value' ? label.replace(/^.* /, '') : label);
    return [
      ReactSelect,
      { 'aria-label': name, name, options: asItems(options), defaultValue: asItems(held), formatOptionLabel },
    ];
  },
  'react-select': ({ name, options, held, isMulti }) => [
    ReactSelect,
    { 'aria-label': name, options: asItems(options), defaultValue: asItems(held), isMulti, isClearable: true },
  ],
  'react-select made anew': (dropdown) => [SelectAnew, components['react-select'](dropdown)[1]],
  'async react-select': ({ name, options }) => {
    // Matches the beginning of an option, whatever the case.
    const find = (text) => asItems(options.filter((it) => it.toLowerCase().startsWith(text.toLowerCase())));
    // The options come 700 ms late, and for fewer than three characters there are none: "Ge" finds
    // nothing, "Ger" finds "Germany".
    const loadOptions = (text, take) => setTimeout(() => take(text.length > 2 ? find(text) : []), 700);
    return [AsyncSelect, { 'aria-label': name, loadOptions }];
  },
  // The search is on unless a caller turns it off, as the variant below does.
  antd: ({ name, options, held, isMulti, showSearch = true }) => [
    AntdSelect,
    {
      ...{ 'aria-label': name, options: asItems(options), defaultValue: held, style },
      ...{ showSearch, allowClear: true, mode: isMulti ? 'multiple' : undefined },
    },
  ],
  'antd without a search': (dropdown) => components.antd({ ...dropdown, showSearch: false }),
  'mui autocomplete': ({ name, options, held, isMulti }) => [
    Autocomplete,
    {
      ...{ options, defaultValue: isMulti ? held : (held[0] ?? null), multiple: isMulti },
      // The name reaches the input as the label of its text field, not as an `aria-label`.
      renderInput: (props) => createElement(TextField, { ...props, label: name }),
    },
  ],
  'mui select': ({ name, options, held, isMulti }) => [
    TextField,
    {
      ...{ select: true, id: name, label: name, sx: style, defaultValue: isMulti ? held : (held[0] ?? '') },
      slotProps: { select: { multiple: isMulti } },
    },
    options.map((value) => createElement(MenuItem, { value, key: value }, value)),
  ],
};

function showSelect(place, { widget, name, options, held, isMulti }) {
  const select = document.createElement('select');
  Object.assign(select, { multiple: isMulti, ariaLabel: name });
  // A single choice starts on an entry with an empty value, so that the first real option is not
  // taken for chosen.
  if (!isMulti) select.append(new Option('Choose', ''));
  // The last two arguments make a held option both the default and the current choice.
  select.append(...options.map((it) => new Option(it, it, held.includes(it), held.includes(it))));
  place.append(select);
  if (widget === 'select2') $(select).select2({ placeholder: name, width: 300 });
}

/** Of the page's own make: its list has no name, comes late, and hears only the press of the mouse. */
function showTypeahead(place, { name, options, isDeaf, offered }) {
  place.innerHTML = '<input role="combobox" autocomplete="off"><div role="listbox" hidden></div>';
  const [input, list] = place.children;
  input.ariaLabel = name;
  input.oninput = () => {
    const text = input.value.toLowerCase();
    // Typing drops the earlier choice, so `chosen` is filled only by a press on the list, never by
    // text alone.
    input.dataset.chosen = '';
    list.hidden = text === '';
    // Where options were offered on a click, the old list stays in view until the answer comes.
    if (!offered) list.innerHTML = '<div>Loading</div>';
    setTimeout(() => {
      // Drops a late answer to older text: with "Be" and then "Ber" typed within half a second,
      // only "Ber" fills the list.
      if (text !== input.value.toLowerCase()) return;
      const found = options.filter((it) => it.toLowerCase().startsWith(text));
      list.innerHTML = found.map((it) => `<div>${it}</div>`).join('') || '<div>No results</div>';
    }, 500);
  };
  input.onclick = () => {
    if (!offered) return;
    list.innerHTML = offered.map((it) => `<div>${it}</div>`).join('');
    list.hidden = false;
  };
  // A deaf list ignores the press: it stays open and the input keeps its text.
  list.onmousedown = ({ target }) => {
    if (isDeaf) return;
    input.value = input.dataset.chosen = target.textContent;
    list.hidden = true;
  };
}

/** Of a mail. Tab takes the first one that is suggested, and a text that is left there becomes one as well. */
function showRecipients(place, { name, options }) {
  place.innerHTML = `<span></span><input role="combobox" aria-label="${name}" aria-controls="people">
    <div role="listbox" id="people" hidden></div>`;
  const [chosen, input, list] = place.children;
  // Shows only the last word of the person, so "Ada Lovelace" becomes "Lovelace". An empty text
  // adds nobody, but still clears the input and closes the list.
  const add = (person) => {
    if (person) chosen.insertAdjacentHTML('beforeend', `<b role="option">${person.replace(/.* /, '')}</b> `);
    input.value = '';
    list.hidden = true;
  };
  input.oninput = () => {
    // Looks anywhere in the name, and an emptied input matches every option.
    const found = options.filter((it) => it.toLowerCase().includes(input.value.toLowerCase()));
    list.innerHTML = found.map((it) => `<div role="option">${it}</div>`).join('');
    list.hidden = found.length === 0;
  };
  input.onkeydown = ({ key }) => {
    if (key === 'Tab') add(list.hidden ? input.value : list.textContent);
  };
  // After Tab or a press `add` has already emptied the input, so this later call adds nobody a
  // second time.
  input.onblur = () => setTimeout(() => add(input.value), 50);
  list.onmousedown = ({ target }) => add(target.textContent);
}

function showSuggestions(place, { name, options }) {
  // No space may stand around the two elements, as `firstChild` and `lastChild` would then be
  // text.
  place.innerHTML = `<input list="${name}"><datalist id="${name}"></datalist>`;
  place.firstChild.ariaLabel = name;
  place.lastChild.append(...options.map((it) => new Option(it, it)));
}

/**
 * Every change replaces the select by a new one that holds the value just chosen, and sets the
 * handler on it again. Going back to "Choose" passes an empty value, which matches no option, so
 * that entry is selected once more.
 */
function showSelectAnew(place, dropdown) {
  place.replaceChildren();
  showSelect(place, dropdown);
  place.firstChild.onchange = ({ target }) => showSelectAnew(place, { ...dropdown, held: [target.value] });
}

const own = {
  'native made anew': showSelectAnew,
  recipients: showRecipients,
  typeahead: showTypeahead,
  suggestions: showSuggestions,
  native: showSelect,
  select2: showSelect,
};

// The query is an encoded JSON list, such as
// `[{"widget":"native","name":"Country","options":["Peru"],"held":[]}]`. Each entry gets a
// paragraph of its own in the form, in the order of the list.
for (const dropdown of JSON.parse(decodeURIComponent(location.search.slice(1)))) {
  const place = document.createElement('p');
  document.querySelector('form').append(place);
  const component = components[dropdown.widget]?.(dropdown);
  // A third item, as "mui select" has, becomes the children. A widget found in neither table
  // throws, and the entries after it are not shown.
  if (component) createRoot(place).render(createElement(...component));
  else own[dropdown.widget](place, dropdown);
}

// Shows one widget of those that real forms are made of, named by the page's address.
const COUNTRIES = ['Chile', 'France', 'Peru', 'Portugal'];

/** Each gets the element to show itself in, which has a label "it". */
const widgets = {
  // Each function imports its own libraries, so that a page runs just the widget it shows.
  async 'react-select'(place) {
    const { default: Select } = await import('react-select');
    const options = COUNTRIES.map((label) => ({ label, value: label }));
    await render(place, Select, { 'aria-label': 'it', options, isClearable: true });
  },
  async 'mui-autocomplete'(place) {
    const [{ default: Autocomplete }, { default: TextField }, { createElement }] = await Promise.all([
      import('@mui/material/Autocomplete'),
      import('@mui/material/TextField'),
      import('react'),
    ]);
    // The props that Autocomplete passes in tie the text field to its list, so they must be handed
    // on whole; only the label is added.
    const renderInput = (props) => createElement(TextField, { ...props, label: 'it' });
    await render(place, Autocomplete, { options: COUNTRIES, renderInput });
  },
  async 'mui-select'(place) {
    const [{ default: TextField }, { default: MenuItem }, { createElement }] = await Promise.all([
      import('@mui/material/TextField'),
      import('@mui/material/MenuItem'),
      import('react'),
    ]);
    // The empty value comes first and is shown as "None", which gives five options and a way to
    // take a choice back.
    const options = ['', ...COUNTRIES].map((value) => createElement(MenuItem, { value, key: value }, value || 'None'));
    await render(
      place,
      TextField,
      { select: true, label: 'it', defaultValue: '', id: 'country', sx: { width: 200 } },
      options,
    );
  },
  async 'antd-select'(place) {
    const { default: Select } = await import('antd/es/select');
    // Without a label, the select shows the value itself as the option's text.
    const options = COUNTRIES.map((value) => ({ value }));
    await render(place, Select, {
      'aria-label': 'it',
      options,
      allowClear: true,
      showSearch: true,
      style: { width: 200 },
    });
  },
  async 'antd-date'(place) {
    const { default: DatePicker } = await import('antd/es/date-picker');
    await render(place, DatePicker, { 'aria-label': 'it' });
  },
  async select2(place) {
    const [{ default: $ }, { default: addTo }] = await Promise.all([
      import('jquery'),
      import('select2'),
      import('select2/dist/css/select2.css'),
    ]);
    // The package exports a function that adds the plugin to the jQuery it is given. Until it has
    // run, `$('#country').select2` does not exist.
    addTo(window, $);
    // Joining from an empty string on makes the first option an empty one, followed by the four
    // countries. A placeholder on a single select needs that empty option, or the first country
    // would count as chosen.
    place.innerHTML = `<label for="country">it</label>
      <select id="country" style="width: 200px"><option>${['', ...COUNTRIES].join('<option>')}</select>`;
    $('#country').select2({ placeholder: 'Choose', allowClear: true });
  },
  async flatpickr(place) {
    const [{ default: flatpickr }] = await Promise.all([import('flatpickr'), import('flatpickr/dist/flatpickr.css')]);
    // The label around the input gives it the name "it", as no option of the date picker does
    // here.
    place.innerHTML = '<label>it <input></label>';
    flatpickr(place.querySelector('input'), {});
  },
  async 'intl-tel-input'(place) {
    const [{ default: intlTelInput }] = await Promise.all([import('intl-tel-input'), import('intl-tel-input/styles')]);
    place.innerHTML = '<label for="phone">it</label> <input id="phone" type="tel">';
    intlTelInput(place.querySelector('input'), {});
  },
  async quill(place) {
    const [{ default: Quill }] = await Promise.all([import('quill'), import('quill/dist/quill.snow.css')]);
    // The editor gets no label, unlike the other widgets, so it has to be looked up by an empty
    // name.
    new Quill(place, { theme: 'snow' });
  },
};

async function render(place, type, props, children) {
  const [{ createElement }, { createRoot }] = await Promise.all([import('react'), import('react-dom/client')]);
  // React may draw after this call has returned, so the end of render does not mean that the
  // widget is on the page yet.
  createRoot(place).render(createElement(type, props, children));
}

// The path without its slash picks the widget: /select2 calls widgets.select2 with the main
// element. For a path that names no widget the call throws and the page stays empty.
await widgets[location.pathname.slice(1)](document.querySelector('main'));

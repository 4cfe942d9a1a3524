// @ts-nocheck: runs in pages, which have what the type checker does not know here
// Each function runs in a page with nothing of the program beside it.

export function clickFirstInPage(selector) {
  document.querySelector(selector)?.click();
}

/** Every control of the document's forms, and how to find it again. */
export function dumpControlsInPage() {
  const textOf = (element) => element?.textContent.trim();
  const labelOf = (control) =>
    (control.id && textOf(document.querySelector(`label[for="${CSS.escape(control.id)}"]`))) ||
    textOf(control.closest('label')) ||
    control.getAttribute('aria-label') ||
    control.name;
  const selectorOf = ({ id, localName, name }) => {
    if (id) return `#${CSS.escape(id)}`;
    return name ? `${localName}[name="${name}"]` : localName;
  };
  const stateOf = (control) => {
    if (control.localName === 'textarea') return { type: 'textarea', value: control.value };
    if (control.localName === 'select') {
      return { type: 'select', value: control.selectedOptions[0]?.text ?? control.value };
    }
    const { type, value, checked } = control;
    return { type: type || 'text', value, ...(/^(checkbox|radio)$/.test(type) && { checked }) };
  };
  return [...document.querySelectorAll('input, select, textarea')].map((control) => ({
    label: labelOf(control),
    ...stateOf(control),
    selector: selectorOf(control),
  }));
}

/** What stands in the document's text fields. */
export function readTextInputsInPage() {
  const clean = (text) => (text ?? '').replace(/\s+/g, ' ').trim();
  const aroundOf = (input) => {
    const label = input.closest('label')?.cloneNode(true);
    for (const control of label?.querySelectorAll('input, textarea, select, option') ?? []) control.remove();
    return clean(label?.textContent);
  };
  const labelOf = (input) => {
    const label = input.id && document.querySelector(`label[for="${CSS.escape(input.id)}"]`);
    if (label) return clean(label.textContent);
    return aroundOf(input) || clean(input.placeholder) || clean(input.name);
  };
  const others = ['hidden', 'submit', 'button', 'file', 'checkbox', 'radio'];
  return [...document.querySelectorAll('input, textarea')]
    .filter(({ type }) => !others.includes(type))
    .map((input) => {
      const { localName: tag, value } = input;
      return { label: labelOf(input), tag, value, valueLength: value.length };
    });
}

// @ts-nocheck: runs in pages, which have what the type checker does not know here
// Each function runs in a page with nothing of the program beside it. Its receiver is the control.

/** Gives the tag once the control has the focus. */
export function focusSelectNode() {
  this.focus();
  return this.isConnected && this.getRootNode().activeElement === this ? this.tagName : '';
}

/** Gives the text of the option that is chosen now. A prompt with an empty value is no option. */
export function setNativeSelectNode(value) {
  const fold = (text) => text.trim().toLowerCase();
  const wanted = fold(value ?? '');
  const option = [...this.options].find(({ disabled, text }) => !disabled && fold(text) === wanted);
  if (wanted === '' || !option || option.value === '') return '';
  Object.getOwnPropertyDescriptor(HTMLSelectElement.prototype, 'value')?.set?.call(this, option.value);
  for (const type of ['input', 'change']) this.dispatchEvent(new Event(type, { bubbles: true }));
  return this.selectedOptions[0] === option ? option.text : '';
}

/** The answer that the control has taken, which the text typed into it is not. */
export function readSelectCommittedNode() {
  if (!this.isConnected) return '';
  if (this.tagName === 'SELECT') {
    const [option] = this.selectedOptions;
    return option && !option.disabled && option.value !== '' ? option.text.trim() : '';
  }
  const box = this.closest('[class*="select__control"]') ?? this.closest('[class*="control"]');
  const value = box?.querySelector('[class*="singleValue"]') ?? box?.querySelector('[class*="single-value"]');
  return value?.textContent.trim() ?? '';
}

/** What the control offers now, in a list of its own or, where it names none, anywhere on the page. */
export function readSelectOptionsNode() {
  if (this.tagName === 'SELECT') {
    return [...this.options].filter((it) => !it.disabled && it.value !== '').map((it) => it.text.trim());
  }
  const id = this.getAttribute('aria-controls') || this.getAttribute('aria-owns');
  const menu = id ? document.getElementById(id) : document;
  const options = [...(menu?.querySelectorAll('[class*="select__option"], [role="option"]') ?? [])];
  const texts = options.filter((it) => it.offsetParent).map((it) => it.textContent.trim());
  return [...new Set(texts.filter(Boolean))];
}

/** Clicks without coordinates, where something may lie over the option, and never with Enter, which can send the form. */
export function clickSelectOptionNode(text) {
  const fold = (it) => it.trim().replace(/\s+/g, ' ').toLowerCase();
  const id = this.getAttribute('aria-controls') || this.getAttribute('aria-owns');
  const menu = id ? document.getElementById(id) : document;
  const option = [...(menu?.querySelectorAll('[class*="select__option"], [role="option"]') ?? [])].find(
    (it) => it.offsetParent && it.getAttribute('aria-disabled') !== 'true' && fold(it.textContent) === fold(text),
  );
  if (!option) return false;
  option.scrollIntoView({ block: 'center', behavior: 'instant' });
  for (const type of ['mousedown', 'mouseup']) option.dispatchEvent(new MouseEvent(type, { bubbles: true }));
  option.click();
  return true;
}

// @ts-nocheck: runs in pages, which have what the type checker does not know here
// Each function runs in a page with nothing of the program beside it. Its receiver is the control.

/** Gives the tag once the control has the focus, which it may hand on to a part of it. */
export function focusSelectNode() {
  this.focus();
  return this.isConnected && this.contains(this.getRootNode().activeElement) ? this.tagName : '';
}

/** Whether the engine itself makes the list: of a `select`, or of an input with suggestions. */
export function isNativeNode() {
  return this.localName === 'select' || Boolean(this.list);
}

/** `isFree`: it also takes what is no option. One with an empty value is only a prompt. */
export function readNativeNode() {
  const options = [...(this.list ?? this).options].filter((it) => !it.disabled && it.value !== '');
  return {
    texts: options.map((it) => (this.list ? it.value : it.text).trim()),
    isMulti: this.multiple && !this.list,
    isFree: Boolean(this.list),
  };
}

/** Gives whether the option is chosen then. */
export function setNativeNode(value) {
  const option = !this.list && [...this.options].find((it) => !it.disabled && it.value && it.text.trim() === value);
  // Behind the back of a page that replaced the element's own setter to watch it.
  const set = (kind, name, to) => Object.getOwnPropertyDescriptor(kind.prototype, name).set.call(this, to);
  if (this.list) set(HTMLInputElement, 'value', value);
  else if (!option) return false;
  else if (this.multiple) option.selected = true;
  else set(HTMLSelectElement, 'selectedIndex', option.index);
  for (const type of ['input', 'change']) this.dispatchEvent(new Event(type, { bubbles: true }));
  return this.list ? this.value === value : option.selected;
}

// @ts-nocheck: runs in pages, which have what the type checker does not know here
// Each function runs in a page with nothing of the program beside it. Its receiver is the control.

/** Gives the tag once the control has the focus. */
export function focusSelectNode() {
  this.focus();
  return this.isConnected && this.getRootNode().activeElement === this ? this.tagName : '';
}

/** Gives whether the option is chosen then. One that has an empty value is only a prompt. */
export function setNativeSelectNode(value) {
  const option = [...this.options].find(({ disabled, text }) => !disabled && text.trim() === value);
  if (!option?.value) return false;
  // Behind the back of a page that replaced the element's own setter to watch it.
  if (this.multiple) option.selected = true;
  else Object.getOwnPropertyDescriptor(HTMLSelectElement.prototype, 'selectedIndex').set.call(this, option.index);
  for (const type of ['input', 'change']) this.dispatchEvent(new Event(type, { bubbles: true }));
  return option.selected;
}

export function readSelectOptionsNode() {
  return [...this.options].filter((it) => !it.disabled && it.value !== '').map((it) => it.text.trim());
}

// @ts-nocheck: runs in pages, which have what the type checker does not know here
// Each function runs in a page with nothing of the program beside it.

/** How many fields the button stands for: those of its form, or without one, those before it. Its receiver is the button. */
export function countFieldsNode() {
  const FIELDS = 'input:not([type=hidden], [type=submit], [type=button], [type=reset], [type=image]), select, textarea';
  const form = this.form ?? this.closest('form');
  if (form) return form.querySelectorAll(FIELDS).length;
  const isBefore = (it) => it.compareDocumentPosition(this) & Node.DOCUMENT_POSITION_FOLLOWING;
  return [...document.querySelectorAll(FIELDS)].filter((it) => !it.form && isBefore(it)).length;
}

/** Whether Enter would send a form now. */
export function isEnterSendingNode() {
  const focused = document.activeElement;
  const form = focused?.form ?? null;
  if (focused?.matches('button, input[type=submit], input[type=image]'))
    return focused.type !== 'button' && form !== null;
  return focused?.localName === 'input' && form !== null;
}

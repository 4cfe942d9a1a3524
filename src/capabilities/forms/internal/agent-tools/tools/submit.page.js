// @ts-nocheck: runs in pages, which have what the type checker does not know here
// Each function runs in a page with nothing of the program beside it. Its receiver is the button to press.

/** Whether a click would do nothing. */
export function isOffNode() {
  return (this.matches ? this : this.parentElement).closest(':disabled, [aria-disabled=true]') !== null;
}

/** Notes from now on which fields keep the browser from sending the form. */
export function watchInvalidNode() {
  const names = [];
  const note = ({ target }) => names.push((target.labels?.[0]?.textContent || target.name).trim());
  const { form } = this.parentElement?.closest('button') ?? this;
  form?.addEventListener('invalid', note, true);
  this[Symbol.for('zivra invalid fields')] = names;
}

export function readInvalidNode() {
  return this[Symbol.for('zivra invalid fields')];
}

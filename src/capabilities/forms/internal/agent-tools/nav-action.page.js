// @ts-nocheck: runs in pages, which have what the type checker does not know here
// Each function runs in a page with nothing of the program beside it. Its receiver is a button.

/**
 * How many fields the button stands for: those of its form, or without one, of a form before it, which is the one that was
 * written in or else the largest.
 */
export function fieldsOfButtonNode() {
  const FIELDS = 'input:not([type=hidden], [type=submit], [type=button], [type=reset], [type=image]), select, textarea';
  const written = this.ownerDocument[Symbol.for('zivra filled field')];
  const form = this.form ?? this.closest('form');
  if (form) return { isOwn: true, isWritten: form.contains(written), count: form.querySelectorAll(FIELDS).length };
  const isBefore = (it) => it.compareDocumentPosition(this) & Node.DOCUMENT_POSITION_FOLLOWING;
  const before = [...this.getRootNode().querySelectorAll(FIELDS)].filter(isBefore);
  const groups = [...Map.groupBy(before, (it) => it.form).values()].toSorted((a, b) => b.length - a.length);
  const own = groups.find((it) => it.includes(written) && written.checkVisibility()); // not that of an earlier step
  return { isOwn: false, isWritten: own !== undefined, count: (own ?? groups[0] ?? []).length };
}

/**
 * How near the button is to the letter that was written last: first by the depth of the box around both, then by its own in
 * there. It is 0 for one that does not stand by its editor, and where either is part of a form.
 */
export function nearnessToLetterNode() {
  const written = this.ownerDocument[Symbol.for('zivra filled field')];
  if (!written?.isConnected || written.closest('form') || this.closest('form')) return 0;
  const box = this.closest(':has(textarea, [contenteditable]:not([contenteditable=false]))');
  const depthOf = (it) => (it ? 1 + depthOf(it.parentElement) : 0);
  return box?.contains(written) ? depthOf(box) - depthOf(this) / 1000 : 0;
}

/**
 * Whether it, or else what has the focus, belongs to a search, which sends nothing of the user. That has one field, or a
 * button that says so, which is the one that Enter presses.
 */
export function isOfSearchNode(search) {
  const BUTTONS = 'button, [role=button], [type=submit], [type=button]';
  const FIELDS = 'input:not([type=hidden], [type=submit], [type=button]), select, textarea, [contenteditable]';
  const control = this instanceof Node ? this : (document.activeElement ?? document.body);
  const form = control.form ?? control.closest('form');
  const isSearch = (...names) => names.some((it) => new RegExp(search, 'iu').test(it ?? ''));
  const [field, ...others] = form?.querySelectorAll(FIELDS) ?? [control];
  const { type, name, ariaLabel, placeholder, labels } = field ?? {};
  const isAlone = others.length === 0 && isSearch(type, name, ariaLabel, placeholder, labels?.[0]?.textContent);
  const isEntered = !(this instanceof Node) && control.matches(`input:not(${BUTTONS})`);
  const button = isEntered ? [...(form?.elements ?? [])].find((it) => it.type === 'submit' && !it.disabled) : control;
  const isNamed = button?.matches(BUTTONS) && isSearch(button.ariaLabel, button.textContent, button.value);
  return isAlone || isNamed || control.closest('search, [role=search]') !== null;
}

/**
 * What the button is in the form that was written in, or in the page's largest: a "default" sends it, whatever its name
 * ("Sign up", "Place order"), as do the others beside that ("Decline"). One before it that sends nothing is only "beside"
 * it, such as the "Apply" of a discount code. One after it may send the form by a script, when what the browser takes for
 * the sender is an "Add another". Where the browser has no sender, that is mostly the "last" button. One "aside" serves a
 * calendar or the like.
 */
export function placeInFormNode({ wayOut, search }) {
  const EDITORS = '[contenteditable]:not([contenteditable=false])';
  const FIELDS = `input:not([type=hidden]), select, textarea, ${EDITORS}`;
  const written = this.ownerDocument[Symbol.for('zivra filled field')];
  const isAside = (it) => {
    const popup = it.closest('dialog, [popover], [role=dialog], [role=listbox], [role=menu]');
    return popup !== null && !popup.contains(written?.isConnected ? written : popup.querySelector(FIELDS));
  };
  const rest = isAside(this) ? 'aside' : null;
  const isField = (it) => it.type !== 'hidden' && it.localName !== 'button';
  const sizeOf = (form) => [...form.elements, ...form.querySelectorAll(EDITORS)].filter(isField).length;
  const form = this.form ?? this.closest('form');
  const isLargest = () => sizeOf(form) >= Math.max(1, ...[...this.ownerDocument.forms].map(sizeOf));
  if (!form || !(form.contains(written) || isLargest())) return rest;
  const says = (it, words) => new RegExp(words, 'iu').test((it.textContent || it.value).trim());
  const isUsable = (it) => !it.disabled && it.checkVisibility({ visibilityProperty: true }); // not that of a later step
  const usable = [...form.elements].filter((it) => isUsable(it) && !says(it, wayOut));
  const senders = usable.filter((it) => it.type === 'submit');
  const sending = senders.findLast((it) => !says(it, search));
  if (!sending) {
    const mayEnd = (it) => it.type === 'button' && !it.ariaHasPopup && !isAside(it);
    return senders.length === 0 && usable.findLast(mayEnd) === this ? 'last' : rest;
  }
  const isBefore = this.compareDocumentPosition(sending) & Node.DOCUMENT_POSITION_FOLLOWING;
  if (this.type !== 'submit') return isBefore ? 'beside' : rest;
  let box = sending.parentElement;
  while (!box.contains(this)) box = box.parentElement;
  const isNear = this.parentElement === sending.parentElement || !box.querySelector(FIELDS);
  return isNear && usable.includes(this) ? 'default' : isBefore ? 'beside' : null;
}

/** The receiver is a link or a text. None for a link that only opens another page or place, which sends nothing. */
export function scriptedSenderNode() {
  if (this.nodeType === Node.ELEMENT_NODE) {
    const address = this.getAttribute('href') ?? '';
    const isScript = ['', '#'].includes(address) || /^\s*javascript:/i.test(address);
    return isScript || this.onclick || this.dataset.method ? this : null;
  }
  const parent = this.parentElement;
  if (!parent || parent.closest('a, button, label, [role=button], [role=link], [role=tab]')) return null;
  const control = parent.closest('[onclick], [role=menuitem]');
  if (control?.role === 'menuitem' || control?.textContent.trim() === this.textContent.trim()) return control;
  return getComputedStyle(parent).cursor === 'pointer' ? parent : null;
}

/** Notes that this very control is to be pressed, once the user has agreed. It may be the text in one. */
export function chooseSenderNode(backendId) {
  let page = this.ownerDocument;
  while (page.defaultView.frameElement) page = page.defaultView.frameElement.ownerDocument;
  page[Symbol.for('zivra chosen sender')] = backendId;
}

/** Also forgets it: only the newest wish counts, and once. It has no receiver. */
export function takeChosenSender() {
  const CHOSEN = Symbol.for('zivra chosen sender');
  const backendId = document[CHOSEN];
  delete document[CHOSEN];
  return backendId ?? null;
}

/** Whether a click on what shows this text could press the button. */
export function showsTextNode(pattern) {
  return new RegExp(pattern, 'iu').test(`${this.textContent}\n${this.value ?? ''}`);
}

/** Whether the key would press the button now. In a field of its form Enter may, and in a mail Alt+s. */
export function isPressedByNode(key) {
  let focused = this.ownerDocument.activeElement;
  while (focused?.shadowRoot?.activeElement) focused = focused.shadowRoot.activeElement;
  if (focused === this || this.contains(focused)) return true;
  const form = this.form ?? this.closest('form');
  if (!/Enter$|^Alt\+s$/i.test(key) || !focused) return false;
  const isField = focused.isContentEditable || ['input', 'textarea'].includes(focused.localName);
  // Without a form, a script decides what it sends.
  return isField && (form === null || form === (focused.form ?? focused.closest('form')));
}

/** Whether Enter would press the hidden button of a later step, and send the form before that. It has no receiver. */
export function sendsEarly() {
  const { localName, form } = document.activeElement ?? {};
  if (localName !== 'input' || !form) return false;
  const fields = [...form.elements].filter((it) => !['hidden', 'submit', 'button'].includes(it.type));
  const pressed = [...form.elements].find((it) => it.type === 'submit' && !it.disabled);
  return fields.length > 1 && pressed !== undefined && !pressed.checkVisibility({ visibilityProperty: true });
}

/** What the page shows, without what its fields hold. It has no receiver. */
export function readTextNode() {
  // biome-ignore lint/performance/useDomNodeTextContent: what is hidden does not count
  return document.body?.innerText ?? '';
}

/** Of the page itself. It has no receiver. */
export function readContentType() {
  return document.contentType;
}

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

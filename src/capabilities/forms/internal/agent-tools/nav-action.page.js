// @ts-nocheck: runs in pages, which have what the type checker does not know here
// Each function runs in a page with nothing of the program beside it. Its receiver is a button.

/** The receiver is a link or a text. None for a link that only opens another page or place, which sends nothing. */
export function scriptedSenderNode() {
  if (this.nodeType === Node.ELEMENT_NODE) {
    const isScript = /^\s*(?:#?$|javascript:)/i.test(this.getAttribute('href') ?? '');
    return isScript || this.onclick || this.dataset.method ? this : null;
  }
  const parent = this.parentElement;
  if (!parent || parent.closest('a, button, label, [role=button], [role=link], [role=tab]')) return null;
  const control = parent.closest('[onclick], [role=menuitem]');
  if (control?.role === 'menuitem' || control?.textContent.trim() === this.textContent.trim()) return control;
  return getComputedStyle(parent).cursor === 'pointer' ? parent : null;
}

/**
 * Whether it, or else what has the focus, belongs to a search, which sends nothing of the user. That has one field, or a
 * button that says so, which is the one that Enter presses.
 */
export function isOfSearchNode(search) {
  const BUTTONS = 'button, [role=button], [type=submit], [type=button]';
  const FIELDS = 'input:not([type=hidden], [type=submit], [type=button]), select, textarea, [contenteditable]';
  const saysSearch = (...names) => names.some((it) => new RegExp(search, 'iu').test(it ?? ''));
  const isFocus = !(this instanceof Node);
  const control = isFocus ? (document.activeElement ?? document.body) : this;
  if (control.closest('search, [role=search]')) return true;

  const form = control.form ?? control.closest('form');
  const [field, ...others] = form?.querySelectorAll(FIELDS) ?? [control];
  const { type, name, ariaLabel, placeholder, labels } = field ?? {};
  if (others.length === 0 && saysSearch(type, name, ariaLabel, placeholder, labels?.[0]?.textContent)) return true;

  const isEntered = isFocus && control.matches(`input:not(${BUTTONS})`);
  const button = isEntered ? [...(form?.elements ?? [])].find((it) => it.type === 'submit' && !it.disabled) : control;
  return button?.matches(BUTTONS) && saysSearch(button.ariaLabel, button.textContent, button.value);
}

/**
 * What the button is in the form that was written in, or in the page's largest:
 * - "default": the browser sends the form by it, whatever its name ("Sign up"), or by others beside it ("Decline").
 * - "helper": it stands before that and sends nothing, such as the "Apply" of a discount code.
 * - "last": the browser has no sender, so this is mostly the one, by a script.
 * - "popup": it serves a calendar or the like, also outside of that form.
 * It is null for any other. One after the default may still send the form by a script, when that is an "Add another".
 */
export function placeInFormNode({ wayOut, search }) {
  const EDITORS = '[contenteditable]:not([contenteditable=false])';
  const FIELDS = `input:not([type=hidden]), select, textarea, ${EDITORS}`;
  const written = this.ownerDocument[Symbol.for('zivra filled field')];
  const isOfPopup = (it) => {
    const popup = it.closest('dialog, [popover], [role=dialog], [role=listbox], [role=menu]');
    return popup !== null && !popup.contains(written?.isConnected ? written : popup.querySelector(FIELDS));
  };
  const other = isOfPopup(this) ? 'popup' : null;

  const form = this.form ?? this.closest('form');
  const sizeOf = (it) =>
    [...it.elements, ...it.querySelectorAll(EDITORS)].filter((field) => field.matches(FIELDS)).length;
  const isLargest = () => sizeOf(form) >= Math.max(1, ...[...this.ownerDocument.forms].map(sizeOf));
  if (!form || !(form.contains(written) || isLargest())) return other;

  const says = (it, words) => new RegExp(words, 'iu').test((it.textContent || it.value).trim());
  const isOn = (it) => !it.disabled && it.checkVisibility({ visibilityProperty: true }); // not that of a later step
  const usable = [...form.elements].filter((it) => isOn(it) && !says(it, wayOut));
  const senders = usable.filter((it) => it.type === 'submit');
  const sender = senders.findLast((it) => !says(it, search));
  if (!sender) {
    const mayEnd = (it) => it.type === 'button' && !it.ariaHasPopup && !isOfPopup(it);
    return senders.length === 0 && usable.findLast(mayEnd) === this ? 'last' : other;
  }

  let box = sender.parentElement;
  while (!box.contains(this)) box = box.parentElement;
  const isBeside = this.parentElement === sender.parentElement || !box.querySelector(FIELDS);
  if (isBeside && senders.includes(this)) return 'default';
  return this.compareDocumentPosition(sender) & Node.DOCUMENT_POSITION_FOLLOWING ? 'helper' : other;
}

/**
 * How many fields the button stands for: those of its form, or without one, of a form before it, which is the one that was
 * written in or else the largest.
 */
export function fieldsOfButtonNode() {
  const FIELDS = 'input:not([type=hidden], [type=submit], [type=button], [type=reset], [type=image]), select, textarea';
  const written = this.ownerDocument[Symbol.for('zivra filled field')];
  const isGone = written?.isConnected === false;
  const form = this.form ?? this.closest('form');
  if (form)
    return { isOwn: true, isGone, isWritten: form.contains(written), count: form.querySelectorAll(FIELDS).length };
  const isBefore = (it) => it.compareDocumentPosition(this) & Node.DOCUMENT_POSITION_FOLLOWING;
  const before = [...this.getRootNode().querySelectorAll(FIELDS)].filter(isBefore);
  const groups = [...Map.groupBy(before, (it) => it.form).values()].toSorted((a, b) => b.length - a.length);
  const own = groups.find((it) => it.includes(written) && written.checkVisibility()); // not that of an earlier step
  return { isOwn: false, isGone, isWritten: own !== undefined, count: (own ?? groups[0] ?? []).length };
}

/**
 * How near the button is to the letter that was written last: first by the depth of the box around both, then by its own in
 * there. It is 0 for one that does not stand by its editor, and where either is part of a form.
 */
export function nearnessToLetterNode() {
  const written = this.ownerDocument[Symbol.for('zivra filled field')];
  if (!written || written.closest('form') || this.closest('form')) return 0;
  const box = this.closest(':has(textarea, [contenteditable]:not([contenteditable=false]))');
  const depthOf = (it) => (it ? 1 + depthOf(it.parentElement) : 0);
  return box?.contains(written) ? depthOf(box) - depthOf(this) / 1000 : 0;
}

/**
 * Whether all answers on the page are for this button, which is the next one after each. A line that is empty asks for nothing,
 * such as that of a newsletter or a voucher. What was written may be sent and gone, and a lone field can have just its Enter.
 */
export function isOnlySenderNode({ wayOut, letter }) {
  const BUTTONS = 'button, [role=button], [type=submit], [type=button], [type=image]';
  const WIDGETS = '[role=radio], [role=checkbox], [role=switch], [role=slider], [role=combobox]';
  const EDITORS = 'textarea, [contenteditable]:not([contenteditable=false])';
  const FIELDS = `input:not([type=hidden], [type=reset], ${BUTTONS}), select, ${EDITORS}, ${WIDGETS}`;
  const CHOICES = '[type=checkbox], [type=radio], [type=range], [type=file], [role]';
  const allOf = (root) =>
    [...root.querySelectorAll('*')].flatMap((it) => {
      const inner = it.shadowRoot ?? it.contentDocument;
      return inner ? [it, ...allOf(inner)] : [it];
    });
  let page = this.ownerDocument;
  while (page.defaultView.frameElement) page = page.defaultView.frameElement.ownerDocument;
  const isShown = (it) => it.checkVisibility() || it.labels?.[0]?.checkVisibility();
  const isEmptyLine = (it) => it.localName === 'input' && !it.matches(CHOICES) && !it.value.trim();
  const isButton = (it) => it === this || it.matches(BUTTONS);
  const isAside = (it) =>
    isButton(it) && (it.ariaHasPopup || new RegExp(wayOut, 'iu').test(it.textContent || it.value));
  const controls = allOf(page).filter(
    (it) => it === this || (it.matches(`${BUTTONS}, ${FIELDS}`) && isShown(it) && !isAside(it)),
  );
  const fields = controls.filter((it) => !isButton(it));
  const answers = fields.filter((it) => !isEmptyLine(it));

  if (this.closest('header, nav')) return false; // that of an offer on every page
  const written = this.ownerDocument[Symbol.for('zivra filled field')];
  if (written && !answers.includes(written)) return false;
  const { ariaLabel, ariaPlaceholder, placeholder, dataset, labels } = written ?? {};
  const names = [ariaLabel, ariaPlaceholder, placeholder, dataset?.placeholder, labels?.[0]?.textContent];
  const isLetter = names.some((it) => new RegExp(letter, 'iu').test(it ?? ''));
  if (isLetter && !written.closest('form')) return false; // it can have just its Enter, too
  const isLone = fields.filter((it) => !it.closest('form')).length === 1;
  if (isLone && !this.closest('form')) return false;
  return answers.every((it) => controls.slice(controls.indexOf(it)).find(isButton) === this);
}

/** What the page shows, without what its fields hold. It has no receiver. */
export function readTextNode() {
  // biome-ignore lint/performance/useDomNodeTextContent: what is hidden does not count
  return document.body?.innerText ?? '';
}

/** Of the page itself. It has no receiver. */
export function readOrigin() {
  return location.origin;
}

/** Of the page itself. It has no receiver. */
export function readContentType() {
  return document.contentType;
}

/** Whether the page still shows what was written last, outside of any form. It has no receiver. */
export function showsLooseAnswer() {
  const written = document[Symbol.for('zivra filled field')];
  if (!written?.isConnected || written.closest('form') || !written.checkVisibility()) return false;
  return (written.value ?? written.textContent).trim() !== '';
}

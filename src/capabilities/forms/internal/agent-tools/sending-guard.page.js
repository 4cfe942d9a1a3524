// @ts-nocheck: runs in pages, which have what the type checker does not know here
// Each function runs in a page with nothing of the program beside it. Its receiver is a button.

/** Whether a click on what shows this text could press the button. */
export function showsTextNode(pattern) {
  return new RegExp(pattern, 'iu').test(`${this.textContent}\n${this.value ?? ''}`);
}

/** Whether the page shows a control with such a text or name. It has no receiver. */
export function hasControlSaying(pattern) {
  const words = new RegExp(pattern, 'iu');
  const says = (it) => {
    const names = [it.textContent, it.value, it.ariaLabel, it.title, it.alt];
    return names.some((name) => typeof name === 'string' && words.test(name.replace(/\s+/g, ' ').trim()));
  };
  const CONTROLS = 'button, a, [role=button], [role=link], [role=menuitem], [onclick]';
  const isControl = (it) => it.childElementCount === 0 || it.matches(CONTROLS);
  const isIn = (root) =>
    [...root.querySelectorAll(':not(script, style)')].some((it) => {
      const inner = it.shadowRoot ?? it.contentDocument;
      return (inner && isIn(inner)) || (isControl(it) && says(it) && it.checkVisibility());
    });
  return isIn(document);
}

/**
 * From where the key would press the button now: "focus" if the button has it, "field" if a field has it from which Enter, or
 * in a mail Alt+s, may press the button. Null if it would not.
 */
export function pressedFromNode({ key, isScanned, isOrder }) {
  let focused = this.ownerDocument.activeElement;
  while (focused?.shadowRoot?.activeElement) focused = focused.shadowRoot.activeElement;
  if (focused === this || this.contains(focused)) return 'focus';
  const form = this.form ?? this.closest('form');
  if (!/Enter$|^Alt\+s$/i.test(key) || !focused) return null;
  const isField = focused.isContentEditable || ['input', 'textarea'].includes(focused.localName);
  const formOfField = focused.form ?? focused.closest('form');
  // Without a form, a script decides what it sends. Beside an order, such a field may only be for a quantity or a postcode.
  const isBefore = focused.compareDocumentPosition(this) & Node.DOCUMENT_POSITION_FOLLOWING;
  const hasOwnSender = [...(formOfField?.elements ?? [])].some((it) => it.type === 'submit');
  const mayBeScripted = isScanned && (!isOrder || (!hasOwnSender && isBefore));
  return isField && (form === null ? mayBeScripted : form === formOfField) ? 'field' : null;
}

/** Whether Enter would press the hidden button of a later step, and send the form before that. It has no receiver. */
export function sendsEarly() {
  const { localName, form } = document.activeElement ?? {};
  if (localName !== 'input' || !form) return false;
  const fields = [...form.elements].filter((it) => !['hidden', 'submit', 'button'].includes(it.type));
  const pressed = [...form.elements].find((it) => it.type === 'submit' && !it.disabled);
  return fields.length > 1 && pressed !== undefined && !pressed.checkVisibility({ visibilityProperty: true });
}

/**
 * Whether it is the last button beside the letter that was written last. Those for emojis and files stand before that, and
 * whatever shows a text is no longer a part of it, such as the messages above.
 */
export function endsLetterNode() {
  const written = this.ownerDocument[Symbol.for('zivra filled field')];
  const isLetter = written?.isContentEditable || written?.localName === 'textarea';
  if (!isLetter || !written.isConnected || !(written.value ?? written.textContent).trim()) return false;
  // biome-ignore lint/performance/useDomNodeTextContent: what is hidden does not count
  const isBare = (it) => !it.checkVisibility() || it.localName === 'label' || !it.innerText?.trim();
  let box = written;
  while (box.parentElement && [...box.parentElement.children].every((it) => it === box || isBare(it))) {
    box = box.parentElement;
  }
  const buttons = [...box.querySelectorAll('button, [role=button]')].filter((it) => it.checkVisibility());
  const isAfter = written.compareDocumentPosition(this) & Node.DOCUMENT_POSITION_FOLLOWING;
  return buttons.at(-1) === this && isAfter !== 0;
}

/** Notes that this very control is to be pressed, once the user has agreed. It may be the text in one. */
export function chooseSenderNode(backendId) {
  let page = this.ownerDocument;
  while (page.defaultView.frameElement) page = page.defaultView.frameElement.ownerDocument;
  page[Symbol.for('zivra chosen sender')] = backendId;
}

/**
 * Notes the key for `submit`, if it was meant for what was written last. In a form, the browser decides which button it presses,
 * so none is noted. It has no receiver.
 */
export function chooseKeyOfField(key) {
  const focused = document.activeElement;
  const hasSender = [...(focused.closest('form')?.elements ?? [])].some((it) => it.type === 'submit');
  const isMeant = document[Symbol.for('zivra filled field')]?.contains(focused) && !hasSender;
  document[Symbol.for('zivra chosen sender')] = isMeant ? key : null;
}

/**
 * Whether the key may send the letter that was written last, though no button shows it: many chats have only Enter, which
 * adds a line in other editors and an entry in lists. Notes it then for `submit`. It has no receiver.
 */
export function chooseSendingKey({ key, letter }) {
  const written = document[Symbol.for('zivra filled field')];
  if (!written?.isConnected || !written.checkVisibility() || !(written.value ?? written.textContent).trim())
    return false;
  const { ariaLabel, ariaPlaceholder, placeholder, dataset, labels } = written;
  const names = [ariaLabel, ariaPlaceholder, placeholder, dataset.placeholder, labels?.[0]?.textContent];
  const isNamed = names.some((it) => new RegExp(letter, 'iu').test(it ?? ''));
  const isListOpen = written.ariaExpanded === 'true'; // Enter takes a name from it
  const maySend =
    key === 'Enter'
      ? isNamed && !isListOpen && written.contains(document.activeElement)
      : isNamed || written.isContentEditable || written.localName === 'textarea';
  if (maySend) document[Symbol.for('zivra chosen sender')] = key;
  return maySend;
}

/**
 * What `submit` was left to press: the number of a control, or a key, for which this puts the focus back into the letter. It is
 * forgotten at once, as only the newest wish counts, and only once, unless it `isKept`. It has no receiver.
 */
export function takeChosenSender(isKept) {
  const CHOSEN = Symbol.for('zivra chosen sender');
  const chosen = document[CHOSEN] ?? null;
  if (!isKept) delete document[CHOSEN];
  if (typeof chosen !== 'string') return chosen;
  const written = document[Symbol.for('zivra filled field')];
  if (!written.isConnected || !(written.value ?? written.textContent).trim()) return null; // the user has sent it
  written.focus();
  return chosen;
}

/** Whether the page shows a text that can be sent, such as a draft or one that its address has brought. It has no receiver. */
export function showsLetter() {
  const editors = document.querySelectorAll('textarea, [contenteditable]:not([contenteditable=false])');
  const isSearch = (it) => it.closest('search, [role=search], [role=combobox]');
  return [...editors].some((it) => (it.value ?? it.textContent).trim() !== '' && it.checkVisibility() && !isSearch(it));
}

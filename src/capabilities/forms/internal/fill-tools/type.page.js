// @ts-nocheck: runs in pages, which have what the type checker does not know here
// Each function runs in a page with nothing of the program beside it. Its receiver is the field.

/**
 * Whether people see the field once it is scrolled to, be it under something else. Pages hide fields as traps for
 * programs, or to learn more than the user means to tell. For a list that a page may only have drawn anew, its label counts
 * too, and whatever stands beside it or around it alone and is no part of another field.
 */
export function isSeenNode() {
  const MIN_PX = 4;
  const FIELDS = ':is(input:not([type=hidden]), select, textarea)';
  const isShown = (element) => {
    const { innerWidth, innerHeight } = element.ownerDocument.defaultView;
    const isHit = (x, y) => element.getRootNode().elementsFromPoint(x, y).includes(element);
    const isTransparent = getComputedStyle(element).pointerEvents === 'none'; // for the pointer
    return [...element.getClientRects()].some((rect) => {
      const [left, right] = [Math.max(rect.left, 0), Math.min(rect.right, innerWidth)];
      const [top, bottom] = [Math.max(rect.top, 0), Math.min(rect.bottom, innerHeight)];
      if (right - left < MIN_PX || bottom - top < MIN_PX) return false;
      return isTransparent || isHit((left + right) / 2, (top + bottom) / 2);
    });
  };
  const isSeen = (part) => {
    part.scrollIntoView({ block: 'center', behavior: 'instant' });
    for (let it = part; it; it = it.ownerDocument.defaultView.frameElement) {
      if (!it.checkVisibility({ opacityProperty: true, visibilityProperty: true }) || !isShown(it)) return false;
    }
    return true;
  };
  if (isSeen(this)) return true;
  if (this.isContentEditable && this.role === 'spinbutton') this.focus(); // an empty date may show its parts only then
  if (this.localName !== 'select') return false;
  const beside = [this.previousElementSibling, this.nextElementSibling].filter(
    (it) => it && !it.matches(`${FIELDS}[name]`) && !it.querySelector(`${FIELDS}[name]`),
  );
  const parts = [...(this.labels ?? []), ...beside];
  for (let it = this.parentElement; it?.querySelectorAll(FIELDS).length === 1; it = it.parentElement) parts.push(it);
  return parts.some(isSeen);
}

/** Sets the value so that a page which watches its fields hears of it, and marks the field for the user who looks on. */
export function reactAwareFillNode(value) {
  const MARK = 'data-zivra-fill-prev';
  try {
    this.scrollIntoView({ block: 'center', behavior: 'instant' });
    const { outline, outlineOffset, boxShadow, transition } = this.style;
    if (!this.hasAttribute(MARK)) {
      this.setAttribute(MARK, JSON.stringify({ outline, outlineOffset, boxShadow, transition }));
    }
    this.style.transition = 'outline-color 120ms, box-shadow 120ms';
    this.style.outline = '3px solid rgb(21, 101, 192)';
    this.style.outlineOffset = '2px';
    this.style.boxShadow = '0 0 0 4px rgba(21, 101, 192, 0.25)';
  } catch {
    // A field that cannot be marked can be filled.
  }
  this.focus();
  if (this.isContentEditable) {
    getSelection().selectAllChildren(this);
    document.execCommand(value === '' ? 'delete' : 'insertText', false, value);
    this[Symbol.for('zivra written text')] = { text: value.replace(/\s+/g, ''), before: 0, after: 0 };
  } else {
    const kind = this.tagName === 'TEXTAREA' ? HTMLTextAreaElement : HTMLInputElement;
    Object.getOwnPropertyDescriptor(kind.prototype, 'value')?.set?.call(this, value);
    for (const type of ['input', 'change']) this.dispatchEvent(new Event(type, { bubbles: true }));
  }
  this.ownerDocument[Symbol.for('zivra filled field')] = this;
  this.blur();
}

/**
 * Puts a text into an editor that holds something else, such as a document, or a mail with a signature: in the place of
 * what came here before, into an empty first line, or else to the end. Null, and nothing is done, for any other field, also
 * for the editors of forms, whose text is an answer as a whole. For an editor that refused the text, `forKeys` only selects
 * the same place again, and gives what is to be typed there.
 */
export function addToEditorNode({ text, forKeys }) {
  if (!this.isContentEditable || this.closest('form')) return null;
  const WRITTEN = Symbol.for('zivra written text');
  const written = this[WRITTEN] ?? { text: '', before: 0, after: 0 };
  const bare = (it) => it.replace(/\s+/g, '');
  // biome-ignore lint/performance/useDomNodeTextContent: only this has the lines of an editor
  const held = this.innerText.trimEnd();
  const hasLines = held.includes('\n');
  // To whom a mail goes already. An emoji or a mention can be such an element, too, but stands in a text.
  const elements = [...this.querySelectorAll('[contenteditable=false]')].map((it) => it.textContent).join('');
  const names = (it) => it.replace(/[\s\u200b\ufeff,;]+/g, '');
  const hasPeople = !hasLines && /[\p{L}\d]/u.test(elements) && names(this.textContent) === names(elements);
  const isSame = bare(held) === bare(text) || (hasLines && bare(held) === written.text);
  if ((!hasLines && !hasPeople) || isSame) return null;

  const readCharacters = () => {
    const nodes = document.createTreeWalker(this, NodeFilter.SHOW_TEXT);
    const characters = [];
    while (nodes.nextNode()) {
      const node = nodes.currentNode;
      for (const { index } of node.data.matchAll(/\S/g)) characters.push({ node, index });
    }
    return characters;
  };
  const canHoldCaret = (node) => node && node.contentEditable !== 'false' && !/^(BR|HR|IMG)$/.test(node.nodeName);
  const innermost = (edge) => {
    let node = this;
    while (canHoldCaret(node[edge])) node = node[edge];
    return node;
  };

  this.focus();
  // Many editors draw their lines anew, so no node and no range lasts: the text is found again by its characters.
  const characters = readCharacters();
  const all = characters.map(({ node, index }) => node.data[index]).join('');
  const sought = forKeys ? all.slice(written.before, all.length - written.after) : written.text;
  const starts = [written.before, all.length - written.after - sought.length]; // others may have written on one side
  const found = sought && !hasPeople ? starts.find((it) => all.indexOf(sought, it) === it) : undefined;

  const isFirst = /^[\s\u200b]*\n/.test(held);
  const start = found ?? (isFirst ? 0 : all.length);
  const end = found === undefined ? start : start + sought.length;
  this[WRITTEN] = { text: bare(text), before: start, after: all.length - end };
  this.ownerDocument[Symbol.for('zivra filled field')] = this;
  if (found === undefined) {
    const place = innermost(isFirst ? 'firstChild' : 'lastChild');
    getSelection().collapse(place, isFirst ? 0 : (place.length ?? place.childNodes.length));
  } else {
    const [first, last] = [characters[start], characters[end - 1]];
    getSelection().setBaseAndExtent(first.node, first.index, last.node, last.index + 1);
  }
  const addition = found === undefined && !isFirst && !hasPeople ? `\n${text}` : text;
  if (forKeys) return addition;
  document.execCommand('insertText', false, addition);
  this.blur();
  return { isInPlace: found !== undefined && written.text !== bare(text) };
}

/** Keys that follow are meant for the field that was filled last, unless something else has the focus. Runs in the page. */
export function returnToFilledField() {
  const field = document[Symbol.for('zivra filled field')];
  if (field?.isConnected && document.activeElement === document.body) field.focus();
}

/** Takes the marks off again, also those of copies that the page has made. Its receiver may be the page itself. */
export function unhighlightFieldNode() {
  const MARK = 'data-zivra-fill-prev';
  const roots = new Set([document, this.ownerDocument, this.getRootNode?.()]);
  const copies = [...roots].flatMap((root) => [...(root?.querySelectorAll?.(`[${MARK}]`) ?? [])]);
  for (const field of new Set([this, ...copies])) {
    try {
      const style = JSON.parse(field.getAttribute(MARK));
      if (!style) continue;
      for (const name of ['outline', 'outlineOffset', 'boxShadow', 'transition']) field.style[name] = style[name] ?? '';
      field.removeAttribute(MARK);
    } catch {
      // It is no field, or the page has changed the mark.
    }
  }
}

/** What kind of field it is and what it shows while it is empty, for values that some write in a way of their own. */
export function readKindNode() {
  if (this.isContentEditable) return { kind: this.role === 'spinbutton' ? 'part' : 'editable' };
  return { kind: this.tagName === 'INPUT' ? this.type : this.localName, prompt: this.placeholder };
}

/** Whether it offers places while one types: many a page takes a text for none that was not chosen. */
export function suggestsPlacesNode() {
  return this.matches('.pac-target-input');
}

/**
 * Whether people can type nothing there, as in the field of a picker. Some are so only until they have the focus.
 * `fillsPickers`: leaves out fields that their form sends as they stand.
 */
export function isReadOnlyNode(fillsPickers) {
  if (this.readOnly) this.focus();
  return this.readOnly === true && !(fillsPickers && this.form && this.name);
}

/** No value once the page has replaced the field. */
export function readInputValueNode() {
  if (!this.isConnected) return undefined;
  // biome-ignore lint/performance/useDomNodeTextContent: only this has the lines of an editor
  return this.isContentEditable ? this.innerText.replaceAll('\u00a0', ' ').replace(/\n+$/, '') : this.value;
}

/** With its whole text selected. True once it has the focus, which a click could give to what lies over it. */
export function focusInputNode() {
  this.focus();
  if (this.isContentEditable) getSelection().selectAllChildren(this);
  else this.select?.();
  return this.isConnected && this.getRootNode().activeElement === this;
}

/** Many fields take a text only then, or put back what they held. */
export function leaveInputNode() {
  this.blur();
}

/**
 * Whether a field with suggestions may hold any other text, too: a "search", whose suggestions are other searches, or a
 * "text" outside of a form, such as the place of an event.
 */
export function freeTextNode() {
  if (!this.matches('input, textarea') || this.readOnly) return null;
  const FIELDS = 'input:not([type=hidden], [type=submit], [type=button]), select, textarea';
  const isAlone = this.form?.querySelectorAll(FIELDS).length === 1;
  const isNamed = isAlone && /^(?:q$|query$|search)/i.test(this.name);
  if (isNamed || this.type === 'search' || this.closest('search, [role=search]')) return 'search';
  return !this.form && this.getAttribute('aria-autocomplete') === 'list' ? 'text' : null;
}

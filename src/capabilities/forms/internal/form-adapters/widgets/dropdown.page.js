// @ts-nocheck: runs in pages, which have what the type checker does not know here
// Each function runs in a page with nothing of the program beside it. Its receiver is the control of a dropdown: the
// input, or the element that shows the answer.

/**
 * `answers`: what is chosen. `isTyped`: it stands in the input, where a text that was merely typed looks the same.
 * `isOpen`: null where the page does not say.
 */
export function readDropdownNode() {
  const textOf = (element) => {
    const read = (node) => {
      if (node.nodeType === Node.TEXT_NODE) return node.data;
      if (node.nodeType !== Node.ELEMENT_NODE || node.ariaHidden === 'true' || node.localName === 'button') return '';
      const { display } = getComputedStyle(node);
      const text = [...node.childNodes].map(read).join('');
      return display === 'none' ? '' : display.startsWith('inline') ? text : ` ${text} `;
    };
    return [...element.childNodes]
      .map(read)
      .join('')
      .replace(/[\s\u200b]+/g, ' ')
      .trim();
  };
  const isOpen = this.ariaExpanded && this.ariaExpanded === 'true';
  const answer = (texts, isTyped = false) => ({ answers: texts.filter(Boolean), isTyped, isOpen });
  if (!this.isConnected) return null;
  if (this.localName === 'select') {
    return answer([...this.selectedOptions].map((it) => (it.disabled || it.value === '' ? '' : it.text.trim())));
  }

  const CHOSEN = [
    ...['[class*="singleValue"]', '[class*="single-value"]', '[class*="multiValue"]', '[class*="multi-value__label"]'],
    ...['[class*="select-selection-item"]', '[class*="select-content-has-value"]'],
    ...['.select2-selection__choice__display', '.MuiChip-label', '[data-automation-id="selectedItem"]'],
    '[data-field-path] [class*="selected"]:not([role="listbox"] *)',
  ].join();
  const CONTROLS = 'input:not([type="hidden"], [aria-hidden="true"]), select, textarea, [role="combobox"]';
  const isOthers = (box) => [...box.querySelectorAll(CONTROLS)].some((it) => it !== this && !this.contains(it));
  const isInput = this.matches('input, textarea');
  // The recipients of a mail stand before the input that takes the next one, as its list can do, too.
  const lists = ['aria-controls', 'aria-owns'].flatMap((it) => this.getAttribute(it)?.match(/\S+/g) ?? []);
  const isListed = (it) => (lists.length > 0 ? lists.some((id) => it.closest(`#${CSS.escape(id)}`)) : isOpen);
  const isRecipient = (it) =>
    it.compareDocumentPosition(this) & Node.DOCUMENT_POSITION_FOLLOWING &&
    it.checkVisibility({ visibilityProperty: true }) &&
    !isListed(it);
  const boxes = [];
  for (let box = this, level = isInput ? 5 : 1; box && level > 0 && !isOthers(box); box = box.parentElement, level--) {
    boxes.push(box);
  }
  const beside = isInput && this.previousElementSibling;
  if (beside && !beside.matches(CONTROLS) && !isOthers(beside)) boxes.push(beside);
  for (const box of boxes) {
    const listed = [...box.querySelectorAll(`${CHOSEN}, [role="option"]`)];
    const chosen = listed.filter((it) => it.matches(CHOSEN) || (isInput && isRecipient(it)));
    const inner = chosen.filter((it) => !chosen.some((other) => other !== it && it.contains(other)));
    if (inner.length > 0) return answer(inner.map(textOf));
  }
  if (isInput) {
    // There the input only filters the list.
    const isFilter = this.closest(
      '[class*="select__control"], [class*="css-"][class*="-control"], .ant-select:not(.ant-select-auto-complete)',
    );
    return answer(isFilter ? [] : [this.value.trim()], !this.list);
  }
  const isPrompt = this.matches('[data-placeholder]') || this.querySelector('[class*="placeholder"]');
  const text = textOf(this);
  return answer(isPrompt || /^(please )?(select|choose)( (an?|one|your) .*)?( ?(\.{3}|…))?$/i.test(text) ? [] : [text]);
}

/** Opens the list, as a press of the mouse would that reaches the control whatever lies over it. */
export function pressControlNode() {
  if (this.ariaExpanded === 'true') return;
  for (const type of ['pointerdown', 'mousedown', 'pointerup', 'mouseup', 'click']) {
    const Kind = type.startsWith('pointer') ? PointerEvent : MouseEvent;
    this.dispatchEvent(new Kind(type, { bubbles: true, cancelable: true, composed: true, pointerType: 'mouse' }));
  }
}

/**
 * The options that the control offers now, in a list of its own or, where it names none, in one that no other control
 * names. `choose` clicks the one with this text, `scroll` shows the next ones of a list that holds only those in sight.
 */
export function listedOptionsNode({ choose, scroll } = {}) {
  const textOf = (element) => {
    const read = (node) => {
      if (node.nodeType === Node.TEXT_NODE) return node.data;
      if (node.nodeType !== Node.ELEMENT_NODE || node.ariaHidden === 'true') return '';
      const { display } = getComputedStyle(node);
      const text = [...node.childNodes].map(read).join('');
      return display === 'none' ? '' : display.startsWith('inline') ? text : ` ${text} `;
    };
    return [...element.childNodes]
      .map(read)
      .join('')
      .replace(/[\s\u200b]+/g, ' ')
      .trim();
  };
  const STATUS =
    /^(loading|searching|start typing|type to search|no (options?|results?|match(es)?|data)\b|nothing found)/i;
  const OPTIONS =
    '[role="option"]:not([data-automation-id="selectedItem"]), [class*="select__option"], [class*="select-item-option"], .ui-autocomplete .ui-menu-item, .pac-item';
  const isPart = (it) => it.role !== 'option' && /select-item-option-(content|state)/.test(it.className);
  const isSeen = (it) => {
    const list = it.closest('[role="listbox"]');
    return (
      it.getClientRects().length > 0 && it.checkVisibility({ visibilityProperty: true }) && list?.offsetHeight !== 0
    );
  };
  const seenIn = (place) => [...place.querySelectorAll(OPTIONS)].filter((it) => !isPart(it) && isSeen(it));
  const find = () => {
    const root = this.getRootNode();
    const named = [this.getAttribute('aria-controls'), this.getAttribute('aria-owns')].join(' ').split(/\s+/);
    const ids = named.filter((id) => id && !this.contains(root.getElementById(id)));
    for (const id of ids) {
      // The list that it names may be one for screen readers, beside the one that people see.
      let place = root.getElementById(id) ?? document.getElementById(id);
      const rows = [...(place?.children ?? [])].filter(isSeen);
      for (; place && place !== document.body && !place.contains(this); place = place.parentElement) {
        const options = seenIn(place);
        if (options.length > 0) return options;
      }
      if (rows.length > 0) return rows;
    }
    if (ids.length > 0) return [];
    const isOthers = ({ id }) => {
      const name = CSS.escape(id);
      const owner = id && document.querySelector(`[aria-controls~="${name}"], [aria-owns~="${name}"]`);
      return owner && owner !== this;
    };
    const isOwn = (list) => !list || !isOthers(list);
    const options = seenIn(document).filter((it) => isOwn(it.closest('[role="listbox"]')));
    if (options.length > 0) return options;
    const isBehind = (it) => this.compareDocumentPosition(it) & Node.DOCUMENT_POSITION_FOLLOWING;
    const list = [...document.querySelectorAll('[role="listbox"]')].find((it) => isBehind(it) && isOwn(it));
    return [...(list?.children ?? [])].filter(isSeen);
  };
  const fold = (text) => text.replace(/\s+/g, ' ').trim().toLowerCase();
  // The input then shows the parts of a place with the commas that the list leaves out.
  const placeOf = (element) => [...element.children].map(textOf).filter(Boolean).join(', ');
  const options = find()
    .map((element) => ({ element, text: element.matches('.pac-item') ? placeOf(element) : textOf(element) }))
    .filter(({ element, text }) => element.ariaDisabled !== 'true' && text !== '' && !STATUS.test(text));

  const several = '[aria-multiselectable="true"], .ant-select-multiple';
  const isMulti = Boolean(options[0]?.element.closest(several) ?? this.closest(several));
  const chosen = choose !== undefined && options.find(({ text }) => fold(text) === fold(choose));
  // A click would take back one of several answers.
  if (chosen && !(isMulti && chosen.element.ariaSelected === 'true')) {
    chosen.element.scrollIntoView({ block: 'nearest', behavior: 'instant' });
    for (const type of ['pointerdown', 'mousedown', 'pointerup', 'mouseup', 'click']) {
      const Kind = type.startsWith('pointer') ? PointerEvent : MouseEvent;
      chosen.element.dispatchEvent(
        new Kind(type, { bubbles: true, cancelable: true, composed: true, pointerType: 'mouse' }),
      );
    }
  }
  let box = options[0]?.element.parentElement;
  while (box && (box.scrollHeight <= box.clientHeight + 1 || getComputedStyle(box).overflowY === 'visible')) {
    box = box.parentElement;
  }
  const isLong = Boolean(box) && box !== document.documentElement && box !== document.body && !box.contains(this);
  if (isLong && scroll) {
    box.scrollTop = { start: 0, end: box.scrollHeight, next: box.scrollTop + box.clientHeight * 0.9 }[scroll];
  }
  // Right after it has scrolled, the options of before are still there, out of sight.
  const rects = options.map(({ element }) => element.getBoundingClientRect());
  const { top, bottom, height } = isLong ? box.getBoundingClientRect() : {};
  const isDrawn =
    !isLong ||
    (rects.some((it) => it.top < top + height / 5 && it.bottom > top) &&
      rects.some((it) => it.bottom > bottom - height / 5 && it.top < bottom));
  return {
    texts: [...new Set(options.map(({ text }) => text))],
    isChosen: Boolean(chosen),
    isMulti,
    isLong,
    isDrawn,
    scrolled: isLong ? box.scrollTop : 0,
  };
}

/**
 * Selects what is typed in the field that filters the list, which can be one of the list's own. False if there is none, or
 * if the user has gone on to another field meanwhile. `typed`: what an earlier search has left there.
 */
export function selectFilterNode(typed) {
  let field = document.activeElement;
  while (field?.shadowRoot?.activeElement) field = field.shadowRoot.activeElement;
  if (!field?.matches('input, textarea') || field.readOnly || field.disabled) return false;
  const isUsers = field.labels?.length > 0 || (field.value !== '' && field.value !== typed);
  if (isUsers && !this.contains(field)) return false;
  field.select();
  return true;
}

/** Whether the page marks the text of an input as wrong, or is known to take only what is chosen. */
export function isRefusedNode() {
  const isInvalid = this.ariaInvalid === 'true' || this.validity?.valid === false;
  return isInvalid || this.matches('[data-uxi-widget-type="selectinput"]');
}

/** Most lists close then, and forget what was searched for. */
export function leaveDropdownNode() {
  document.activeElement?.blur();
}

/** For lists that stay open. A real key would close a dialog around them as well. */
export function escapeListNode() {
  this.focus(); // some lists keep it
  const key = { key: 'Escape', code: 'Escape', keyCode: 27, which: 27, bubbles: true, cancelable: true };
  for (const type of ['keydown', 'keyup']) document.activeElement.dispatchEvent(new KeyboardEvent(type, key));
}

/** For lists that close only by a second click on their button. */
export function pressDropdownNode() {
  if (this.localName === 'button') this.click();
}

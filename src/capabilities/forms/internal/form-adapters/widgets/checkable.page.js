// @ts-nocheck: runs in pages, which have what the type checker does not know here
// Each function runs in a page with nothing of the program beside it. Its receiver is the control.

/** Whether it is on. Null where the control does not tell. */
export function readCheckedNode() {
  if (this.tagName === 'INPUT') return this.checked;
  const state =
    this.getAttribute('aria-checked') ?? this.getAttribute('aria-pressed') ?? this.getAttribute('aria-selected');
  if (state !== null) return state === 'true';
  return this.querySelector('input[type="checkbox"], input[type="radio"]')?.checked ?? null;
}

/** The text of an option that is chosen, else "". */
export function readChosenNode() {
  return this.checked ? this.labels[0]?.textContent.trim() || this.value : '';
}

/** How a button looks, and how the others that answer the same question do: the chosen one differs. */
export function readLooksNode() {
  const buttons = 'button, [role="button"]';
  const lookOf = (button) => {
    const { backgroundColor, color, borderColor, boxShadow, fontWeight } = getComputedStyle(button);
    return [button.className, backgroundColor, color, borderColor, boxShadow, fontWeight].join('|');
  };
  let box = this.parentElement;
  while (box && box.querySelectorAll(buttons).length < 2) box = box.parentElement;
  const others = [...(box?.querySelectorAll(buttons) ?? [])].filter((it) => it !== this);
  return { own: lookOf(this), others: others.map(lookOf) };
}

/** Keeps the button from sending its form until it is released, or for a while if the run ends before that. */
export function holdFormNode() {
  if (this.localName === 'input') return; // that of a filter may send it
  const LIMIT_MS = 20_000;
  const released = new AbortController();
  const held = { isSender: false, release: () => released.abort() };
  const hold = (event) => {
    if (event.submitter && event.submitter !== this) return; // a script names none
    event.preventDefault();
    event.stopImmediatePropagation();
    held.isSender = true;
  };
  const signal = AbortSignal.any([released.signal, AbortSignal.timeout(LIMIT_MS)]);
  this.getRootNode().addEventListener('submit', hold, { capture: true, signal });
  this[Symbol.for('zivra held form')] = held;
}

/** Whether it would have sent the form. One that the page has drawn anew was never held. */
export function releaseFormNode() {
  const held = this[Symbol.for('zivra held form')];
  held?.release();
  return held?.isSender === true;
}

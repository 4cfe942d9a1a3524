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

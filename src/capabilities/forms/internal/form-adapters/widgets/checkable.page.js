// @ts-nocheck: runs in pages, which have what the type checker does not know here
// The function runs in a page with nothing of the program beside it. Its receiver is the control.

/** Whether it is on. Null where the control does not tell. */
export function readCheckedNode() {
  if (this.tagName === 'INPUT') return this.checked;
  const state =
    this.getAttribute('aria-checked') ?? this.getAttribute('aria-pressed') ?? this.getAttribute('aria-selected');
  return state === null ? null : state === 'true';
}

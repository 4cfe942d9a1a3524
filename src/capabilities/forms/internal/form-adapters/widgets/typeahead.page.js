// @ts-nocheck: runs in pages, which have what the type checker does not know here
// Each function runs in a page with nothing of the program beside it. Its receiver is the input.

/** The options of the list that opens under the input, without what only tells how the search goes. */
export function readTypeaheadOptionsNode() {
  const isAfter = (it) => this.compareDocumentPosition(it) & Node.DOCUMENT_POSITION_FOLLOWING;
  const list =
    document.getElementById(this.getAttribute('aria-controls')) ??
    [...document.querySelectorAll('[role="listbox"]')].find(isAfter);
  const options = [...(list?.querySelectorAll('[role="option"]') ?? [])];
  const rows = options.length > 0 ? options : [...(list?.children ?? [])];
  return rows
    .filter((row) => row.getAttribute('aria-disabled') !== 'true')
    .map((row) => row.textContent.trim())
    .filter((text) => text !== '' && !/^(loading|no results|no options|start typing|searching)/i.test(text));
}

/** `index`: in the list that the function above gives. */
export function clickTypeaheadOptionNode(index) {
  const isAfter = (it) => this.compareDocumentPosition(it) & Node.DOCUMENT_POSITION_FOLLOWING;
  const list =
    document.getElementById(this.getAttribute('aria-controls')) ??
    [...document.querySelectorAll('[role="listbox"]')].find(isAfter);
  const options = [...(list?.querySelectorAll('[role="option"]') ?? [])];
  const row = (options.length > 0 ? options : [...(list?.children ?? [])]).filter((it) => {
    const text = it.textContent.trim();
    const isStatus = /^(loading|no results|no options|start typing|searching)/i.test(text);
    return it.getAttribute('aria-disabled') !== 'true' && text !== '' && !isStatus;
  })[index];
  if (!row) return false;
  row.scrollIntoView({ block: 'center', behavior: 'instant' });
  row.click();
  return true;
}

export function readTypeaheadValueNode() {
  const typed = (this.value ?? '').trim();
  if (typed !== '') return typed;
  const box = this.closest('[data-field-path]') ?? this.closest('.application-field');
  const chosen = box?.querySelector('[class*="singleValue"], [class*="selected"], [aria-selected="true"]');
  return chosen?.textContent.trim() ?? '';
}

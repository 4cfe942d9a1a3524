// @ts-nocheck: runs in pages, which have what the type checker does not know here
// Each function runs in a page with nothing of the program beside it. Its receiver is the control.

export function readLocationSuggestionsNode() {
  const box = this.closest('.application-field') ?? this.parentElement ?? this;
  return [...(box.querySelector('.dropdown-results')?.children ?? [])]
    .map((row) => row.textContent.trim())
    .filter((text) => text !== '' && !/^(loading|no location|no results|searching)/i.test(text));
}

/** `index`: in the list that the function above gives. The row hears nothing but the whole of a press. */
export function clickLocationSuggestionNode(index) {
  const box = this.closest('.application-field') ?? this.parentElement ?? this;
  const rows = [...(box.querySelector('.dropdown-results')?.children ?? [])].filter((row) => {
    const text = row.textContent.trim();
    return text !== '' && !/^(loading|no location|no results|searching)/i.test(text);
  });
  for (const type of ['pointerdown', 'mousedown', 'mouseup', 'click']) {
    rows[index]?.dispatchEvent(new MouseEvent(type, { bubbles: true, cancelable: true, button: 0 }));
  }
  return rows[index] !== undefined;
}

/** The page keeps the chosen place in a hidden input beside the one that shows it. */
export function readLocationNode() {
  const box = this.closest('.application-field') ?? this.parentElement ?? this;
  return box.querySelector('input[name="selectedLocation"]')?.value ? this.value : '';
}

export function findFileUploadTargetsNode() {
  const form =
    document.querySelector('form#application-form') ??
    document.querySelector('[data-qa="name-input"]')?.closest('form');
  return [...(form?.querySelectorAll('input[type="file"]') ?? [])].map((input) => {
    const block = input.closest('li.application-question, div.application-question');
    const label = block?.querySelector('.application-label')?.textContent ?? '';
    return { name: input.name, label: label.replaceAll('✱', '').trim() };
  });
}

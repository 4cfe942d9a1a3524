// @ts-nocheck: runs in pages, which have what the type checker does not know here
// Each function runs in a page with nothing of the program beside it.

export function readPhoneDigitsNode() {
  return (this.value ?? '').replace(/\D/g, '');
}

export function blurNode() {
  this.blur();
}

/**
 * Closes the open lists of countries: those of all phone fields, or that of the receiver. Such a list hears no Escape and
 * takes the keys that are meant for other dropdowns.
 */
export function closeCountryListsNode() {
  const boxes = this?.closest ? [this.closest('.iti')] : [...document.querySelectorAll('.iti')];
  const open = boxes.filter((box) => {
    const toggle = box?.querySelector('.iti__selected-flag, .iti__selected-country');
    const expanded = toggle?.getAttribute('aria-expanded');
    if (expanded === 'true' || expanded === 'false') return expanded === 'true';
    const list = box?.querySelector('.iti__country-list, .iti__dropdown-content');
    return list && !list.closest('.iti__hide');
  });
  for (const box of open) box.querySelector('.iti__selected-flag, .iti__selected-country')?.click();
  return open.length;
}

// @ts-nocheck: runs in pages, which have what the type checker does not know here
// Each function runs in a page with nothing of the program beside it.

/** What the field shows, and the dialling code of the country beside it, "" where none is chosen. */
export function readPhoneNode() {
  const box = this.closest('.iti');
  const country = box?.querySelector('.iti__selected-country, .iti__selected-flag');
  const chosen = box?.querySelector('[data-dial-code][aria-selected="true"], [data-dial-code].iti__active');
  const named = /\+(\d+)/.exec(`${country?.title} ${country?.ariaLabel} ${country?.textContent}`);
  return { text: this.value ?? '', code: chosen?.dataset.dialCode ?? named?.[1] ?? '' };
}

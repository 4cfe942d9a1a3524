// @ts-nocheck: runs in pages, which have what the type checker does not know here
// Each function runs in a page with nothing of the program beside it.

export function clickYesNoNode({ box, option }) {
  const button = document.querySelector(`${box} button[data-option="${option}"]`);
  button?.click();
  return button !== null;
}

/** "yes", "no" or "". */
export function readYesNoNode(box) {
  const pressed = document.querySelector(`${box} button[data-option][aria-pressed="true"]`);
  return pressed?.dataset.option ?? '';
}

export function findFileUploadTargetsNode() {
  return [...document.querySelectorAll('[data-field-path] input[type="file"]')].map((input) => {
    const box = input.closest('[data-field-path]');
    const label = box.querySelector('label.ashby-application-form-question-title')?.textContent ?? '';
    return { path: box.dataset.fieldPath, label: label.replace(/[\s*]+$/, '').trim() };
  });
}

/** Resolves once the form has not changed for a moment, or after a limit. */
export function waitForQuietNode() {
  const root = document.querySelector('[data-field-path]')?.closest('form') ?? document.body;
  return new Promise((resolve) => {
    const end = () => {
      observer.disconnect();
      clearTimeout(quiet);
      clearTimeout(limit);
      resolve();
    };
    const limit = setTimeout(end, 3000);
    let quiet = setTimeout(end, 300);
    const observer = new MutationObserver(() => {
      clearTimeout(quiet);
      quiet = setTimeout(end, 300);
    });
    observer.observe(root, { childList: true, attributes: true, subtree: true });
  });
}

/** By its selector: the page makes its controls anew with each answer. */
export function readPlainValueNode(css) {
  const control = document.querySelector(css);
  return control?.type === 'checkbox' ? String(control.checked) : (control?.value ?? '');
}

export function readGroupNode(box) {
  const checked = [...document.querySelectorAll(`${box} input:checked`)];
  return checked
    .map(({ labels }) => labels[0]?.textContent.trim())
    .filter(Boolean)
    .join(', ');
}

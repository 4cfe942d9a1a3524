// @ts-nocheck: runs in pages, which have what the type checker does not know here
// Each function runs in a page with nothing of the program beside it.

/** Its receiver is the control of a dropdown. One that takes several answers shows each. */
export function readCommittedLabelsNode() {
  const box = this.isConnected && (this.closest('[class*="select__control"]') ?? this.closest('[class*="control"]'));
  const values =
    '[class*="singleValue"], [class*="single-value"], [class*="multiValueLabel"], [class*="multi-value__label"]';
  return [...(box ? box.querySelectorAll(values) : [])].map((it) => it.textContent.trim()).filter(Boolean);
}

export function presentNode(selectors) {
  return selectors.map((css) => document.querySelector(css) !== null);
}

export function readPlainValueNode() {
  return this.isConnected ? this.value || '' : '';
}

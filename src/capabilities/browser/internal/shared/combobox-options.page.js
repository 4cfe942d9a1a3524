// biome-ignore-all lint/correctness/noUnusedVariables: main appends the call of one of these functions.
// Runs in a page and finds the options of its open dropdown, which often have no role of an option.
const OPTION = `
  [role="option"], [role="menuitem"], [role="listitem"],
  li[id*="option" i], li[class*="option" i],
  div[id*="option" i], div[class*="option" i], div[id*="suggest" i], div[class*="suggest" i],
  [data-suggestion], .pac-item
`;

function listOptions() {
  return visible(OPTION).map(textOf).filter(Boolean);
}

/** A point where a click reaches the option, or what covers it. `target`: its text in lower case. */
function locateOption(target) {
  const option = findOption(target);
  if (!option) return null;
  option.scrollIntoView({ block: 'center' });
  const { left, right, top, bottom, width } = option.getBoundingClientRect();
  const row = option.closest(OPTION);
  const isReached = (element) =>
    element !== null &&
    (element.contains(option) || option.contains(element) || (row !== null && element.closest(OPTION) === row));

  // The middle alone may be a gap or a picture, and the text is mostly left of it.
  const y = Math.min(Math.max((top + bottom) / 2, 1), innerHeight - 1);
  const x = [left + 8, left + width / 4, left + width / 2, right - 8].find((x) => isReached(elementAt(x, y)));
  if (x !== undefined) return { x, y, obscured: false };
  const cover = elementAt(left + width / 2, y);
  return { x: left + width / 2, y, obscured: true, obscuredBy: cover ? describe(cover) : 'null' };
}

/** Many dropdowns choose on the option's own `mousedown`, whatever lies over it. */
function clickOption(target) {
  const option = findOption(target);
  if (!option) return false;
  option.scrollIntoView({ block: 'center' });
  const { left, top, width, height } = option.getBoundingClientRect();
  const place = { clientX: left + width / 2, clientY: top + height / 2 };
  for (const type of ['mousedown', 'mouseup', 'click']) {
    option.dispatchEvent(new MouseEvent(type, { bubbles: true, cancelable: true, view: window, button: 0, ...place }));
  }
  return true;
}

function findOption(target) {
  const hasText = (element) => textOf(element).toLowerCase() === target;
  const isInnermost = (element) =>
    ![...element.querySelectorAll('*')].some((inner) => textOf(inner) === textOf(element));
  return (
    visible(OPTION).find(hasText) ?? visible('*').find((element) => hasText(element) && isInnermost(element)) ?? null
  );
}

function visible(selector) {
  return [...document.querySelectorAll(selector)].filter((element) => element.offsetParent);
}

function textOf(element) {
  return element.textContent.trim();
}

function elementAt(x, y) {
  const isInside = x >= 1 && y >= 1 && x <= innerWidth - 1 && y <= innerHeight - 1;
  return isInside ? document.elementFromPoint(x, y) : null;
}

function describe(element) {
  const name = (element.getAttribute('class') ?? '').trim().split(/\s+/)[0];
  return name ? `${element.tagName}.${name}` : element.tagName;
}

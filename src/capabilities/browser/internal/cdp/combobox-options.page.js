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

/**
 * A point where a click reaches the option, or what covers it. `target`: its text in lower case. `isOnly`: no other place
 * shows the same.
 */
function locateOption(target) {
  const options = findOptions(target);
  const [option] = options;
  if (!option) return null;
  const places = options.map((it) => it.getBoundingClientRect()).map(({ x, y }) => `${x} ${y}`);
  const isOnly = new Set(places).size === 1; // some lists draw a row twice
  const { left, right, top, bottom, width } = showText(option);
  const row = option.closest(OPTION);
  const isReached = (element) =>
    element !== null &&
    (element.contains(option) || option.contains(element) || (row !== null && element.closest(OPTION) === row));

  // The middle alone may be a gap or a picture, and the text is mostly left of it.
  const y = Math.min(Math.max((top + bottom) / 2, 1), innerHeight - 1);
  const x = [left + 8, left + width / 4, left + width / 2, right - 8].find((x) => isReached(elementAt(x, y)));
  if (x !== undefined) return { x, y, isOnly, obscured: false };
  const cover = elementAt(left + width / 2, y);
  return { x: left + width / 2, y, isOnly, obscured: true, obscuredBy: cover ? describe(cover) : 'null' };
}

/** Many dropdowns choose on the option's own `mousedown`, whatever lies over it. */
function clickOption(target) {
  const [option] = findOptions(target);
  if (!option) return false;
  const { left, top, width, height } = showText(option);
  const place = { clientX: left + width / 2, clientY: top + height / 2 };
  for (const type of ['mousedown', 'mouseup', 'click']) {
    const event = new MouseEvent(type, { bubbles: true, cancelable: true, view: window, button: 0, ...place });
    innermost(option).dispatchEvent(event);
  }
  return true;
}

/** Where nothing says that it is an option, whatever shows the text. */
function findOptions(target) {
  const find = (selector) =>
    visible(selector)
      .filter((element) => textOf(element).toLowerCase() === target)
      .filter((element, index, all) => !element.contains(all[index + 1] ?? null)); // a list around its only option
  const options = find(OPTION);
  return options.length > 0 ? options : find('*');
}

/** The place of the option's text, once it is in view. */
function showText(option) {
  const element = innermost(option);
  element.scrollIntoView({ block: 'center', behavior: 'instant' });
  return element.getBoundingClientRect();
}

/** What is around the text may be larger than the option: a list with one option has the same text. */
function innermost(element) {
  return visible('*', element).findLast((inner) => textOf(inner) === textOf(element)) ?? element;
}

/** Lists that only screen readers shall find are at most a pixel wide. */
function visible(selector, root = document) {
  return [...root.querySelectorAll(selector)].filter(
    (it) => it.offsetParent && it.offsetWidth > 1 && it.checkVisibility({ visibilityProperty: true }),
  );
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

// @ts-nocheck: runs in pages, which have what the type checker does not know here
// Each text is a function that runs in a page with nothing of the program beside it. Where it has a receiver, that is
// the element that the bridge works on.

/** Selects the whole value, so that the next input replaces it. */
export const SELECT_ALL_IN_ELEMENT_FN = String(function () {
  this.focus();
  if (this.select) {
    this.select();
    return 'select';
  }
  if (!this.isContentEditable) return 'none';
  getSelection().selectAllChildren(this);
  return 'range';
});

/** Gives what it shows: a link around nothing but a picture that floats has no size of its own, and a text no box. */
export const SCROLL_INTO_VIEW_CENTRE_FN = String(function () {
  const hasSize = (element) => [...element.getClientRects()].some(({ width, height }) => width > 0 && height > 0);
  const element = this.querySelectorAll ? this : this.parentElement;
  const target = [element, ...element.querySelectorAll('*')].find(hasSize) ?? element;
  target.scrollIntoView({ block: 'center', behavior: 'instant' });
  return target;
});

/**
 * The middle of the visible button or link with this text, or else of the only one that has it among its words. None if
 * something else that one can click has just this text, such as an item of a menu.
 * `isOnly`: no other has the same text. `show`: the function above, which brings it into view. `findCover`: tells what
 * lies over it.
 */
export const VISIBLE_TEXT_TARGET_FN = String((needle, show, findCover) => {
  const wanted = needle.trim().toLowerCase();
  const words = new RegExp(
    `(?<![\\p{L}\\p{N}])${wanted.replace(/[\\^$.*+?()[\]{}|/]/g, '\\$&')}(?![\\p{L}\\p{N}])`,
    'u',
  );
  const findVisible = (selector) =>
    [...document.querySelectorAll(selector)].filter((it) => it.checkVisibility({ visibilityProperty: true }));
  const visible = findVisible('button, a, [role="button"], [role="link"]');
  const find = (isMatch) =>
    visible
      .filter((element) => isMatch(element.textContent.trim().toLowerCase()))
      .filter((element, index, all) => !element.contains(all[index + 1] ?? null)); // a link around a button
  const same = find((text) => text === wanted);
  const [match, ...others] = same.length > 0 ? same : find((text) => words.test(text));
  if (!match || (same.length === 0 && others.length > 0)) return null;
  const isClickable = (it) => it.closest('[onclick], [role=menuitem]') || getComputedStyle(it).cursor === 'pointer';
  const isMeant = (it) => it.textContent.trim().toLowerCase() === wanted && !match.contains(it) && isClickable(it);
  if (same.length === 0 && findVisible('body *').some(isMeant)) return null;
  // The middle of a text that wraps may lie beside it.
  const shown = show.call(match);
  const lines = [...shown.getClientRects()];
  const { left, top, width, height } = lines.reduce((longest, line) => (line.width > longest.width ? line : longest));
  return { x: left + width / 2, y: top + height / 2, isOnly: others.length === 0, cover: findCover.call(shown) };
});

/** Not a function but an expression, like the next. */
export const IS_ANIMATED_EXPR = `document.getAnimations().some(({ playState }) => playState !== 'finished')`;

/** As many frames as menus and the like take to begin with their animation. A page that is not drawn has none. */
export const SOME_FRAMES_EXPR = `new Promise((resolve) => {
  let frames = 6;
  const next = () => (frames-- > 0 ? requestAnimationFrame(next) : resolve());
  next();
  setTimeout(resolve, 1000);
})`;

/**
 * Waits until the pointer moves over the element, at most for so long. False when by then another site's frame lies over
 * it, and no value when nothing tells why: a page that nobody sees may not hear of the pointer. `isWanted`: the element
 * is what shall be clicked, and not only what lies there.
 */
export const POINTER_REACHED_FN = String(function (limitMs, isWanted) {
  const view = this.ownerDocument.defaultView;
  const { promise, resolve } = Promise.withResolvers();
  const hear = ({ clientX: x, clientY: y }) => {
    const { left, right, top, bottom } = this.getBoundingClientRect();
    if (x >= left && x <= right && y >= top && y <= bottom) resolve(true);
  };
  const giveUp = () => {
    const [line] = [...this.getClientRects()].sort((a, b) => b.width - a.width);
    const cover = line && this.ownerDocument.elementFromPoint(line.left + line.width / 2, line.top + line.height / 2);
    const isForeign = cover?.localName === 'iframe' && cover.contentDocument === null;
    resolve(isForeign && !(isWanted && this.contains(cover)) ? false : undefined);
  };
  view.addEventListener('mousemove', hear, true);
  view.setTimeout(giveUp, limitMs);
  return promise.finally(() => view.removeEventListener('mousemove', hear, true));
});

/** Sets the value behind the back of a page that replaced the element's own setter to watch it. */
export const SETTER_FILL_FALLBACK_FN = String(function (value) {
  const kind = this.tagName === 'TEXTAREA' ? HTMLTextAreaElement : HTMLInputElement;
  Object.getOwnPropertyDescriptor(kind.prototype, 'value')?.set?.call(this, value);
  for (const type of ['input', 'change']) this.dispatchEvent(new Event(type, { bubbles: true }));
});

/** Picks the first option whose text holds the value. */
export const SET_NATIVE_SELECT_FN = String(function (value) {
  const wanted = value.toLowerCase();
  const option = [...this.options].find(({ text }) => text.toLowerCase().includes(wanted));
  if (!option) return;
  Object.getOwnPropertyDescriptor(HTMLSelectElement.prototype, 'value').set.call(this, option.value);
  for (const type of ['input', 'change']) this.dispatchEvent(new Event(type, { bubbles: true }));
});

/**
 * A selector that finds the file input nearest to the element. The input itself where no selector does, as in a frame
 * or a shadow tree, and null when there is none.
 */
export const FIND_FILE_INPUT_CSS_FN = String(function () {
  const find = () => around.querySelector('input[type="file"]');
  let around = this;
  for (let level = 0; level < 5 && !find(); level++) around = around.parentNode ?? around.host ?? around;
  const input = find();
  if (!input) return null;
  if (top !== window) return input; // a selector would be tried in the document around the frame
  const { id, name } = input;
  const path = [];
  for (let element = input; element.parentElement; element = element.parentElement) {
    // Not by `children`, which in a form may be the field of that name.
    const siblings = [...element.parentElement.querySelectorAll(':scope > *')];
    path.unshift(`:nth-child(${siblings.indexOf(element) + 1})`);
  }
  const selectors = [
    id && `#${CSS.escape(id)}`,
    name && `input[type="file"][name="${name.replace(/["\\]/g, '\\$&')}"]`,
    [':root', ...path].join(' > '),
  ];
  // Another input may have the same id or name.
  return selectors.find((selector) => selector && document.querySelector(selector) === input) ?? input;
});

/** Brings a checkbox or a radio button into the wanted state and clicks anything else, whatever lies over it. */
export const CHECKABLE_CLICK_FN = String(function (target) {
  const attempt = (step) => {
    try {
      step();
    } catch {
      // The next step or the state tells.
    }
  };
  attempt(() => this.scrollIntoView({ block: 'center', behavior: 'instant' }));
  const isCheckable = this.tagName === 'INPUT' && ['checkbox', 'radio'].includes(this.type);
  if (isCheckable && this.checked === target) return 'noop';
  if (this.matches(':disabled')) return 'failed'; // such as a size that is sold out
  attempt(() => this.click());
  if (!isCheckable) return 'clicked';
  if (this.checked === target) return 'click-set';
  attempt(() => {
    Object.getOwnPropertyDescriptor(HTMLInputElement.prototype, 'checked')?.set?.call(this, target);
    for (const type of ['input', 'change']) this.dispatchEvent(new Event(type, { bubbles: true }));
  });
  return this.checked === target ? 'react-set' : 'failed';
});

/** Not a function but an expression. Consent and the like are real fields, so checkboxes and radio buttons count. */
export const COUNT_VISIBLE_FORM_FIELDS_EXPR = `[...document.querySelectorAll(
  'input:not([type=hidden], [type=submit], [type=button], [type=reset], [type=image]), select, textarea, [role=combobox]',
)].filter((element) => element.getClientRects().length > 0).length`;

// Runs in the program's own page, in a world of its own, and tells what makes it the window's title bar: its colour, and
// where the user can move the window. That is in its areas with `app-region: drag`. In them lie controls with `no-drag`,
// and menus or dialogs may lie above them.
globalThis.titleBar ??= (() => {
  /** Between two looks, since a page on the move would ask for its places again and again. */
  const PAUSE_MS = 100;
  /** Between the points where it looks whether something lies above an area. Menus and dialogs are wider. */
  const STEP = 32;
  const room = new CSSStyleSheet();
  const sizes = new ResizeObserver(look);
  const asking = new Set();
  let isWaiting = false;
  let lookedAt = Number.NEGATIVE_INFINITY;

  document.adoptedStyleSheets.push(room);
  const changes = new MutationObserver((records) => records.every(movesNothing) || look());
  changes.observe(document, { subtree: true, childList: true, attributes: true, attributeOldValue: true });
  // The last one tells of a style sheet that has come.
  for (const event of ['resize', 'transitionend', 'animationend', 'load']) addEventListener(event, look, true);

  return {
    /** Keeps the page's controls clear of the window's buttons, which lie over its upper right corner. */
    leaveRoom: (width) => room.replaceSync(`:root { --window-buttons-width: ${width}px }`),
    /** Settles when something is not as known. Only main knows which answers have reached the window. */
    next: (known) =>
      new Promise((tell) => {
        asking.add({ known, tell });
        look();
      }),
  };

  /** A key in a form changes nothing but these, and writes others anew as they were. It takes less time than a look. */
  function movesNothing({ type, target, attributeName: name, oldValue }) {
    return type === 'attributes' && (/^(value|title|name)$/.test(name) || target.getAttribute(name) === oldValue);
  }

  /** At once in a page at rest: until the window knows of a new control, a click on it is lost. */
  function look() {
    if (isWaiting) return;
    isWaiting = true;
    const pause = lookedAt + PAUSE_MS - performance.now();
    setTimeout(() => {
      isWaiting = false;
      if (asking.size === 0) return;
      lookedAt = performance.now();
      const color = document.body && getComputedStyle(document.body).backgroundColor;
      const found = JSON.stringify({ width: innerWidth, color, light: findLight(), areas: findAreas() });
      for (const one of asking) {
        if (one.known === found) continue;
        asking.delete(one);
        one.tell(found);
      }
    }, pause);
  }

  /** How much of it the dark layers behind dialogs leave at the window's upper right corner, of 1. */
  function findLight() {
    const layers = document.elementsFromPoint(innerWidth - 1, 1).map((it) => getComputedStyle(it).backgroundColor);
    return layers.reduce((light, color) => light * (1 - (/^rgba\(0, 0, 0, ([\d.]+)\)$/.exec(color)?.[1] ?? 0)), 1);
  }

  /** Each one adds to those before or cuts a hole in them. */
  function findAreas() {
    const selectors = [...document.styleSheets].flatMap((sheet) => findSelectors(sheet.cssRules));
    const elements = selectors.length > 0 ? [...document.querySelectorAll(selectors.join())] : [];
    for (const element of elements) sizes.observe(element);
    return elements.flatMap((element) => {
      const { left, top, width, height } = element.getBoundingClientRect();
      const area = { left, top, width, height, isDragged: getComputedStyle(element).appRegion === 'drag' };
      return area.isDragged ? [area, ...findCovers(element, area)] : [area];
    });
  }

  function findSelectors(rules) {
    return [...rules].flatMap((rule) => [
      ...(rule.style?.appRegion ? [rule.selectorText] : []),
      ...(rule.cssRules ? findSelectors(rule.cssRules) : []),
    ]);
  }

  function findCovers(element, { left, top, width, height }) {
    const covers = [];
    for (let x = left + STEP / 2; x < left + width; x += STEP) {
      // Not at its very edges: in a page that is zoomed out, a neighbour would be found there.
      const isCovered = [0.1, 0.5, 0.9].some((part) => {
        const above = document.elementFromPoint(x, top + part * height);
        return above && !element.contains(above) && !above.contains(element);
      });
      if (!isCovered) continue;
      const last = covers.at(-1);
      if (last && last.left + last.width === x - STEP / 2) last.width += STEP;
      else covers.push({ left: x - STEP / 2, top, width: STEP, height, isDragged: false });
    }
    return covers;
  }
})();

// Runs in the program's own page, in a world of its own, and tells what makes it the window's title bar: its colour, and
// where the user can move the window. That is in its areas with `app-region: drag`. In them lie controls with `no-drag`,
// and menus or dialogs may lie above them.
globalThis.titleBar ??= (() => {
  /** At most as often, since a page on the move would ask for its places again and again. */
  const PAUSE_MS = 200;
  /** Between the points where it looks whether something lies above an area. Menus and dialogs are wider. */
  const STEP = 32;
  const room = new CSSStyleSheet();
  const sizes = new ResizeObserver(look);
  let known = '';
  let isWaiting = false;
  let tell = null; // while somebody waits for it

  document.adoptedStyleSheets.push(room);
  new MutationObserver(look).observe(document, { subtree: true, childList: true, attributes: true });
  // The last one tells of a style sheet that has come.
  for (const event of ['resize', 'transitionend', 'animationend', 'load']) addEventListener(event, look, true);

  return {
    /** Keeps the page's controls clear of the window's buttons, which lie over its upper right corner. */
    leaveRoom: (width) => room.replaceSync(`:root { --window-buttons-width: ${width}px }`),
    /** Settles when something is not as it told last. */
    next: () =>
      new Promise((resolve) => {
        tell = resolve;
        look();
      }),
  };

  function look() {
    if (isWaiting) return;
    isWaiting = true;
    setTimeout(() => {
      isWaiting = false;
      if (!tell) return;
      const color = document.body && getComputedStyle(document.body).backgroundColor;
      const found = { width: innerWidth, color, areas: findAreas() };
      const text = JSON.stringify(found);
      if (text === known) return;
      known = text;
      tell(found);
      tell = null;
    }, PAUSE_MS);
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
      const isCovered = [top + 1, top + height / 2, top + height - 1].some((y) => {
        const above = document.elementFromPoint(x, y);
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

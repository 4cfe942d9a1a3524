// @ts-nocheck: runs in pages, which have what the type checker does not know here

/**
 * Names what would get the user's click on the middle of the element, in the words of an error. Null when the element does,
 * or something that belongs to it. It runs in a page with nothing of the program beside it.
 */
export const COVER_FN = String(function () {
  const PRESSED = 'a, button, summary, [role=button], [role=link], [role=option], [role=menuitem]';
  const FILLED = 'input:not([type=hidden], [type=file]), textarea'; // a file input often lies over its button unseen

  const pathOf = (element) => {
    const path = [];
    for (let it = element; it; it = it.assignedSlot ?? it.parentElement ?? it.getRootNode().host) path.push(it);
    return path;
  };
  const heightOf = (element) => element.getBoundingClientRect().height;
  const isPlaced = (element, ...positions) => positions.includes(getComputedStyle(element).position);

  /** Also within the shadow trees that are open. */
  const findHit = (root, x, y) => {
    const hit = root.elementFromPoint(x, y);
    const inner = hit?.shadowRoot;
    return inner && inner !== root ? (findHit(inner, x, y) ?? hit) : hit;
  };

  const findCover = (element, hit) => {
    const path = pathOf(element);
    const hitPath = pathOf(hit);
    const shared = hitPath.find((it) => path.includes(it));
    const layers = hitPath.slice(0, hitPath.indexOf(shared));
    const own = path.find((it) => it.matches(PRESSED));
    const label = hitPath.find((it) => it.matches('label'));
    if (layers.length === 0 || shared === element || path.indexOf(own) >= path.indexOf(shared)) return null;
    if (label && (label.control === element || path.includes(label))) return null;
    const pressed = layers.find((it) => it.matches(PRESSED));
    if (belongsTo(element, { own, pressed, shared, layers })) return null;
    return layers.find((it) => isPlaced(it, 'absolute', 'fixed', 'sticky')) ?? hit;
  };

  /** Such as the placeholder over an input, or the link of a card over its texts. `shared`: the box around both. */
  const belongsTo = (element, { own, pressed, shared, layers }) => {
    const isLink = pressed?.localName === 'a';
    if (isLink && own?.href === pressed.href && !/^$|#$|^javascript:/.test(pressed.href)) return true;
    const isSmall = [shared, layers.at(-1)].every((it) => heightOf(it) < innerHeight / 2);
    if (shared === shared.ownerDocument.body || !isSmall || layers.some((it) => isPlaced(it, 'fixed', 'sticky'))) {
      return false;
    }
    if (pressed) return isLink && !own && !element.matches('input, select, textarea, [tabindex]');
    const others = [...shared.querySelectorAll(`${PRESSED}, ${FILLED}`)].filter((it) => !it.contains(element));
    return others.length === 0 || heightOf(shared) <= 2 * heightOf(element);
  };

  const describe = (cover) => {
    if (cover.localName === 'iframe' && !cover.contentDocument) return "another site's frame";
    // biome-ignore lint/performance/useDomNodeTextContent: the user sees no scripts and styles
    const name = cover.innerText?.trim() || cover.getAttribute('aria-label') || cover.getAttribute('title') || '';
    const text = name.replace(/\s+/g, ' ');
    return text
      ? JSON.stringify(text.slice(0, 80))
      : `<${cover.localName} class="${cover.getAttribute('class') ?? ''}">`;
  };

  const [line] = [...this.getClientRects()].sort((a, b) => b.width - a.width);
  if (!line) return null;
  let [x, y] = [line.left + line.width / 2, line.top + line.height / 2];
  // Something may also lie over the frame around it.
  for (let element = this; element; element = element.ownerDocument.defaultView.frameElement) {
    if (element !== this) {
      const { left, top, width } = element.getBoundingClientRect();
      const scale = width / element.offsetWidth;
      x = left + (element.clientLeft + x) * scale;
      y = top + (element.clientTop + y) * scale;
    }
    const hit = findHit(element.getRootNode(), x, y);
    const cover = hit && findCover(element, hit);
    if (cover) return describe(cover);
  }
  return null;
});

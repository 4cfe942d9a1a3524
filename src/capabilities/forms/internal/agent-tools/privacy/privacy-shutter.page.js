// @ts-nocheck: runs in pages, which have what the type checker does not know here
// Each function runs in a page with nothing of the program beside it, and may leave nothing in its script world.

/**
 * Covers everything that shows a private value, resolves when that is painted, and goes on watching the mask.
 * `id`: what tells this mask from another. `closedTrees`: the shadow trees that it could not find itself.
 */
export async function applyPiiMaskInPage({ id, entries }, ...closedTrees) {
  const CONTAINER_ID = '__zivra_privacy_shutter__';
  const CONTROL_SELECTOR = 'input,textarea,[contenteditable]:not([contenteditable="false" i])';
  const SKIP_INPUT_TYPES = 'checkbox radio button submit reset file image hidden range color'.split(' ');
  const FRAME_SELECTOR = 'iframe,frame,object,embed,fencedframe';
  const PAINT_LIMIT_MS = 1_000;
  /** No picture takes longer. */
  const MASK_LIMIT_MS = 16_000;
  /** Stands between text nodes: markup may part a value at any place. */
  const GAP = '\u200b';
  /** Up to this length many names are ordinary words without their accents, but seldom with a capital. */
  const SHORT = 5;

  const needles = entries.map((entry) => ({ ...entry, pattern: patternOf(entry.value) }));
  const digitNeedles = entries.flatMap(({ value, token, digitVariants }) => {
    const variants = digitVariants?.length ? digitVariants : [value.replace(/\D/g, '')];
    return variants.filter((digits) => digits.length >= 7).map((digits) => ({ digits, token }));
  });
  // A tree in a frame of another site comes as undefined.
  const closedTreeOf = new Map(closedTrees.map((tree) => [tree?.host, tree]));
  /** Of the animations that stand still under the mask. */
  const speeds = new Map();

  const paint = {
    /** In coordinates of the viewport. */
    places: [],

    box({ left, top, right, bottom }, token) {
      if (right > left && bottom > top) this.places.push({ left, top, right, bottom, token });
    },

    /** A box for each line. Only the widest has room for the placeholder. */
    range(range, token, show) {
      const lines = Array.from(range.getClientRects(), show);
      const [widest] = lines.toSorted((a, b) => b.right - b.left - (a.right - a.left));
      for (const line of lines) this.box(line, line === widest ? token : undefined);
    },

    finds(text) {
      if (text === '') return [];
      const folded = fold(text);
      return needles.flatMap(({ value, pattern, token, spellings }) => {
        const places = Array.from(folded.matchAll(pattern), ({ 0: { length }, index }) => ({
          start: index,
          end: index + length,
          token,
        }));
        return places.filter(({ start, end }) => {
          const seen = lettersOf(text.slice(start, end));
          if (spellings) return spellings.includes(seen);
          return seen.length > SHORT || /^\p{Lu}/u.test(seen) || seen.toLowerCase() === lettersOf(value);
        });
      });
    },
  };

  document.getElementById(CONTAINER_ID)?.remove();
  const container = document.createElement('div');
  container.id = CONTAINER_ID;
  container.dataset.mask = id;
  container.popover = 'manual'; // an open dialog would lie over anything else
  const page = document.scrollingElement ?? { scrollWidth: innerWidth, scrollHeight: innerHeight, currentCSSZoom: 1 };
  const [width, height] = [page.scrollWidth * page.currentCSSZoom, page.scrollHeight * page.currentCSSZoom];
  setStyle(container, [
    ...['position:absolute', 'left:0', 'top:0', `width:${width}px`, `height:${height}px`, 'margin:0'],
    `overflow:${scrollX < 0 ? 'visible' : 'clip'}`, // a page that reads from right to left lies on the other side
    ...['padding:0', 'border:0', 'background:transparent', 'pointer-events:none', 'z-index:2147483647'],
    `zoom:${1 / document.documentElement.currentCSSZoom}`, // so that its pixels are those of the viewport
  ]);
  // The page's own scripts must not learn which of its texts are covered: it could show many names and read the user's.
  const boxes = container.attachShadow({ mode: 'closed' });
  document.documentElement.append(container);
  container.showPopover();
  boxes.append(...findPlaces().map(toBox));
  watch();
  await new Promise((resolve) => {
    requestAnimationFrame(() => requestAnimationFrame(resolve));
    setTimeout(resolve, PAINT_LIMIT_MS); // a hidden page has no frames
  });

  // ---- What is private

  function findPlaces() {
    paint.places = [];
    // Grows by shadow trees and by the documents of frames, each with the way from its viewport to that of the page.
    const roots = [{ root: document, show: (rect) => rect }];
    for (const { root, show } of roots) {
      stopAnimations(root);
      for (const element of root.querySelectorAll('*')) {
        const { contentDocument } = element;
        const shadowRoot = element.shadowRoot ?? closedTreeOf.get(element);
        if (shadowRoot) roots.push({ root: shadowRoot, show });
        if (contentDocument) roots.push({ root: contentDocument, show: throughFrame(element, show) });
        else coverElement(element, show);
      }
      coverTexts(root, show);
    }
    return paint.places;
  }

  function coverElement(element, show) {
    const isHidden = element.matches(FRAME_SELECTOR) || isFilled(element);
    const text = (!isHidden && ownText(element)) || '';
    const allDigits = text.replace(/\D/g, '');
    const found = paint.finds(text)[0] ?? digitNeedles.find(({ digits }) => allDigits.includes(digits));
    if (isHidden || found) paint.box(show(element.getBoundingClientRect()), found?.token);
  }

  function isFilled(element) {
    if (!element.matches(CONTROL_SELECTOR) || SKIP_INPUT_TYPES.includes(element.type)) return false;
    return (element.matches('input,textarea') ? element.value : element.textContent).trim() !== '';
  }

  /** What an element shows without a text node, such as the name of a chosen file or what its style adds. */
  function ownText(element) {
    switch (element.localName) {
      case 'select':
        return element.selectedOptions[0]?.text;
      case 'option':
      case 'optgroup':
        return element.label;
      case 'img':
        return element.alt;
      case 'textarea':
        return element.placeholder;
      case 'input':
        if (element.type === 'file') return Array.from(element.files, ({ name }) => name).join('\n');
        return ['button', 'submit', 'reset'].includes(element.type) ? element.value : element.placeholder;
      default:
        return ['::before', '::after']
          .map((it) => getComputedStyle(element, it).content)
          .filter((it) => it !== 'none')
          .join();
    }
  }

  function coverTexts(root, show) {
    const nodes = [];
    let text = '';
    const walker = document.createTreeWalker(root, NodeFilter.SHOW_TEXT);
    while (walker.nextNode()) {
      const node = walker.currentNode;
      if (node.parentElement?.closest(`script,style,noscript,#${CONTAINER_ID}`)) continue;
      nodes.push({ node, start: text.length, end: text.length + node.length });
      text += node.data + GAP;
    }
    const nodeAt = (offset) => nodes.findLast(({ start }) => start <= offset);
    const cover = (start, end, token) => {
      const range = document.createRange();
      const [first, last] = [nodeAt(start), nodeAt(end - 1)];
      range.setStart(first.node, start - first.start);
      range.setEnd(last.node, end - last.start);
      paint.range(range, token, show);
    };

    for (const { start, end, token } of paint.finds(text)) cover(start, end, token);

    // A number may be written in any way, so its text is covered whole.
    const places = Array.from(text.matchAll(/\d/g), ({ index }) => index);
    const allDigits = places.map((place) => text[place]).join('');
    const covered = new Set();
    for (const { digits, token } of digitNeedles) {
      for (let at = allDigits.indexOf(digits); at >= 0; at = allDigits.indexOf(digits, at + 1)) {
        const { start } = nodeAt(places[at]);
        if (!covered.has(start)) cover(start, nodeAt(places[at + digits.length - 1]).end, token);
        covered.add(start);
      }
    }
  }

  function patternOf(value) {
    const words = fold(value).trim().split(/\s+/);
    const escaped = (character) => character.replace(/[\\^$.*+?()[\]{}|]/, '\\$&');
    const unseen = `[${GAP}\u00ad\u0300-\u036f]*`; // also where a word may break, and accents of their own
    const patterns = words.map((word) => Array.from(word.replace(/[\u0300-\u036f]/g, ''), escaped).join(unseen));
    return new RegExp(`(?<![\\p{Lu}\\p{Ll}\\d])${patterns.join(`[\\s${GAP}]+`)}(?![a-z\\d])`, 'gu');
  }

  /** In lower case, without accents and fine quotes, with every character at its place: "İ" alone would become longer. */
  function fold(text) {
    const strokes = { ł: 'l', ø: 'o', đ: 'd', ı: 'i' }; // these are no accents
    return text
      .replaceAll('İ', 'i')
      .toLowerCase()
      .replace(/[`´ʼ‘’′]/g, "'")
      .replace(/[“”„″]/g, '"')
      .replace(/[\u00df-\u024f\u1e00-\u1eff]/g, (it) => strokes[it] ?? it.normalize('NFD')[0]);
  }

  function lettersOf(text) {
    return text.normalize().replace(/[^\p{L}]/gu, '');
  }

  // ---- Where it is

  /** From the viewport of a frame's document, as far as the frame shows it. */
  function throughFrame(frame, show) {
    const edge = frame.getBoundingClientRect();
    const { paddingLeft, paddingTop } = getComputedStyle(frame);
    const [scaleX, scaleY] = [edge.width / frame.offsetWidth, edge.height / frame.offsetHeight];
    const x = edge.left + (frame.clientLeft + parseFloat(paddingLeft)) * scaleX;
    const y = edge.top + (frame.clientTop + parseFloat(paddingTop)) * scaleY;
    return ({ left, top, right, bottom }) =>
      show({
        left: Math.max(edge.left, x + left * scaleX),
        top: Math.max(edge.top, y + top * scaleY),
        right: Math.min(edge.right, x + right * scaleX),
        bottom: Math.min(edge.bottom, y + bottom * scaleY),
      });
  }

  /** Or what moves would come out from under its box. */
  function stopAnimations(root) {
    for (const animation of root.getAnimations()) {
      const { playState, playbackRate, timeline } = animation;
      // With a source it moves by scrolling.
      if (playState !== 'running' || playbackRate === 0 || timeline?.source) continue;
      speeds.set(animation, playbackRate);
      animation.playbackRate = 0;
    }
  }

  // ---- The mask

  function toBox({ left, top, right, bottom, token }) {
    const [width, height] = [right - left, bottom - top];
    const box = document.createElement('div');
    const style = [
      ...['position:absolute', `left:${left + scrollX}px`, `top:${top + scrollY}px`, `width:${width}px`],
      ...[`height:${height}px`, 'background:#000', 'box-sizing:border-box', 'overflow:hidden'],
      'pointer-events:none',
    ];
    if (token && width >= 56 && height >= 9) {
      box.textContent = token;
      style.push('color:#fff', 'font-family:ui-monospace,SFMono-Regular,Menlo,monospace', 'white-space:nowrap');
      style.push(`font-size:${Math.min(11, Math.max(7, height - 3))}px`, `line-height:${height}px`, 'padding:0 2px');
    }
    setStyle(box, style);
    return box;
  }

  /** Whatever the page's own style says of such elements. */
  function setStyle(element, declarations) {
    element.style.cssText = ['all:initial', ...declarations].map((it) => `${it}!important`).join(';');
  }

  /** Vouches for the mask when it is removed, unless something came between. */
  function watch() {
    const end = new AbortController();
    const giveUp = () => end.abort();
    const observer = new MutationObserver(giveUp);
    observer.observe(container, { attributes: true, childList: true, subtree: true });
    observer.observe(document.documentElement, { childList: true });
    document.addEventListener('beforetoggle', giveUp, { capture: true, signal: end.signal }); // a dialog now lies over it
    end.signal.addEventListener('abort', () => {
      observer.disconnect();
      for (const [animation, speed] of speeds) animation.playbackRate = speed;
    });
    const vouch = (event) => {
      if (!isInTransition() && coversAll()) event.preventDefault();
      giveUp();
    };
    container.addEventListener('unmask', vouch, { signal: end.signal });
    // The run that would remove it may have ended while the page hung.
    setTimeout(() => {
      giveUp();
      container.remove();
    }, MASK_LIMIT_MS);
    if (isInTransition()) giveUp();
  }

  /** Its pictures of the page as it was lie over everything. */
  function isInTransition() {
    return document.querySelector(':active-view-transition') !== null;
  }

  function coversAll() {
    const covered = Array.from(boxes.children, (box) => box.getBoundingClientRect());
    return findPlaces().every(({ left, top, right, bottom }) =>
      covered.some(
        (box) => box.left < left + 1 && box.top < top + 1 && box.right > right - 1 && box.bottom > bottom - 1,
      ),
    );
  }
}

/** Says whether this mask stood the whole time and covers everything private that the page shows now. */
export function removePiiMaskInPage(id) {
  const container = document.querySelector(`#__zivra_privacy_shutter__[data-mask="${id}"]`);
  const hasStood = container !== null && !container.dispatchEvent(new Event('unmask', { cancelable: true }));
  container?.remove();
  return hasStood;
}

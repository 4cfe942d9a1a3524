// biome-ignore-all lint/correctness/noUnusedVariables: main appends the call of `findInPage`.
// Finds a text as browsers do. It runs in a world of its own, so that the page sees no more of it than its marks. Forms
// and documents list their parts among their properties, which can hide the built-in ones: these are called by way of
// their prototypes.
const STATE = Symbol.for('finding'); // a plain name could be that of an element or a frame, which are there, too
const MATCH_LIMIT = 10_000; // more marks would slow the page down
const TIME_LIMIT_MS = 5_000;
const SLICE_MS = 10; // the page goes on in between
const FRESH_MS = 1_000; // later, the page may show something else
const STYLE = `
  ::highlight(found-text) { background: #ffe58a; color: #000; }
  ::highlight(found-text-now) { background: #ff9a3d; color: #000; }`;

const { createTreeWalker, getSelection } = Document.prototype;
const { getRootNode } = Node.prototype;
const { checkVisibility, getBoundingClientRect, scrollBy } = Element.prototype;
const getterOf = (type, name) => Object.getOwnPropertyDescriptor(type.prototype, name).get;
const parentOf = getterOf(Node, 'parentElement');
const documentOf = getterOf(Node, 'ownerDocument');
const windowOf = getterOf(Document, 'defaultView');
const focusOf = getterOf(Document, 'activeElement');
const sheetsOf = getterOf(Document, 'adoptedStyleSheets');
const viewOf = (node) => windowOf.call(documentOf.call(node));

async function findInPage({ text, move }) {
  globalThis[STATE] ??= {
    text: '',
    matches: [],
    at: -1,
    isCut: false,
    search: null,
    searchedAt: 0,
    marked: new Set(),
  };
  const state = globalThis[STATE];
  const isNew = text !== state.text;
  const isOld = move !== 'leave' && performance.now() - state.searchedAt > FRESH_MS;
  if (isNew || isOld) Object.assign(state, { text, search: null });
  state.search ??= search(state, text); // who moves on meanwhile waits for it, too
  if (!(await state.search) || state.text !== text) return { count: 0, at: 0, isCut: false };

  const { matches, isCut } = state;
  const step = { next: 1, previous: -1 }[move] ?? 0;
  if (matches.length > 0) state.at = (state.at + step + matches.length) % matches.length;
  const match = matches[state.at];
  const isThere = match && boxAround(match); // the page may have dropped it
  if (move === 'leave') leave(state, isThere ? match : null);
  else if (isThere) {
    unmark(state, 'found-text-now');
    mark(state, 'found-text-now', [match]);
    if (isNew || step !== 0) reveal(match.startContainer, () => boxAround(match)); // the user may read elsewhere
  }
  return { count: matches.length, at: state.at + 1, isCut };
}

/** False when it was given up for another text. */
async function search(state, text) {
  const began = performance.now();
  state.searchedAt = Number.POSITIVE_INFINITY; // not yet
  const pattern = patternOf(text);
  const before = state.matches[state.at];
  const matches = [];
  let at = -1;
  let isCut = false;
  let pausedAt = began;
  for (const block of text === '' ? [] : blocksOf(document, new Map())) {
    if (block) {
      const found = matchesIn(block, pattern);
      // The text may have grown by a letter since, or the page has changed: on from the same place.
      const isHere = at < 0 && before && block.pieces.some(({ node }) => node === before.startContainer);
      if (isHere) at = matches.length + found.filter((it) => isBefore(it, before)).length;
      matches.push(...found);
    }
    const now = performance.now();
    isCut = matches.length > MATCH_LIMIT || now - began > TIME_LIMIT_MS;
    if (isCut) break;
    if (now - pausedAt < SLICE_MS) continue;
    await scheduler.postTask(() => {}); // `yield` would come back before main's next wish
    if (state.text !== text) return false;
    pausedAt = performance.now();
  }
  matches.length = Math.min(matches.length, MATCH_LIMIT);
  if (at < 0) at = matches.findIndex(isAheadOfUser);
  at = matches.length === 0 ? -1 : Math.max(at, 0) % matches.length;
  unmark(state, 'found-text');
  unmark(state, 'found-text-now');
  mark(state, 'found-text', matches);
  Object.assign(state, { matches, at, isCut, searchedAt: performance.now() });
  return true;
}

/** What stands in one line unless it is too long, as one text; null now and then, for a pause. */
function* blocksOf(root, boxes) {
  let block = { box: null, text: '', pieces: [] };
  const walker = createTreeWalker.call(document, root, NodeFilter.SHOW_ELEMENT | NodeFilter.SHOW_TEXT);
  while (walker.nextNode()) {
    const node = walker.currentNode;
    if (node.nodeType === Node.TEXT_NODE) {
      const parent = outerOf(node);
      const box = boxOf(parent, boxes);
      if (!box || (parent.localName === 'details' && !parent.open)) continue;
      if (box !== block.box) {
        yield block;
        block = { box, text: '', pieces: [] };
      }
      block.pieces.push({ node, at: block.text.length });
      block.text += node.data;
      continue;
    }
    yield null;
    if (node.localName === 'br' && block.box) block.text += '\n';
    const inner = innerOf(node);
    if (!inner) continue;
    yield block;
    block = { box: null, text: '', pieces: [] };
    yield* blocksOf(inner, boxes);
  }
  yield block;
}

/** The element around whose lines the text stands. Null for what nobody sees. */
function boxOf(element, known) {
  if (known.has(element)) return known.get(element);
  let box = checkVisibility.call(element, { visibilityProperty: true }) ? element : null;
  const parent = parentOf.call(element);
  if (box && parent && /^(inline|contents|ruby)$/.test(getComputedStyle(element).display)) {
    box = boxOf(parent, known) ?? element;
  }
  known.set(element, box);
  return box;
}

/** A frame of another site has its document to itself. */
function innerOf(element) {
  if (isFragment(element.shadowRoot)) return element.shadowRoot;
  return /^i?frame$/.test(element.localName) ? element.contentDocument : null;
}

function outerOf(node) {
  const parent = parentOf.call(node);
  if (parent) return parent;
  const root = getRootNode.call(node);
  return isFragment(root) ? root.host : null;
}

function isFragment(node) {
  return node?.nodeType === Node.DOCUMENT_FRAGMENT_NODE;
}

/** Letters stand for themselves with and without accents, quotes for all of their kind, and a space for any gap. */
function patternOf(text) {
  const alike = new Map([
    ["'", '‘’‚'],
    ['"', '“”„«»'],
  ]);
  const bases = new Map([...alike].flatMap(([quote, others]) => [...others].map((it) => [it, quote])));
  for (let code = 0xc0; code < 0x1f00; code = code === 0x24f ? 0x1e00 : code + 1) {
    const letter = String.fromCharCode(code);
    const [base, mark] = letter.normalize('NFD');
    if (!mark) continue;
    bases.set(letter, base);
    alike.set(base, (alike.get(base) ?? '') + letter);
  }
  const parts = text.normalize('NFC').match(/\s+|./gsu) ?? [];
  const source = parts.map((part) => {
    if (/\s/.test(part)) return '\\s+';
    const base = bases.get(part) ?? part;
    const own = alike.has(base) ? `[${base}${alike.get(base)}]` : base.replace(/[\\^$.*+?()[\]{}|/]/, '\\$&');
    return `${own}[\\u0300-\\u036f\\u00ad\\u200b]*`; // loose accents, and where a word may be split
  });
  return new RegExp(source.join(''), 'giu');
}

function matchesIn({ text, pieces }, pattern) {
  const matches = [];
  let index = 0;
  const placeOf = (offset) => {
    while (index + 1 < pieces.length && pieces[index + 1].at <= offset) index++;
    const { node, at } = pieces[index];
    return [node, Math.min(offset - at, node.length)];
  };
  for (const { index: start, 0: found } of text.matchAll(pattern)) {
    const [startContainer, startOffset] = placeOf(start);
    const [endContainer, last] = placeOf(start + found.length - 1);
    const match = new StaticRange({ startContainer, startOffset, endContainer, endOffset: last + 1 });
    if (boxAround(match)) matches.push(match);
    if (matches.length > MATCH_LIMIT) break;
  }
  return matches;
}

/** Where it lies in its window; null for a text that is not drawn. */
function boxAround(match) {
  const box = rangeOf(match).getBoundingClientRect();
  return box.width > 0 && box.height > 0 ? box : null;
}

/** The page may have shortened the text meanwhile. */
function rangeOf({ startContainer, startOffset, endContainer, endOffset }) {
  const range = new Range();
  range.setStart(startContainer, Math.min(startOffset, startContainer.length));
  range.setEnd(endContainer, Math.min(endOffset, endContainer.length));
  return range;
}

function isBefore({ startContainer: node, startOffset }, other) {
  if (node === other.startContainer) return startOffset < other.startOffset;
  return Boolean(node.compareDocumentPosition(other.startContainer) & Node.DOCUMENT_POSITION_FOLLOWING);
}

function isAheadOfUser(match) {
  return viewOf(match.startContainer) === window && boxAround(match)?.bottom > 0;
}

/** Each document draws its own marks. */
function mark(state, name, matches) {
  for (const [view, ranges] of Map.groupBy(matches, ({ startContainer }) => viewOf(startContainer))) {
    if (!view) continue; // a frame that is gone
    const { highlights } = view.CSS;
    if (!state.marked.has(highlights)) {
      const sheet = new view.CSSStyleSheet();
      sheet.replaceSync(STYLE);
      sheetsOf.call(view.document).push(sheet);
      state.marked.add(highlights);
    }
    highlights.set(name, new view.Highlight(...ranges));
  }
}

function unmark(state, name) {
  for (const highlights of state.marked) highlights.delete(name);
}

/** Brings it to the middle of whatever scrolls around it, unless it is in sight there. */
function reveal(node, findBox) {
  const view = viewOf(node);
  const centre = (scroller, area, scroll) => {
    const box = findBox();
    if (!box) return;
    const isInside = (start, end) => box[start] >= area[start] && box[end] <= area[end];
    const off = (start, end) => (isInside(start, end) ? 0 : (box[start] + box[end] - area[start] - area[end]) / 2);
    const by = { left: off('left', 'right'), top: off('top', 'bottom'), behavior: 'instant' };
    if (by.left || by.top) scroll.call(scroller, by);
  };
  for (let element = outerOf(node); element; element = outerOf(element)) {
    centre(element, getBoundingClientRect.call(element), scrollBy);
  }
  centre(view, { left: 0, top: 0, right: view.innerWidth, bottom: view.innerHeight }, view.scrollBy);
  const frame = view.frameElement;
  if (!frame) return;
  reveal(frame, () => {
    const box = findBox();
    const { left, top } = frame.getBoundingClientRect();
    return box && new DOMRect(left + frame.clientLeft + box.x, top + frame.clientTop + box.y, box.width, box.height);
  });
}

/** The marks go, and the user goes on from the match. */
function leave(state, match) {
  unmark(state, 'found-text');
  unmark(state, 'found-text-now');
  Object.assign(state, { text: '', search: null });
  if (!match) return;
  const view = viewOf(match.startContainer);
  view.focus();
  focusOf.call(view.document)?.blur(); // a field would go on taking the keys
  const selection = getSelection.call(view.document);
  selection.removeAllRanges();
  selection.addRange(rangeOf(match));
}

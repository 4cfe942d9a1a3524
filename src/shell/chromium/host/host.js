// Arranges the views of the window. Everything that decides lives in the main process.
const views = new Map();
const stage = document.getElementById('views');
const dragAreas = document.getElementById('drag-areas');
const pixel = document.getElementById('pixel');
/** To which the user can zoom the window. */
const ZOOMS = [1 / 4, 1 / 3, 1 / 2, 2 / 3, 0.75, 0.8, 0.9, 1, 1.1, 1.25, 1.5, 1.75, 2, 2.5, 3, 4, 5];
let unsent = [];
let userAgent = null; // of every view, where it is not the engine's own
let painters = 0;
let isPainting = false;
let titleBar = null; // its colour, and how much light what lies above it leaves

globalThis.host = {
  isReady: false,
  /** Tells main. Until main listens, reports wait. */
  report(event, ...values) {
    const text = JSON.stringify([event, ...values]);
    if (globalThis.sendReport) globalThis.sendReport(text);
    else unsent.push(text);
  },
  canHoldViews: () => typeof HTMLControlledFrameElement === 'function',
  connect() {
    for (const text of unsent) globalThis.sendReport(text);
    unsent = [];
    return [...sizes(), { width: screen.availWidth, height: screen.availHeight }];
  },

  openWindow(title) {
    document.title = title;
    addEventListener('beforeunload', ask);
  },
  closeWindow() {
    removeEventListener('beforeunload', ask);
  },

  setUserAgent(text) {
    userAgent = text;
  },

  // A view is made under an address of its own, by which main finds its target.
  async addView(id, address, { isForSites, ...options }) {
    const view = makeView(id, options);
    view.src = address;
    stage.append(view);
    if (!isForSites) return;
    await nextLoad(view);
    hideFromSites(view);
    await nextLoad(view);
  },
  /** An unseen view may go on painting, so it is only made transparent. Raising it by its element would reload it. */
  showView(id, isShown, order) {
    const view = views.get(id);
    if (!view) return;
    view.classList.toggle('shown', isShown);
    view.tabIndex = isShown ? 0 : -1;
    view.style.zIndex = isShown ? order : '';
    for (const above of layersOf(id)) Object.assign(above, { hidden: !isShown }).style.zIndex = order;
    if (!isShown && document.fullscreenElement === view) document.exitFullscreen();
    host.report('seen', id, isShown);
  },
  /** The engine draws nothing for a page at rest and slows its timers down. */
  restView(id, isResting) {
    views.get(id)?.classList.toggle('resting', isResting);
  },
  styleView(id, style) {
    Object.assign(views.get(id)?.style ?? {}, style);
  },
  removeView(id) {
    for (const element of [views.get(id), ...layersOf(id)]) element?.remove();
    views.delete(id);
    host.report('seen', id, false);
  },

  /** Where a point of the screen lies in a view. The window's frame is as wide below as at the sides. */
  pointInView(id, { x, y }) {
    const zoom = windowZoom();
    const side = (outerWidth - innerWidth * zoom) / 2;
    const above = outerHeight - innerHeight * zoom - side;
    const { left, top } = views.get(id).getBoundingClientRect();
    return { x: (x - screenX - side) / zoom - left, y: (y - screenY - above) / zoom - top };
  },

  /**
   * Of the engine's three buttons over the upper right corner, which do not grow when the user zooms. There are none in a
   * frame and in full screen.
   */
  buttonsWidth() {
    return matchMedia('(display-mode: unframed)').matches ? 96 / windowZoom() : 0;
  },
  /** The areas by which the user moves the window are in pixels of the view's page, which is so wide. */
  setTitleBar(id, { width, color, light, areas }) {
    const view = views.get(id);
    if (!view) return;
    view.classList.add('title-bar');
    titleBar = { color, light };
    host.colorEdge();
    const scale = view.offsetWidth / width;
    dragAreas.replaceChildren(
      ...areas.map(({ isDragged, ...place }) => {
        const element = document.createElement('i');
        element.className = isDragged ? 'drag' : 'no-drag';
        for (const [name, length] of Object.entries(place)) element.style[name] = `${length * scale}px`;
        return element;
      }),
    );
  },

  /** The window's edge and buttons are the engine's. A box that dims the page has to dim them as well. */
  colorEdge() {
    if (!titleBar?.color) return; // the page has no body yet
    const parts = titleBar.color.match(/[\d.]+/g); // it is opaque
    // The user may have chosen another theme than the system's. Boxes and menus follow the page.
    document.documentElement.style.setProperty('--page-scheme', Math.max(...parts) < 128 ? 'dark' : 'light');
    const light = titleBar.light * (floating.hasBox ? 0.6 : 1);
    const color = parts.map((part) => Math.round(part * light));
    for (const meta of document.querySelectorAll('[name="theme-color"]')) meta.content = `rgb(${color})`;
  },

  async reloadView(id) {
    views.get(id)?.reload();
    await taken(id);
  },
  async stopView(id) {
    views.get(id)?.stop();
    await taken(id);
  },
  async zoomView(id, factor) {
    const view = views.get(id);
    await view?.setZoomMode('per-view'); // otherwise it is the site that is zoomed, in every view
    await view?.setZoom(factor);
  },
  async clearCache(id) {
    await views.get(id).clearData({ since: 0 }, { cache: true });
  },
  async insertCss(id, code) {
    await views.get(id)?.insertCSS({ code });
  },

  /** Draws frame after frame for as long as anybody wants it. */
  keepPainting(isWanted) {
    painters += isWanted ? 1 : -1;
    if (isWanted && !isPainting) paint();
  },
};

function makeView(id, { partition, transparent }) {
  const view = document.createElement('controlledframe');
  view.id = id;
  view.partition = partition;
  view.tabIndex = -1; // said aloud, or the Tab key finds the page in it
  if (transparent) view.allowtransparency = true;
  if (userAgent) view.setUserAgentOverride(userAgent);
  views.set(id, view);
  return view;
}

/** The engine would name this element to sites, beside the browser. To stop that, it loads the page once more. */
function hideFromSites(view) {
  view.setClientHintsUABrandEnabled(false);
}

/** The engine tells only the window's outer width, which has its edges in it, so the nearest step is the true one. */
function windowZoom() {
  const distance = (zoom) => Math.abs(outerWidth / innerWidth / zoom - 1);
  return ZOOMS.reduce((nearest, zoom) => (distance(zoom) < distance(nearest) ? zoom : nearest));
}

/** The boxes and notices above a view. */
function layersOf(id) {
  return stage.querySelectorAll(`[data-view="${id}"]`);
}

function nextLoad(view) {
  return new Promise((resolve) => view.addEventListener('loadstop', resolve, { once: true }));
}

/** The engine takes the commands of a view in order, so once it answers it has taken those before. */
function taken(id) {
  return views.get(id)?.getZoom();
}

/**
 * One pixel changes from frame to frame, too little for anybody to see. It changes once in each: a second time would take
 * the first back, and nothing would be drawn.
 */
function paint() {
  pixel.style.opacity = pixel.style.opacity === '0.01' ? 0.02 : 0.01;
  isPainting = painters > 0;
  if (isPainting) requestAnimationFrame(paint);
}

/** The window's close button becomes a question that main answers. */
function ask(event) {
  event.preventDefault();
}

function sizes() {
  return [
    { width: innerWidth, height: innerHeight },
    { width: outerWidth, height: outerHeight },
  ];
}

// The Tab key leaves a view for the next one. Past the last one it comes to an edge, which leads round to the first.
const [start, end] = document.querySelectorAll('.edge');
addEventListener('focusin', ({ target }) => {
  const shown = [...stage.querySelectorAll('.shown')];
  const next = target === start ? shown.at(-1) : target === end ? shown[0] : views.get(target.id);
  if (next) host.report('reached', next.id);
});
document.addEventListener('visibilitychange', () => document.hidden && host.report('hidden'));
addEventListener('resize', () => host.report('resize', ...sizes()));
matchMedia('(display-mode: fullscreen)').addEventListener('change', ({ matches }) =>
  host.report('fullScreen', matches),
);

// Boxes above a single view. The rest of the window goes on, and so does the user's typing there.
{
  const open = new Map(); // by id, the latest is in front
  const dialogs = new WeakMap();
  let isTaking = false;

  // An alert of a page stays open for as long as somebody refers to it.
  stage.addEventListener('dialog', (event) => {
    event.preventDefault();
    dialogs.set(event.target, event.dialog);
  });

  Object.assign(host, {
    openPageBox(viewId, id, box) {
      const panel = boxPanel(id, box, (button, values) => {
        host.closePageBox(id);
        host.report('pageBoxAnswered', id, { button, values });
      });
      const layer = layerOver(viewId, 'over-view coming');
      const opened = { viewId, layer, panel, focused: panel.first };
      layer.addEventListener('focusin', ({ target }) => {
        opened.focused = target;
        if (!isTaking) host.report('reached', viewId);
      });
      open.set(id, opened);
      panel.appear(layer);
      panel.since = Number.POSITIVE_INFINITY; // nobody can answer it yet
      layer.addEventListener('keydown', (event) => layer.matches('.coming') && event.preventDefault());
      host.report('boxed', viewId, true);
    },
    /** Main has turned the keyboard, so that nothing typed for the box goes elsewhere. */
    showPageBox(id) {
      const coming = open.get(id);
      if (!coming) return;
      coming.panel.since = performance.now();
      coming.layer.classList.remove('coming');
    },
    closePageBox(id) {
      const closed = open.get(id);
      if (!closed) return;
      open.delete(id);
      closed.layer.remove();
      host.report('boxed', closed.viewId, latestOf(closed.viewId) !== undefined);
    },

    answerDialog(viewId, { accept, promptText }) {
      const dialog = dialogs.get(views.get(viewId));
      if (accept) dialog?.ok(promptText);
      else dialog?.cancel();
    },

    /** A line at the lower edge of a view. Shown again, it changes. */
    showNotice(viewId, id, text, button) {
      const layer = stage.querySelector(`.notices[data-view="${viewId}"]`) ?? layerOver(viewId, 'over-view notices');
      const notice = make('div', { id, className: 'notice', role: 'status' }, make('span', {}, text));
      if (button) {
        const onclick = () => host.report('noticePressed', id);
        notice.append(make('button', { type: 'button', className: 'choice', onclick }, button));
      }
      notice.onmousedown = (event) => event.preventDefault(); // the keyboard stays where it is
      const former = document.getElementById(id);
      if (former) former.replaceWith(notice);
      else layer.append(notice);
    },
    closeNotice(id) {
      const notice = document.getElementById(id);
      const layer = notice?.parentElement;
      notice?.remove();
      if (layer?.childElementCount === 0) layer.remove();
    },

    /** Main turns the keyboard to what floats above the whole window, or to the box of this view. */
    takeKeyboard(viewId) {
      isTaking = true;
      (viewId ? latestOf(viewId) : floating)?.focused?.focus();
      isTaking = false;
    },
  });

  /** A layer that lies over the view wherever it goes. */
  function layerOver(viewId, className) {
    const view = views.get(viewId);
    const { zIndex, borderRadius } = view.style;
    const layer = make('div', { className, hidden: !view.classList.contains('shown') });
    layer.dataset.view = viewId;
    view.style.anchorName = `--${viewId}`;
    Object.assign(layer.style, { positionAnchor: `--${viewId}`, zIndex, borderRadius });
    stage.append(layer);
    if (view === document.fullscreenElement) raise(layer);
    return layer;
  }

  /** What has the whole screen lies above all else, except for what comes to the top after it. */
  function raise(layer) {
    layer.popover = 'manual';
    layer.showPopover();
  }

  let full = null;
  // For a view, the engine has no other event.
  document.addEventListener('webkitfullscreenchange', () => {
    const next = document.fullscreenElement;
    if (next === full) return;
    for (const layer of full ? layersOf(full.id) : []) layer.popover = null;
    for (const layer of next ? layersOf(next.id) : []) raise(layer);
    if (full) host.report('viewFullScreen', full.id, false);
    if (next) host.report('viewFullScreen', next.id, true);
    full = next;
  });

  function latestOf(viewId) {
    return [...open.values()].findLast((it) => it.viewId === viewId);
  }
}

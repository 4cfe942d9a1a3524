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
      const { style } = views.get(viewId);
      const panel = boxPanel(id, box, (button, values) => {
        host.closePageBox(id);
        host.report('pageBoxAnswered', id, { button, values });
      });
      const layer = make('div', { className: 'over-view' });
      layer.dataset.view = viewId;
      style.anchorName = `--${viewId}`;
      Object.assign(layer.style, {
        positionAnchor: `--${viewId}`,
        zIndex: style.zIndex,
        borderRadius: style.borderRadius,
      });
      const opened = { viewId, layer, focused: panel.first };
      layer.addEventListener('focusin', ({ target }) => {
        opened.focused = target;
        if (!isTaking) host.report('reached', viewId);
      });
      open.set(id, opened);
      stage.append(layer);
      panel.appear(layer);
      host.report('boxed', viewId, true);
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

    /** Main turns the keyboard to what floats above the whole window, or to the box of this view. */
    takeKeyboard(viewId) {
      isTaking = true;
      (viewId ? latestOf(viewId) : floating)?.focused?.focus();
      isTaking = false;
    },
  });

  function latestOf(viewId) {
    return [...open.values()].findLast((it) => it.viewId === viewId);
  }
}

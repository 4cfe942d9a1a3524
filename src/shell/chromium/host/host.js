// Arranges the views of the window. Everything that decides lives in the main process.
const views = new Map();
const stage = document.getElementById('views');
let unsent = [];

globalThis.host = {
  isReady: false,

  /** Tells main. Until main listens, reports wait. */
  report(event, ...values) {
    const text = JSON.stringify([event, ...values]);
    if (globalThis.sendReport) globalThis.sendReport(text);
    else unsent.push(text);
  },
  connect() {
    for (const text of unsent) globalThis.sendReport(text);
    unsent = [];
  },

  // A view is made under an address of its own, by which main finds its target.
  addView(id, partition, transparent) {
    const view = document.createElement('controlledframe');
    view.partition = partition;
    if (transparent) view.allowTransparency = true;
    view.src = `about:blank#${id}`;
    views.set(id, view);
    stage.append(view);
  },
  styleView(id, style) {
    Object.assign(views.get(id)?.style ?? {}, style);
  },
  removeView(id) {
    views.get(id)?.remove();
    views.delete(id);
  },

  focusView(id) {
    views.get(id)?.focus();
  },
};

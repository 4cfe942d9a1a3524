// A window that a page opens waits until main has made it the page of a view or has refused it.
{
  const windows = new Map();
  let lastId = 0;
  /** Its opener may write a page into it that asks something. Both would wait for the answer, and nobody sees them ask. */
  const cancel = ({ dialog }) => dialog.cancel();

  Object.assign(host, {
    attachWindow(id, viewId, options) {
      const view = makeView(viewId, options);
      view.addEventListener('dialog', cancel);
      stage.append(view);
      windows.get(id).attach(view);
      windows.delete(id);
    },
    /** The page that opened it finds it closed. */
    refuseWindow(id) {
      windows.get(id)?.discard();
      windows.delete(id);
    },
    /** Settles when its first document is there. */
    async settleWindow(viewId) {
      const view = views.get(viewId);
      let hasArrived = false;
      view.addEventListener('loadcommit', ({ isTopLevel, url }) => {
        hasArrived ||= isTopLevel && url !== 'about:blank';
      });
      while (!hasArrived) await nextLoad(view);
    },
    /** Loads that document again, now as the site has asked for it. */
    async releaseWindow(viewId) {
      const view = views.get(viewId);
      view.removeEventListener('dialog', cancel);
      hideFromSites(view);
      await taken(viewId);
    },
  });

  stage.addEventListener('newwindow', (event) => {
    event.preventDefault(); // it waits for main
    windows.set(++lastId, event.window);
    host.report('windowOffered', lastId, event.target.id, event.targetUrl, event.windowOpenDisposition);
  });
  stage.addEventListener('close', ({ target }) => host.report('closing', target.id));
}

// A window that a page opens waits until main has made it the page of a view or has refused it.
{
  const windows = new Map();
  let lastId = 0;

  Object.assign(host, {
    attachWindow(id, viewId, options) {
      const view = makeView(viewId, options);
      stage.append(view);
      windows.get(id).attach(view);
      windows.delete(id);
    },
    /** The page that opened it finds it closed. */
    refuseWindow(id) {
      windows.get(id)?.discard();
      windows.delete(id);
    },
    /** Settles when the first document is there and sites would not hear of this element. */
    async settleWindow(viewId) {
      const view = views.get(viewId);
      let hasArrived = false;
      view.addEventListener('loadcommit', ({ isTopLevel, url }) => {
        hasArrived ||= isTopLevel && url !== 'about:blank';
      });
      while (!hasArrived) await nextLoad(view);
      await hideFromSites(view);
    },
  });

  stage.addEventListener('newwindow', (event) => {
    event.preventDefault(); // it waits for main
    windows.set(++lastId, event.window);
    host.report('windowOffered', lastId, event.target.id, event.targetUrl, event.windowOpenDisposition);
  });
  stage.addEventListener('close', ({ target }) => host.report('closing', target.id));
}

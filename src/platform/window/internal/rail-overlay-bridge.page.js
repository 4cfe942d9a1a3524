// All that the label's page gets of the program: no entry, no app.
shell.expose('railOverlay', {
  listen: (callback) => shell.listen('rail-overlay:update', callback),
  send: (id, action) => shell.send('rail-overlay:event', { id, action }),
  ready: () => shell.send('rail-overlay:ready'),
});

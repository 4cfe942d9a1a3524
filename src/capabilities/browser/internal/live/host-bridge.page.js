// Runs in the page that makes videos for phones, before its own script, with `shell`.
let port = null;
let hear = null;
const outgoing = [];
const incoming = [];

shell.expose('desktop', {
  post(message) {
    if (port) port.post(message);
    else outgoing.push(message);
  },
  listen(listener) {
    hear = listener;
    for (const message of incoming.splice(0)) listener(message);
  },
});

shell.listenForPort('live-view-port', (end) => {
  port = end;
  port.listen((message) => (hear ? hear(message) : incoming.push(message)));
  for (const message of outgoing.splice(0)) port.post(message);
});

// Runs in the user interface's page before any script of the page, with `shell`, the road to main.
// It is read as text and stands alone: the channel names are those of the shared channel contract.
const CHANNELS = {
  call: 'registry:call',
  watch: 'registry:watch',
  unwatch: 'registry:unwatch',
  event: 'registry:event',
  ack: 'registry:ack',
};
const RENDERER_ERROR = 'renderer:error';
const RESERVED_PREFIXES = ['remote-access:', 'registry:'];

const isTestMode = shell.arguments.includes('--zivra-test-mode');
const documentId = crypto.randomUUID();
const streams = new Map();
let nextId = 0;

shell.listen(CHANNELS.event, (event) => {
  const stream = streams.get(event.id);
  if (!stream) return;
  if (stream.pending) stream.pending.push(event);
  else deliver(stream, event);
});

shell.listenForDisconnect(() => {
  for (const stream of [...streams.values()]) {
    if (stream.pending) continue; // it ends with the refusal of its watch
    unwatch(stream); // main has ended the page's own, but not those of an app view
    try {
      deliver(stream, { end: 'closed' });
    } catch (error) {
      reportError(error); // the others still hear
    }
  }
});

function entryClient(target) {
  return {
    call: (name, args) => shell.invoke(CHANNELS.call, { ...target, name, args }),
    watch(name, args, onEvent, onEnd) {
      nextId += 1;
      const id = `${documentId}:${nextId}`;
      // Events that overtake the reply wait here, so that the first value always comes first.
      const stream = { id, viewId: target.viewId, onEvent, onEnd, pending: [] };
      const isOpen = () => streams.get(id) === stream;
      streams.set(id, stream);
      shell.invoke(CHANNELS.watch, { ...target, name, args, id }).then(
        (reply) => {
          if (!isOpen()) return;
          if (!reply.ok) {
            streams.delete(id);
            onEnd(reply.code);
            return;
          }
          const early = stream.pending;
          stream.pending = null;
          const { result: data, sequence, generation } = reply;
          for (const event of [{ id, data, sequence, generation }, ...early]) if (isOpen()) deliver(stream, event);
        },
        () => {
          if (!isOpen()) return;
          streams.delete(id);
          onEnd('internal');
          unwatch(stream);
        },
      );
      return () => {
        if (!isOpen()) return;
        streams.delete(id);
        unwatch(stream);
      };
    },
  };
}

function unwatch({ id, viewId }) {
  ignoreFailure(shell.invoke(CHANNELS.unwatch, { id, viewId }));
}

function deliver(stream, event) {
  const { id, viewId, onEvent, onEnd } = stream;
  if (event.end) {
    streams.delete(id);
    onEnd(event.end);
    return;
  }
  stream.last = event.changes ? event.changes.reduce(changed, stream.last) : event.data;
  try {
    onEvent(stream.last);
  } catch {
    shell.send(RENDERER_ERROR, { message: 'Registry snapshot callback failed.' });
  }
  // Only now, so that main holds the next value until the page is done with this one.
  const { sequence, generation } = event;
  if (sequence !== undefined) ignoreFailure(shell.invoke(CHANNELS.ack, { id, viewId, sequence, generation }));
}

/** The value with one change in it. What is around the change is copied, since the page may hold the last value. */
function changed(value, [[key, ...path], part]) {
  if (key === undefined) return part;
  const copy = Array.isArray(value) ? [...value] : { ...value };
  copy[key] = changed(copy[key], [path, part]);
  return copy;
}

function ignoreFailure(promise) {
  promise.catch(() => {});
}

function isReserved(channel) {
  return !isTestMode || typeof channel !== 'string' || RESERVED_PREFIXES.some((prefix) => channel.startsWith(prefix));
}

shell.expose('platform', entryClient({ bridge: 'platform' }));
shell.expose('cap', { app: (appId) => entryClient({ bridge: 'cap', appId }) });
shell.expose('appClient', {
  view: (viewId) => ({
    cap: entryClient({ bridge: 'cap', viewId }),
    platform: entryClient({ bridge: 'platform', viewId }),
  }),
});
// For test drivers alone: every window of a user refuses every channel.
shell.expose('api', {
  invoke: (channel, ...values) =>
    isReserved(channel) ? Promise.reject(new Error('reserved channel')) : shell.invoke(channel, ...values),
  on(channel, callback) {
    if (isReserved(channel)) throw new Error('reserved channel');
    return shell.listen(channel, callback);
  },
});

addEventListener('error', ({ message, error, filename, lineno, colno }) => {
  shell.send(RENDERER_ERROR, {
    message,
    ...(error instanceof Error && { stack: error.stack }),
    ...(filename && { source: `${filename}:${lineno}:${colno}` }),
  });
});
addEventListener('unhandledrejection', ({ reason }) => {
  const isError = reason instanceof Error;
  shell.send(RENDERER_ERROR, {
    message: isError ? reason.message : String(reason),
    ...(isError && { stack: reason.stack }),
  });
});

// Runs in a sandbox's page before the loader, with `shell`, and keeps the port to main to itself. The app shares this
// world and may change any built-in later. So this script holds on to those that it uses, keeps its state in objects
// without a prototype, and has no loop, spread or `await` that would ask the page.
const { parse, stringify } = JSON;
const PageError = Error;
const PagePromise = Promise;
const later = queueMicrotask;
const report = reportError;

const encode = shell.method(TextEncoder.prototype, 'encode');
const lengthOf = shell.method(Object.getPrototypeOf(Uint8Array.prototype), 'length');
const encoder = new TextEncoder();

const MAX_BYTES = 1024 * 1024;
const MAX_REQUESTS = 16;

let port = null;
let binding = '';
let lastId = 0;
let requestCount = 0;
const requests = { __proto__: null };
const watches = { __proto__: null };
let hearAbort = null;
let isClaimed = false;

let begin;
const initialization = new PagePromise((resolve) => {
  begin = resolve;
});

const stopListening = shell.listenForPort('zivra:sandbox:port', (end, handover) => {
  if (port) return;
  stopListening();
  port = end;
  binding = handover.binding;
  port.listen(receive);
  begin(handover.initialization);
});

function send(message) {
  if (!port) throw new PageError('unavailable');
  const text = stringify({ __proto__: null, ...message, binding });
  // Main ends a sandbox that sends more. A character takes at most three bytes.
  const mayBeTooLong = text.length * 3 > MAX_BYTES;
  if (mayBeTooLong && lengthOf(encode(encoder, text)) > MAX_BYTES) throw new PageError('invalid_args');
  port.post(text);
}

function receive(text) {
  if (typeof text !== 'string') return;
  const message = parse(text);
  if (message.binding !== binding) return;
  if (message.abort) hearAbort?.();
  else if (message.reply) answer(message.id, message.reply);
  else if (message.event) tell(message.event);
}

/** Throws when nothing was sent. */
function request(message, onReply) {
  if (requestCount === MAX_REQUESTS) throw new PageError('rate_limited');
  const id = `${++lastId}`;
  send({ __proto__: null, ...message, id });
  requests[id] = onReply;
  requestCount++;
}

function answer(id, reply) {
  const onReply = requests[id];
  if (!onReply) return;
  delete requests[id];
  requestCount--;
  onReply(reply);
}

function tell(event) {
  const { id, sequence, generation } = event;
  const watch = watches[id];
  if (event.end) delete watches[id];
  watch?.(event);
  acknowledge(id, sequence, generation);
}

/** Main holds the next value of the stream until then. */
function acknowledge(watchId, sequence, generation) {
  if (sequence !== undefined) send({ __proto__: null, kind: 'ack', watchId, sequence, generation });
}

function entryClient(bridge) {
  return {
    call: (name, args = {}) =>
      new PagePromise((resolve) => request({ __proto__: null, kind: 'call', bridge, name, args }, resolve)),
    watch(name, args, onEvent, onEnd) {
      const watchId = `w${++lastId}`;
      let early = { __proto__: null, length: 0 }; // what overtakes the reply waits here
      let isOpen = true;

      const end = (code) => {
        if (!isOpen) return;
        isOpen = false;
        delete watches[watchId];
        guard(onEnd, code);
      };
      const deliver = (event) => {
        if (event.end) end(event.end);
        else if (isOpen) guard(onEvent, event.data);
      };
      watches[watchId] = (event) => {
        if (early) early[early.length++] = event;
        else deliver(event);
      };
      try {
        request({ __proto__: null, kind: 'watch', bridge, name, args: args ?? {}, watchId }, (reply) => {
          if (!isOpen) return;
          if (!reply.ok) {
            end(reply.code);
            return;
          }
          guard(onEvent, reply.result);
          acknowledge(watchId, reply.sequence, reply.generation);
          const waiting = early;
          early = null;
          for (let index = 0; index < waiting.length; index++) deliver(waiting[index]);
        });
      } catch {
        later(() => end('internal'));
      }
      return () => {
        if (!isOpen) return;
        isOpen = false;
        delete watches[watchId];
        if (port) send({ __proto__: null, kind: 'unwatch', watchId });
      };
    },
  };
}

/** The app's own failure stops neither the stream nor the others. */
function guard(listener, value) {
  try {
    listener?.(value);
  } catch (error) {
    report(error);
  }
}

shell.expose('zivra', { cap: entryClient('cap'), platform: entryClient('platform') });
shell.expose('__zivraBootstrap', () => {
  if (isClaimed) throw new PageError('unavailable');
  isClaimed = true;
  return {
    initialization: () => initialization,
    onAbort(listener) {
      hearAbort = listener;
    },
    ready: () => send({ __proto__: null, kind: 'ready' }),
    finish: (result) => send({ __proto__: null, kind: 'finish', result }),
    progress: (progress) => send({ __proto__: null, kind: 'progress', progress }),
    failed: (reason) => send({ __proto__: null, kind: 'failed', reason }),
  };
});

// Runs in the page's own world before any script of the page, and holds on to every built-in that it uses: a page that
// changes `Promise` or `Map.prototype` later breaks only itself. Loops over arrays, spreads of them and `await` would
// go through what the page can change, so there are none here.
// biome-ignore lint/correctness/noUnusedVariables: main calls it with the view's bridge script
function startBridge(limits, bridgeArguments, runScript) {
  const { apply, defineProperty, getOwnPropertyDescriptor, ownKeys } = Reflect;
  const { freeze, isFrozen, keys } = Object;
  const { parse, stringify } = JSON;
  const { isArray } = Array;
  const { isView } = ArrayBuffer;
  const method = (owner, name) => {
    const { value, get } = getOwnPropertyDescriptor(owner, name);
    return (self, ...values) => apply(value ?? get, self, values);
  };
  const PagePromise = Promise;
  const PageError = Error;
  const PageEvent = CustomEvent;
  const Bytes = Uint8Array;
  const Buffer = ArrayBuffer;
  const report = reportError;
  const page = globalThis;
  const copyArray = method(Array.prototype, 'slice');
  const toBase64 = method(Bytes.prototype, 'toBase64');
  const fromBase64 = Bytes.fromBase64;
  const listenTo = method(EventTarget.prototype, 'addEventListener');
  const dispatch = method(EventTarget.prototype, 'dispatchEvent');
  const detailOf = method(PageEvent.prototype, 'detail');

  // Objects without a prototype: nothing of the page is asked when they are read or written.
  const calls = { __proto__: null };
  const ports = { __proto__: null };
  const listeners = { __proto__: null };
  const portListeners = { __proto__: null };
  const disconnectListeners = { __proto__: null };
  let lastId = 0;

  // ---- Messages: JSON values, and beside them what JSON cannot say, with its place: byte arrays, absent arguments

  function pack(values) {
    const apart = { __proto__: null, text: '', values: 0 };
    const text = `${stringify(takeApart(values, '', apart))},[${apart.text}]`;
    if (text.length > limits.text) throw new PageError('the message is too long');
    return text;
  }

  function takeApart(value, path, apart) {
    if (++apart.values > limits.values) throw new PageError('the message has too many values');
    if (typeof value !== 'object' || value === null) return value;
    if (isView(value) || value instanceof Buffer) {
      const view =
        value instanceof Bytes ? value : new Bytes(value.buffer ?? value, value.byteOffset ?? 0, value.byteLength);
      apart.text += `${apart.text && ','}[[${path}],"${toBase64(view)}"]`;
      return null;
    }
    const names = keys(value);
    let copy = value;
    for (let index = 0; index < names.length; index++) {
      const name = names[index];
      const inner = takeApart(value[name], `${path}${path && ','}${stringify(name)}`, apart);
      if (inner === undefined && !path) apart.text += `${apart.text && ','}[[${name}],null]`;
      if (inner === value[name]) continue;
      if (copy === value) copy = isArray(value) ? copyArray(value) : { ...value };
      copy[name] = inner;
    }
    return copy;
  }

  function putTogether(values, apart) {
    for (let index = 0; index < apart.length; index++) {
      const path = apart[index][0];
      let owner = values;
      for (let step = 0; step < path.length - 1; step++) owner = owner[path[step]];
      const content = apart[index][1];
      owner[path[path.length - 1]] = content === null ? undefined : fromBase64(content);
    }
    return values;
  }

  // ---- To main and back

  // Never part of the document, so the page cannot find it. And in a shadow tree, since `window.event` would show it.
  const host = document.createElement('div');
  const node = host.attachShadow({ mode: 'open' });
  const send = (text) => dispatch(node, new PageEvent('up', { __proto__: null, detail: text }));

  listenTo(node, 'down', (event) => {
    const message = parse(detailOf(event));
    const kind = message[0];
    const target = message[1];
    if (kind === 'disconnected') disconnect();
    else if (kind === 'refusal') refuse(target);
    else if (kind === 'port-closed') dropPort(target);
    else {
      const values = putTogether(message[2], message[3]);
      if (kind === 'reply') answer(target, values[0]);
      else if (kind === 'message') tell(listeners[target], values);
      else if (kind === 'port') takePort(target, message[4], values);
      else tell(ports[target]?.message, values);
    }
  });

  function answer(id, value) {
    const call = calls[id];
    delete calls[id];
    call?.resolve(value);
  }

  function refuse(id) {
    const call = calls[id];
    delete calls[id];
    call?.reject(new PageError('request failed'));
  }

  function disconnect() {
    const callIds = keys(calls);
    for (let index = 0; index < callIds.length; index++) refuse(callIds[index]);
    const portIds = keys(ports);
    for (let index = 0; index < portIds.length; index++) dropPort(portIds[index]);
    tell(disconnectListeners.all, []);
  }

  function tell(entries, values) {
    for (let index = 0; index < (entries?.length ?? 0); index++) {
      try {
        apply(entries[index].listener, undefined, values);
      } catch (error) {
        report(error);
      }
    }
  }

  function add(registry, channel, listener) {
    const entry = { __proto__: null, listener };
    const before = registry[channel] ?? { __proto__: null, length: 0 };
    registry[channel] = copyWithout(before, null, entry);
    return () => {
      registry[channel] = copyWithout(registry[channel], entry, null);
    };
  }

  /** A new list each time: one that is being told goes on unchanged. */
  function copyWithout(entries, left, added) {
    const copy = { __proto__: null, length: 0 };
    for (let index = 0; index < entries.length; index++) {
      if (entries[index] !== left) copy[copy.length++] = entries[index];
    }
    if (added) copy[copy.length++] = added;
    return copy;
  }

  /** No `MessagePort`: while the script hands a message on, the page would find the port in `event`. */
  function takePort(channel, id, values) {
    const port = { __proto__: null };
    ports[id] = port;
    const end = {
      __proto__: null,
      post(message) {
        const text = `["port-message",${id},${pack([message])}]`;
        if (ports[id]) send(text);
      },
      listen: (listener) => add(port, 'message', listener),
      listenForClose: (listener) => add(port, 'close', listener),
      close() {
        if (!ports[id]) return;
        delete ports[id];
        send(`["port-closed",${id}]`);
      },
    };
    freezeAll(end);
    const all = { __proto__: null, length: values.length + 1, 0: end };
    for (let index = 0; index < values.length; index++) all[index + 1] = values[index];
    tell(portListeners[channel], all);
  }

  function dropPort(id) {
    const port = ports[id];
    delete ports[id];
    tell(port?.close, []);
  }

  function freezeAll(value) {
    if ((typeof value !== 'object' && typeof value !== 'function') || value === null || isFrozen(value)) return;
    freeze(value);
    const names = ownKeys(value);
    for (let index = 0; index < names.length; index++) {
      freezeAll(getOwnPropertyDescriptor(value, names[index]).value);
    }
  }

  const shell = {
    arguments: bridgeArguments,
    invoke: (channel, ...values) =>
      new PagePromise((resolve, reject) => {
        const text = pack(values);
        const id = ++lastId;
        calls[id] = { __proto__: null, resolve, reject };
        send(`["call",${id},${stringify(`${channel}`)},${text}]`);
      }),
    send: (channel, ...values) => void send(`["message",${stringify(`${channel}`)},${pack(values)}]`),
    listen: (channel, listener) => add(listeners, channel, listener),
    listenForPort: (channel, listener) => add(portListeners, channel, listener),
    listenForDisconnect: (listener) => add(disconnectListeners, 'all', listener),
    expose(name, api) {
      freezeAll(api);
      defineProperty(page, name, { __proto__: null, value: api, enumerable: true });
    },
    method,
  };
  freezeAll(shell);
  dispatchEvent(new MouseEvent('shell-bridge', { relatedTarget: host }));
  runScript(shell);
}

/*
 * Exercises a DesktopDispatcher end to end against two in-memory registries, one for each bridge,
 * with the access rules, the confirmation dialog and the warnings replaced by small fakes. The
 * fakes read module variables when they are called, so a test can change the level, the default
 * connection or the user's answer while a call or stream is running. Single calls go through
 * `call` and are judged by their reply; streams go through `watch` and `acknowledge` and are
 * judged by the events their send callback collects. Entries have to be registered before they are
 * called, and timers have to be mocked before the code under test starts them.
 */
import assert from 'node:assert/strict';
import { beforeEach, mock, test } from 'node:test';
import Type from 'typebox';
import type { StreamEvent } from '../../../../shared/bridge/messages.ts';
import { diskState } from '../../../db/index.ts';
import { type Entry, type EntryCaller, EntryError, EntryRegistry, type Invocation } from '../../../registry/index.ts';
import type { AccessPrompt } from './admission.ts';
import { DesktopDispatcher } from './desktop-dispatcher.ts';

/**
 * Makes an unknown property a schema violation, which is why the extra `more: 1` in the first test
 * is answered with `invalid_args`.
 */
const closed = { additionalProperties: false };
const Args = Type.Object({ text: Type.Optional(Type.String()) }, closed);
const Result = Type.Object({ text: Type.String() }, closed);
const base = { owner: 'test', args: Args, result: Result };

let platform: EntryRegistry;
let cap: EntryRegistry;
let dispatcher: DesktopDispatcher;
let level: 'off' | 'ask' | 'allow';
let connection: { id: string; name: string } | null;
let accessChanged: () => void;
/**
 * Counts calls of `access.check`, so that a test can tell a look at the caller from a look at the
 * access level.
 */
let levelReads: number;
let prompts: AccessPrompt[];
let answer: Promise<boolean>;
let warnings: string[];

beforeEach(() => {
  // Puts real timers back after a test that mocked them. Without it the next `mock.timers.enable`
  // would throw, and tests that don't mock would wait on a clock that nobody moves.
  mock.timers.reset();
  platform = new EntryRegistry();
  cap = new EntryRegistry();
  level = 'allow';
  connection = { id: 'notes:main', name: 'Main' };
  prompts = [];
  answer = Promise.resolve(true);
  warnings = [];
  levelReads = 0;
  dispatcher = new DesktopDispatcher({
    platform,
    cap,
    access: {
      check: () => {
        levelReads += 1;
        return level;
      },
      available: (appId) => appId !== 'gone',
      // Read at call time, so assigning `connection` in the middle of a call changes the default
      // without any notice to the dispatcher.
      resolveConnection: () => connection as never,
      appName: (appId) => appId.toUpperCase(),
      actionLabel: () => 'Read notes',
      connectionName: (id: string) => id,
      // Keeps one listener only: a second subscription would replace the first, and `setLevel`
      // would then reach just the later one.
      onChange(listener) {
        accessChanged = listener;
        return () => {};
      },
    },
    // Returns whatever promise `answer` holds when the question is put, so a test has to set it
    // before the call reaches that point.
    confirm: (prompt) => {
      prompts.push(prompt);
      return answer;
    },
    warn: (text) => warnings.push(text),
  });
});

/**
 * The level changes before the listener runs, so a listener that checks again sees the new value.
 * Assigning `level` directly changes it silently, which tests use for their starting state.
 */
const setLevel = (to: typeof level) => {
  level = to;
  accessChanged();
};
/**
 * `rest` is spread last, so it can add `access` or `sandbox` and also override the defaults. The
 * `never[]` parameters let handlers with any argument types pass without a cast at each use.
 */
const read = (name: string, handler: (...values: never[]) => unknown, rest: object = {}) =>
  ({ ...base, name, kind: 'read', read: handler, ...rest }) as Entry;
/**
 * A caller that `isSandboxed` accepts, so size limits and stream budgets apply to it. Tests
 * override `isLive` or add `platformScope` through `rest`.
 */
const view = (rest: object = {}): EntryCaller => ({
  kind: 'app-view',
  appId: 'app',
  definitionRevision: 'r',
  isLive: () => true,
  ...rest,
});
/**
 * Names no connection, so the call's resource takes the one from `resolveConnection`, here
 * `notes:main`.
 */
const access = { access: { action: 'notes.read' } };

test('a call runs the handler with checked arguments and answers with a checked result', async () => {
  const callers: EntryCaller[] = [];
  platform.register([
    read('a.echo', ({ text = 'none' }: { text?: string }, caller: EntryCaller) => {
      callers.push(caller);
      return { text };
    }),
    read('a.wrong', () => ({ text: 1 })),
    read('a.refuses', () => {
      throw new EntryError('rate_limited', 'Wait a little.');
    }),
    read('a.breaks', () => {
      throw new TypeError('secret');
    }),
  ]);
  const call = (name: string, args?: Record<string, unknown>) =>
    dispatcher.call({ bridge: 'platform', name, appId: 'app', ...(args && { args }) });
  assert.deepEqual(await call('a.echo'), { ok: true, result: { text: 'none' } });
  // The `appId` in a platform request doesn't reach the handler: the caller arrives as the plain
  // UI with a null app.
  assert.deepEqual(callers, [{ kind: 'ui', appId: null }]);
  assert.deepEqual(await call('a.echo', { text: 'x', more: 1 }), { ok: false, code: 'invalid_args' });
  assert.deepEqual(await call('a.missing'), { ok: false, code: 'not_found' });
  assert.deepEqual(await call('a.wrong'), { ok: false, code: 'internal' });
  assert.deepEqual(await call('a.refuses'), { ok: false, code: 'rate_limited', message: 'Wait a little.' });
  assert.deepEqual(await call('a.breaks'), { ok: false, code: 'internal' });
  // A deliberate EntryError reaches the caller with its message and isn't warned about. An
  // unexpected error leaves only its kind in the log, so the text `secret` shows up neither in the
  // reply nor in the warnings.
  assert.deepEqual(warnings, ['a.wrong: result does not match its schema', 'a.breaks failed (TypeError)']);
});

test('the user hears for a while that a full disk has refused a call', async () => {
  // Mocked before the first failure, because a timer started on the real clock would not move with
  // `tick`.
  mock.timers.enable({ apis: ['setTimeout'] });
  const full = () => {
    throw Object.assign(new Error('database or disk is full'), { code: 'SQLITE_FULL' });
  };
  platform.register([read('a.saves', full)]);
  // `beforeEach` doesn't reset the disk state, so the expected counts are relative to the value
  // found here: `lost + 1`, then `lost + 2`.
  const { lost } = diskState();
  for (const count of [1, 2]) {
    assert.deepEqual(await dispatcher.call({ bridge: 'platform', name: 'a.saves' }), { ok: false, code: 'internal' });
    assert.deepEqual(diskState(), { isFull: true, lost: lost + count });
  }
  mock.timers.tick(12_000);
  assert.equal(diskState().isFull, false);
});

test('a bound caller reaches only what admits its kind, with results of at most 8 MiB', async () => {
  // The text alone is exactly 8 MiB. As JSON, `{"text":""}` adds 11 bytes, so the result is just
  // over the limit: the app view gets `internal`, while the unbound UI caller gets the same value
  // without trouble.
  const big = 'x'.repeat(8 * 1024 * 1024);
  platform.register([
    read('a.closed', () => ({ text: '' })),
    read('a.open', () => ({ text: big }), { sandbox: ['app-view'] }),
  ]);
  const code = async (name: string, caller?: EntryCaller) => {
    const reply = await dispatcher.call({ bridge: 'platform', name }, undefined, undefined, caller);
    return reply.ok ? 'ok' : reply.code;
  };
  assert.equal(await code('a.closed', view()), 'unauthorized');
  // An entry without `sandbox` is closed to an app view unless the caller's own `platformScope`
  // lists its name.
  assert.equal(await code('a.closed', view({ platformScope: ['a.closed'] })), 'ok');
  assert.equal(await code('a.open', view()), 'internal');
  assert.equal(await code('a.open'), 'ok');
  // Liveness comes before the result: the oversized value would give `internal`, yet a dead caller
  // is answered `unauthorized`.
  assert.equal(await code('a.open', view({ isLive: () => false })), 'unauthorized');
});

const admissions: { name: string; level: typeof level; allowed?: boolean; appId?: string; outcome: string }[] = [
  { name: 'allow', level: 'allow', outcome: 'ok' },
  { name: 'off', level: 'off', outcome: 'unauthorized' },
  { name: 'ask, allowed', level: 'ask', allowed: true, outcome: 'ok' },
  { name: 'ask, denied', level: 'ask', allowed: false, outcome: 'denied' },
  { name: 'no app', level: 'ask', appId: '', outcome: 'unauthorized' },
];
// The defaults apply only to undefined, so the empty `appId` of the `no app` case stays empty.
for (const { name, allowed = true, appId = 'app', outcome, ...rest } of admissions) {
  test(`a capability at ${name} gives ${outcome}`, async () => {
    cap.register([read('notes.read', () => ({ text: '' }), access), read('notes.phone', () => ({ text: '' }))]);
    level = rest.level;
    answer = Promise.resolve(allowed);
    const reply = await dispatcher.call({ bridge: 'cap', name: 'notes.read', appId });
    assert.equal(reply.ok ? 'ok' : reply.code, outcome);
    // The user is asked only at level `ask` and with an app to name. `allow` and `off` are settled
    // without a question.
    assert.equal(prompts.length, level === 'ask' && appId ? 1 : 0);
    // An entry that declares no `access` looks on this bridge as if it didn't exist, at each of
    // the levels, and doesn't add a prompt.
    assert.deepEqual(await dispatcher.call({ bridge: 'cap', name: 'notes.phone', appId }), {
      ok: false,
      code: 'not_found',
    });
  });
}

const revocations: { name: string; cause(entry: Entry, handle: { unregister(): void }): void }[] = [
  {
    name: 'a lower level',
    // The level is back at `allow` when the assertions run. A check that looked only at the
    // current level would find nothing wrong, so the call has to be ended at the moment of the
    // change.
    cause() {
      setLevel('ask');
      setLevel('allow');
    },
  },
  {
    name: 'another entry of that name',
    // The copy has the same name and the same handler but is another object, so comparing names
    // would not notice the exchange.
    cause(entry, handle) {
      handle.unregister();
      cap.register([{ ...entry }]);
    },
  },
];
for (const { name, cause } of revocations) {
  test(`${name} ends the authority of a running call for good, and the handler hears of it`, async () => {
    // Resolved by the handler itself, so the cause strikes a call that is running and not one
    // still being admitted.
    const started = Promise.withResolvers<Invocation>();
    const handler = (_args: unknown, _caller: unknown, invocation: Invocation) => {
      started.resolve(invocation);
      // Never settles, so the reply awaited below can come only from the loss of authority.
      return new Promise(() => {});
    };
    const entry = read('notes.read', handler, access);
    const handle = cap.register([entry]);
    const reply = dispatcher.call({ bridge: 'cap', name: 'notes.read', appId: 'app' });
    const invocation = await started.promise;
    assert.deepEqual(invocation.resource, { action: 'notes.read', connectionId: 'notes:main' });
    cause(entry, handle);
    // Checked before anything is awaited: the signal has to be aborted within the same turn as the
    // cause.
    assert.ok(invocation.signal.aborted && !invocation.isLive());
    assert.deepEqual(await reply, { ok: false, code: 'unauthorized' });
  });
}

test('a call ends soon after its caller, though nothing reports it and the level is not read all the time', async () => {
  mock.timers.enable({ apis: ['setInterval'] });
  cap.register([read('notes.read', () => new Promise(() => {}), { ...access, sandbox: ['app-view'] })]);
  let isOpen = true;
  const caller = view({ isLive: () => isOpen });
  const reply = dispatcher.call({ bridge: 'cap', name: 'notes.read' }, undefined, undefined, caller);
  // `setImmediate` isn't mocked. Waiting for it lets the pending promise steps finish, so the
  // reads made during admission are already in `before`.
  await new Promise(setImmediate);
  const before = levelReads;
  mock.timers.tick(1_000);
  assert.equal(levelReads, before);
  isOpen = false;
  // Nothing announces that the caller is gone; a mocked interval has to notice it within 25 ms.
  // The full second before that shows that this polling doesn't call `access.check`.
  mock.timers.tick(25);
  assert.deepEqual(await reply, { ok: false, code: 'unauthorized' });
});

test('consent ends with the question when access is taken away meanwhile', async () => {
  cap.register([read('notes.read', () => ({ text: '' }), access)]);
  level = 'ask';
  // The question is never answered, so only the change to `off` can settle the reply.
  answer = new Promise(() => {});
  const reply = dispatcher.call({ bridge: 'cap', name: 'notes.read', appId: 'app' });
  await new Promise(setImmediate);
  assert.equal(prompts[0]?.appName, 'APP');
  setLevel('off');
  assert.deepEqual(await reply, { ok: false, code: 'unauthorized' });
});

test('another default connection is not what the user allowed', async () => {
  cap.register([read('notes.read', () => ({ text: '' }), access)]);
  level = 'ask';
  // The default connection changes while the question is open, and no access change is reported.
  // The consent was given for `notes:main`, so it must not carry over to `notes:other`.
  answer = new Promise((resolve) =>
    setImmediate(() => {
      connection = { id: 'notes:other', name: 'Other' };
      resolve(true);
    }),
  );
  const reply = await dispatcher.call({ bridge: 'cap', name: 'notes.read', appId: 'app' });
  assert.deepEqual(reply, { ok: false, code: 'unauthorized' });
});

// ---- Streams

type Emit = (value: unknown) => void;

/**
 * `opened.emit` does nothing until the dispatcher opens the entry and hands over the real
 * function. Tests therefore emit through `opened` after `watch`, and read `closes` to see that the
 * source was released exactly once.
 */
function source(name: string, rest: object = {}) {
  const opened = { emit: (() => {}) as Emit, closes: 0 };
  const entry = {
    ...base,
    name,
    kind: 'subscribe',
    open(_args: unknown, _caller: unknown, emit: Emit) {
      opened.emit = emit;
      return {
        initial: { text: '1' },
        close: () => {
          opened.closes += 1;
        },
      };
    },
    ...rest,
  } as Entry;
  return { opened, entry };
}

test('a slow reader gets the newest value after its acknowledgement, and none in between', async () => {
  const { opened, entry } = source('a.values', { delivery: 'latest' });
  platform.register([entry]);
  const events: StreamEvent[] = [];
  const watch = { bridge: 'platform', name: 'a.values', id: 'w' } as const;
  const reply = await dispatcher.watch(7, watch, (event) => events.push(event));
  assert.deepEqual(reply, { ok: true, result: { text: '1' }, sequence: 1, generation: 0 });
  const made: string[] = [];
  for (const text of ['2', '3', '4']) {
    // The initial value is still unacknowledged, so each function is only held, and each replaces
    // the one before. None of them runs yet.
    opened.emit(() => {
      made.push(text);
      return { text };
    });
  }
  // Null means there is nothing to send. It leaves the held function in place, so `4` still goes
  // out later.
  opened.emit(null);
  // Generation 5 isn't the stream's generation 0, so this acknowledgement is ignored and the
  // stream keeps waiting.
  dispatcher.acknowledge(7, 'w', 1, 5);
  assert.deepEqual([events, made], [[], []]);
  dispatcher.acknowledge(7, 'w', 1, 0);
  assert.deepEqual(events, [{ id: 'w', data: { text: '4' }, sequence: 2, generation: 0 }]);
  assert.deepEqual(made, ['4']); // the others were never needed

  // Ends the stream without an event and raises the owner's generation from 0 to 1. The later `5`
  // is dropped, and the same id can be watched again.
  dispatcher.closeOwner(7);
  opened.emit({ text: '5' });
  assert.equal(events.length, 1);
  assert.equal(opened.closes, 1);
  const again = await dispatcher.watch(7, watch, () => {});
  assert.equal(again.ok && again.generation, 1);
});

test('of a value whose changes are sent, all that is new is checked', async () => {
  const item = { text: '1' };
  const wrong: { name: string; list: unknown[] }[] = [
    { name: 'a new member', list: [item, { text: 2 }] },
    { name: 'a changed member', list: [{ text: 2 }] },
    { name: 'a member that is no object', list: [item, item, null] },
  ];
  for (const { name, list } of wrong) {
    const initial = { list: [item] };
    const result = Type.Object({ list: Type.Array(Result) }, closed);
    // `opened` is declared further down, which works because this function first runs inside
    // `watch`, after that declaration.
    const open = (_args: unknown, _caller: unknown, emit: Emit) => {
      opened.emit = emit;
      return { initial, close() {} };
    };
    const { opened, entry } = source('a.list', { delivery: 'latest', changesOnly: true, result, open });
    const handle = platform.register([entry]);
    const events: StreamEvent[] = [];
    await dispatcher.watch(7, { bridge: 'platform', name: 'a.list', id: 'w' }, (event) => events.push(event));
    dispatcher.acknowledge(7, 'w', 1, 0);
    opened.emit({ list: [item, item] });
    dispatcher.acknowledge(7, 'w', 2, 0);
    opened.emit({ list });
    // The reader already has member 0, so only the path to member 1 and its value are sent. The
    // faulty list that follows is reported as an end, never as changes.
    const changes = [[['list', '1'], item]];
    assert.deepEqual(
      events,
      [
        { id: 'w', changes, sequence: 2, generation: 0 },
        { id: 'w', end: 'internal' },
      ],
      name,
    );
    // The next round registers `a.list` again, so the name has to be free.
    handle.unregister();
  }
});

test('a reader that never acknowledges is let go after 30 s', async () => {
  mock.timers.enable({ apis: ['setTimeout'] });
  const { opened, entry } = source('a.values', { delivery: 'latest' });
  platform.register([entry]);
  const events: StreamEvent[] = [];
  await dispatcher.watch(7, { bridge: 'platform', name: 'a.values', id: 'w' }, (event) => events.push(event));
  // The timer starts with the initial value, not with the first emitted one. At 29,999 ms the
  // source is still open; one more millisecond ends the stream.
  mock.timers.tick(29_999);
  assert.equal(opened.closes, 0);
  mock.timers.tick(1);
  assert.deepEqual(events, [{ id: 'w', end: 'closed' }]);
});

test('a stream ends with its reason, and its source is closed once', async () => {
  const ends: { end: string; cause(opened: { emit: Emit }, unregister: () => void): void }[] = [
    { end: 'internal', cause: ({ emit }) => emit({ text: 1 }) },
    { end: 'access', cause: () => setLevel('off') },
    { end: 'unregistered', cause: (_opened, unregister) => unregister() },
    { end: 'closed', cause: ({ emit }) => emit({ text: 'x'.repeat(8 * 1024 * 1024) }) },
  ];
  for (const { end, cause } of ends) {
    level = 'allow';
    const { opened, entry } = source('notes.watch', { ...access, delivery: 'latest', sandbox: ['app-view'] });
    const handle = cap.register([entry]);
    const events: StreamEvent[] = [];
    const watch = { bridge: 'cap', name: 'notes.watch', id: 'w' } as const;
    await dispatcher.watch(-1, watch, (event) => events.push(event), { caller: view() });
    // Lowering to `ask` doesn't end an open stream. Otherwise each case would report `access` in
    // place of its own reason.
    setLevel('ask');
    cause(opened, () => handle.unregister());
    // Emitted after the end, so it must produce neither an event nor a second close.
    opened.emit({ text: 'late' });
    assert.deepEqual([events, opened.closes], [[{ id: 'w', end }], 1], end);
    handle.unregister();
  }
});

test('a value that cannot be carried to its reader ends the stream, at once or when its turn comes', async () => {
  for (const delivery of [undefined, 'latest'] as const) {
    const { opened, entry } = source('notes.large', { ...access, ...(delivery && { delivery }) });
    const handle = cap.register([entry]);
    const events: StreamEvent[] = [];
    const send = (event: StreamEvent) => {
      // Only data events fail, so the end event can still be delivered through the same callback.
      if ('data' in event) throw new RangeError('too long');
      events.push(event);
    };
    await dispatcher.watch(7, { bridge: 'cap', name: 'notes.large', appId: 'notes', id: 'w' }, send);
    opened.emit({ text: '2' });
    // Matters only for `latest`: there the value was held, and this acknowledgement sends it and
    // triggers the failure. The plain stream has already failed at `emit`.
    dispatcher.acknowledge(7, 'w', 1, 0);
    assert.deepEqual([events, opened.closes], [[{ id: 'w', end: 'internal' }], 1]);
    handle.unregister();
  }
});

test('what fails for one stream ends it, and neither its source nor another stream suffers', async () => {
  let isGone = false;
  const connectionOf = () => {
    // Makes resolving the first stream's connection fail during the access change. The second
    // stream must still be ended after it.
    if (isGone) throw new EntryError('not_found');
    return 'notes:main';
  };
  const first = source('notes.first', { access: { action: 'notes.read', connection: connectionOf } });
  const second = source('notes.second', access);
  const third = source('notes.third', access);
  cap.register([first.entry, second.entry, third.entry]);
  const events: StreamEvent[] = [];
  for (const id of ['first', 'second', 'third']) {
    await dispatcher.watch(7, { bridge: 'cap', name: `notes.${id}`, appId: 'app', id }, (event) => events.push(event));
  }
  // The error stays inside the dispatcher. If `emit` passed it on, it would be thrown here, in the
  // source's own code.
  third.opened.emit(() => {
    throw new TypeError('secret');
  });
  assert.deepEqual(warnings, ['notes.third: event failed (TypeError)']);
  isGone = true;
  setLevel('off');
  assert.deepEqual(events, [
    { id: 'third', end: 'internal' },
    { id: 'first', end: 'access' },
    { id: 'second', end: 'access' },
  ]);
});

test('what cannot be watched is refused and leaves no stream', async () => {
  const plain = source('a.plain', { sandbox: ['app-view'] });
  const latest = source('a.latest', { delivery: 'latest' });
  platform.register([plain.entry, latest.entry, read('a.read', () => ({ text: '' }))]);
  const watch = async (name: string, id: string, caller?: EntryCaller) => {
    const reply = await dispatcher.watch(7, { bridge: 'platform', name, id }, () => {}, caller && { caller });
    return reply.ok ? 'ok' : reply.code;
  };
  assert.equal(await watch('a.read', 'r'), 'not_found');
  // The entry admits app views, but it isn't a `latest` stream, and a sandboxed caller is refused
  // one that needs no acknowledgements.
  assert.equal(await watch('a.plain', 'p', view()), 'unauthorized');
  assert.equal(await watch('a.plain', 'p'), 'ok');
  assert.equal(await watch('a.plain', 'p'), 'invalid_args');
  // The open `p` stream isn't `latest` and takes no place, so `l0` to `l15` all fit and `l16` is
  // the seventeenth.
  for (let count = 0; count < 16; count++) assert.equal(await watch('a.latest', `l${count}`), 'ok');
  assert.equal(await watch('a.latest', 'l16'), 'rate_limited');
});

test('a source that refuses or ends while it opens leaves no stream, and its early values come first', async () => {
  // One behaviour for each opening, taken in order: refuse, emit a value that breaks the schema,
  // emit a good value. All three use the same id, so each failure has to free it for the next.
  const opens: ((emit: Emit) => void)[] = [
    () => {
      throw new EntryError('unavailable', 'Try again later.');
    },
    (emit) => emit({ text: 1 }),
    (emit) => emit({ text: 'early' }),
  ];
  let closes = 0;
  const open = (_args: unknown, _caller: unknown, emit: Emit) => {
    opens.shift()?.(emit);
    return { initial: { text: '1' }, close: () => void closes++ };
  };
  platform.register([{ ...base, name: 'a.values', kind: 'subscribe', open } as Entry]);
  const events: StreamEvent[] = [];
  const watch = () => dispatcher.watch(7, { bridge: 'platform', name: 'a.values', id: 'w' }, (it) => events.push(it));
  assert.deepEqual(await watch(), { ok: false, code: 'unavailable', message: 'Try again later.' });
  assert.deepEqual(await watch(), { ok: false, code: 'internal' });
  // Only the second opening has returned a source so far. Its stream ended before that source was
  // known, and it is still closed once.
  assert.equal(closes, 1);
  assert.deepEqual(await watch(), { ok: true, result: { text: '1' } });
  assert.deepEqual(events, [
    { id: 'w', end: 'internal' },
    { id: 'w', data: { text: 'early' } },
  ]);
});

test('an app view holds at most 32 MiB of unread values', async () => {
  // The 11 bytes of JSON around the text are subtracted, so each value is exactly 8 MiB, the
  // largest allowed. A stream reserves twice that, 16 MiB: two fill the 32 MiB and a third would
  // need 48.
  const text = 'x'.repeat(8 * 1024 * 1024 - '{"text":""}'.length);
  const emits: Emit[] = [];
  const open = (_args: unknown, _caller: unknown, emit: Emit) => {
    emits.push(emit);
    return { initial: { text }, close() {} };
  };
  const rest = { kind: 'subscribe', delivery: 'latest', sandbox: ['app-view'], open };
  platform.register([{ ...base, name: 'a.large', ...rest } as Entry]);
  const watch = async (id: string) => {
    const reply = await dispatcher.watch(-1, { bridge: 'platform', name: 'a.large', id }, () => {}, { caller: view() });
    return reply.ok;
  };
  // Each counts twice: one value on its way and one held back.
  assert.deepEqual([await watch('a'), await watch('b'), await watch('c')], [true, true, false]);
  // Held back, since the initial value is still unread. The reservation stays at 16 MiB because it
  // is the larger of the old and the new need, not their sum.
  emits[0]!({ text });
  dispatcher.acknowledge(-1, 'a', 1, 0); // what was held back has had its share already
  // The acknowledgement set the share of `a` to 0, so `b` and `c` together come to exactly 32 MiB.
  // The refused attempt left no stream behind, so the id is free.
  assert.equal(await watch('c'), true);
});

test('giving up a watch closes the question it waits for', async () => {
  const { entry } = source('notes.watch', { ...access, delivery: 'latest' });
  cap.register([entry]);
  level = 'ask';
  let signal: AbortSignal | undefined;
  // Given to `watch` for this stream in place of the dispatcher's own dialog. It answers false
  // once the signal aborts, as a closed question would.
  const confirm = (_prompt: AccessPrompt, given: AbortSignal) => {
    signal = given;
    return new Promise<boolean>((resolve) => given.addEventListener('abort', () => resolve(false)));
  };
  const caller: EntryCaller = { kind: 'ui', appId: 'app' };
  const watch = { bridge: 'cap', name: 'notes.watch', appId: 'app', id: 'w' } as const;
  const reply = dispatcher.watch(7, watch, () => {}, { caller, confirm });
  // Gives admission time to put the question; before that `signal` is still undefined.
  await new Promise(setImmediate);
  dispatcher.unwatch(7, 'w');
  assert.ok(signal?.aborted);
  // The aborted question answers false, yet the reply is `unavailable` and not `denied`, because
  // the watcher gave up and the user refused nothing.
  assert.deepEqual(await reply, { ok: false, code: 'unavailable' });
});

/*
 * Feeds protocol events to a `SessionRegistry` on an in-memory page and checks what it then knows
 * and which commands it has sent. The helpers at the top build the events, and `openRegistry`
 * gives the registry with one function to tell it events and one to read the commands. The tests
 * cover the contexts of frames, the frames of other sites with their sessions, and the switching
 * off at the end.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { createMemoryShell } from '../../../../shell/memory/index.ts';
import { SessionRegistry } from './sessions.ts';
import { acquireDebugger, type ProtocolRecord } from './transport.ts';

/**
 * `sessionId` is the session that reports the event, and it is left out for the page's own.
 */
type Event = [method: string, params: ProtocolRecord, sessionId?: string];

/**
 * `within` is the session that reports the new one, which makes it the parent. The target id
 * serves as the id of the frame.
 */
const attached = (sessionId: string, within?: string): Event => [
  'Target.attachedToTarget',
  {
    sessionId,
    targetInfo: { type: 'iframe', targetId: `frame of ${sessionId}`, url: `https://${sessionId}.example/` },
  },
  within,
];
const detached = (sessionId: string): Event => ['Target.detachedFromTarget', { sessionId }];
/**
 * The engine numbers contexts per process, so the same `id` may come from two sessions.
 * `isDefault` is false for an isolated world.
 */
const created = (id: number, frameId: string, sessionId?: string, isDefault = true): Event => [
  'Runtime.executionContextCreated',
  { context: { id, auxData: { frameId, isDefault } } },
  sessionId,
];
const destroyed = (executionContextId: number, sessionId?: string): Event => [
  'Runtime.executionContextDestroyed',
  { executionContextId },
  sessionId,
];
const cleared = (sessionId?: string): Event => ['Runtime.executionContextsCleared', {}, sessionId];

/** On a page that does not give the tree of its frames. */
async function openRegistry() {
  // With the frame tree refused, the registry can learn of frames from events alone.
  const shell = createMemoryShell();
  shell.answers.command = (method) => {
    if (method === 'Page.getFrameTree') throw new Error('refused');
  };
  const page = shell.page(shell.createHiddenPage());
  const registry = new SessionRegistry(await acquireDebugger(page));
  const tell = (...events: Event[]) => {
    for (const [method, params, sessionId] of events)
      page.debugger.events.emit('message', { method, params, sessionId });
  };
  // Empties the record as it reads, so each call gives only the commands since the last. A command
  // to the page itself has no session and is trimmed to its bare method.
  const sent = () =>
    page.debugger.commands.splice(0).map(({ method, sessionId }) => `${method} ${sessionId ?? ''}`.trim());
  return { registry, tell, sent };
}

/**
 * `of` holds the arguments of `contextFor`, and `is` the context it must give after the events, or
 * undefined for none.
 */
const contexts: { name: string; events: Event[]; of: [frameId: string, sessionId?: string]; is: number | undefined }[] =
  [
    { name: 'of a frame', events: [created(1, 'a')], of: ['a'], is: 1 },
    { name: 'not an isolated one', events: [created(1, 'a', undefined, false)], of: ['a'], is: undefined },
    {
      name: 'a new one before the old has ended',
      events: [created(1, 'a'), created(2, 'a'), destroyed(1)],
      of: ['a'],
      is: 2,
    },
    { name: 'none after its end', events: [created(1, 'a'), destroyed(1)], of: ['a'], is: undefined },
    {
      name: 'not mixed up with one of another process that has the same id',
      events: [created(1, 'a'), created(1, 'b', 'shop'), destroyed(1, 'shop')],
      of: ['a'],
      is: 1,
    },
    { name: 'cleared in another session', events: [created(1, 'a', 'shop'), cleared()], of: ['a', 'shop'], is: 1 },
    { name: 'cleared in its own', events: [created(1, 'a'), cleared()], of: ['a'], is: undefined },
    {
      name: 'gone with its session',
      events: [attached('shop'), created(1, 'a', 'shop'), detached('shop')],
      of: ['a', 'shop'],
      is: undefined,
    },
  ];

for (const { name, events, of, is } of contexts) {
  test(`the context: ${name}`, async () => {
    const { registry, tell } = await openRegistry();
    await registry.init();
    tell(...events);
    // Nothing is awaited between the events and this check, so the registry has to take them in at
    // once.
    assert.equal(registry.contextFor(...of), is);
  });
}

test('frames of other sites are known from their begin to their end, with those within', async () => {
  const { registry, tell, sent } = await openRegistry();
  await registry.init();
  const enabled = ['Accessibility.enable', 'DOM.enable', 'Page.enable', 'Runtime.enable'];
  // The order counts here: the domains are enabled before the registry asks to be attached to
  // further targets.
  assert.deepEqual(sent(), ['Inspector.enable', ...enabled, 'Target.setAutoAttach']);

  tell(attached('shop'), attached('bank', 'shop'));
  // A worker has no frame, so it must get no commands and appear in no list below.
  tell(['Target.attachedToTarget', { sessionId: 'worker', targetInfo: { type: 'worker' } }]);
  // The commands to new sessions are sent without anybody waiting for them, so the pending
  // promises get a turn first.
  await new Promise(setImmediate);
  const expected = [...enabled, 'Target.setAutoAttach'].flatMap((it) => [`${it} bank`, `${it} shop`]);
  // Both sides are sorted, because the order between the two sessions does not matter.
  assert.deepEqual(sent().sort(), expected.sort());
  assert.deepEqual(await registry.frames(), [
    { frameId: 'frame of shop', url: 'https://shop.example/', sessionId: 'shop' },
    { frameId: 'frame of bank', url: 'https://bank.example/', sessionId: 'bank' },
  ]);
  assert.equal(registry.ownerOf('bank')?.parentSessionId, 'shop');

  registry.setActive('bank');
  // Only the end of `shop` is told, but `bank` lies within it and must go too. As `bank` was the
  // active session, none is active afterwards.
  tell(detached('shop'));
  assert.deepEqual([registry.active, registry.oopifFrames()], [undefined, []]);
  registry.dispose();
  // After `dispose` the registry no longer listens, so a late frame leaves no trace.
  tell(attached('late'));
  assert.deepEqual(registry.oopifFrames(), []);
});

test('what was switched on is switched off once the start has ended, but nobody waits for a page that hangs', async () => {
  const { registry, sent } = await openRegistry();
  // The failed start must not reject this call, and the switching off follows all the same. The
  // domains go in the reverse of the order in which they were enabled.
  await registry.resetAfter(Promise.reject(new Error('a start that failed')), 10_000);
  const off = ['Runtime.disable', 'Page.disable', 'DOM.disable', 'Accessibility.disable'];
  assert.deepEqual(sent(), ['Target.setAutoAttach', ...off]);
  // This start never settles, so the short limit ends the wait, and no command is sent to a page
  // that may not answer.
  await registry.resetAfter(new Promise(() => {}), 1);
  assert.deepEqual(sent(), []);
});

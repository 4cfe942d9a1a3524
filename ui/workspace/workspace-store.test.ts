/*
 * Drives WorkspaceStore with a fake platform call whose answers are given by hand, so that events
 * and changes of workspace can fall before, between and after them. The cases pin down which
 * snapshot is shown while a fetch runs, and which events count by revision and epoch. They also
 * cover what stays cached for a workspace that is no longer shown. Fetches are numbered in the
 * order the store makes them, so an index into the list also tells how often it has asked.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type {
  WorkspaceEvent,
  WorkspaceResource,
  WorkspaceSnapshot,
} from '../../src/shared/platform-contracts/workspace.ts';
import type { callPlatform } from '../bridge/calls.ts';
import { WorkspaceStore } from './workspace-store.ts';

/**
 * The title is the id unless another is given, so that a list of titles is enough to tell the
 * resources apart.
 */
const page = (id: string, title = id): WorkspaceResource => ({
  id,
  workspaceKey: 'chat/a',
  kind: 'browser',
  entityKey: null,
  url: null,
  title,
  contextResourceId: null,
  live: null,
  createdAt: '',
  updatedAt: '',
});

/**
 * Each title serves as the id too, which lets an event for 'one' replace that resource.
 */
const snapshot = (workspaceKey: string, revision: number, titles: string[] = [], epoch = 'e1'): WorkspaceSnapshot => ({
  workspaceKey,
  epoch,
  revision,
  panel: { selectedResourceId: null },
  resources: titles.map((title) => page(title)),
  resumeReady: false,
});

/**
 * With an id that is already there, this renames the resource instead of adding one. Some tests
 * spread it just for its key, epoch and revision, and put another change in.
 */
const added = (revision: number, id: string, title = id, { workspaceKey = 'chat/a', epoch = 'e1' } = {}) =>
  ({ workspaceKey, epoch, revision, change: { type: 'resource', resource: page(id, title) } }) as WorkspaceEvent;

/** Gives the store the time to take the answer in. */
function settle(answer: () => void): Promise<void> {
  answer();
  // Promise callbacks run before the next immediate, so the store has handled the answer by the
  // time this resolves.
  return new Promise((resolve) => setImmediate(resolve));
}

/** A store whose fetches the test answers, in any order. */
function openStore() {
  const fetches: { key: string; answer: (snapshot: WorkspaceSnapshot) => Promise<void>; fail: () => Promise<void> }[] =
    [];
  // Stays pending until the test answers or fails it. The name of the call is not looked at.
  const call = (_name: string, { key }: { key: string }) => {
    const { promise, resolve, reject } = Promise.withResolvers<WorkspaceSnapshot>();
    fetches.push({
      key,
      answer: (found) => settle(() => resolve(found)),
      fail: () => settle(() => reject(new Error('gone'))),
    });
    return promise;
  };
  const store = new WorkspaceStore(call as typeof callPlatform);
  // Undefined means that there is no snapshot, while an empty list would be a snapshot without
  // resources.
  const titles = () => store.getSnapshot().snapshot?.resources.map(({ title }) => title);
  return { store, fetches, titles };
}

/** With chat/a on screen at revision 5. */
async function openShown() {
  const opened = openStore();
  // Not awaited, because the answer to its fetch is only given on the next line.
  void opened.store.select('chat/a');
  await opened.fetches[0]!.answer(snapshot('chat/a', 5, ['one', 'two']));
  return opened;
}

test('the last snapshot shows at once while a new one loads, and a late answer for another workspace is dropped', async () => {
  const { store, fetches, titles } = await openShown();
  void store.select('chat/b');
  assert.deepEqual(store.getSnapshot(), { snapshot: null, loading: true, error: null });
  void store.select('chat/a');
  assert.deepEqual([titles(), store.getSnapshot().loading], [['one', 'two'], true]);
  // The newer fetch is answered first. The answer for chat/b then comes when chat/a is shown
  // again, and must not take its place.
  await fetches[2]!.answer(snapshot('chat/a', 6, ['three']));
  await fetches[1]!.answer(snapshot('chat/b', 1, ['other']));
  assert.deepEqual([titles(), store.getSnapshot().loading], [['three'], false]);

  await store.select(null);
  assert.deepEqual(store.getSnapshot(), { snapshot: null, loading: false, error: null });
  // Selecting nothing asks for nothing, so the count stays at three.
  assert.equal(fetches.length, 3);
});

test('events that arrive during a fetch count from its revision on and within its epoch', async () => {
  const { store, fetches, titles } = openStore();
  void store.select('chat/a');
  // The answer will have revision 5, so 4 is already part of it, while 6 and 7 come on top.
  // Revision 9 is the highest but belongs to another epoch, which is why the store ends at 7.
  store.receive(added(4, 'old'));
  store.receive(added(6, 'one', 'renamed'));
  store.receive(added(7, 'new'));
  store.receive(added(9, 'elsewhere', 'elsewhere', { epoch: 'e0' }));
  await fetches[0]!.answer(snapshot('chat/a', 5, ['one', 'two']));
  assert.deepEqual(titles(), ['renamed', 'two', 'new']);
  assert.equal(store.getSnapshot().snapshot?.revision, 7);
});

test('a failed fetch loses no event: it goes into the cached snapshot', async () => {
  const { store, fetches, titles } = await openShown();
  // Leaving and coming back starts a second fetch while the cached revision 5 is on show.
  void store.select(null);
  void store.select('chat/a');
  store.receive(added(6, 'new'));
  await fetches[1]!.fail();
  assert.deepEqual(titles(), ['one', 'two', 'new']);
  assert.deepEqual([store.getSnapshot().loading, store.getSnapshot().error], [false, 'gone']);
});

test('an abandoned fetch with waiting events leaves no snapshot behind that lacks them', async () => {
  const { store, titles } = await openShown();
  void store.select('chat/a');
  store.receive(added(6, 'new'));
  void store.select('chat/b');
  void store.select('chat/a');
  // Revision 6 was waiting for a fetch that was given up. The cached revision 5 lacks it, so
  // nothing is shown rather than something out of date.
  assert.equal(titles(), undefined);
});

test('events of the shown workspace', async () => {
  const { store, fetches, titles } = await openShown();
  // Revision 5 is the one on show, and an equal revision counts as old.
  store.receive(added(5, 'late'));
  assert.deepEqual(titles(), ['one', 'two']);
  store.receive({
    ...added(6, ''),
    change: { type: 'selection', panel: { selectedResourceId: 'two' } },
  });
  assert.equal(store.getSnapshot().snapshot?.panel.selectedResourceId, 'two');
  store.receive({ ...added(7, ''), change: { type: 'snapshot', snapshot: snapshot('chat/a', 7, ['two']) } });
  assert.deepEqual(titles(), ['two']);

  // Revision 1 of a new epoch cannot be compared with 7 of the old one. The store is to fetch
  // again, the second time in this test, and to keep the old titles until the answer is there.
  store.receive(added(1, 'reborn', 'reborn', { epoch: 'e2' }));
  assert.deepEqual([titles(), store.getSnapshot().loading, fetches.length], [['two'], true, 2]);
  await fetches[1]!.answer(snapshot('chat/a', 1, ['reborn'], 'e2'));

  store.receive({ ...added(2, '', '', { epoch: 'e2' }), change: { type: 'deleted' } });
  // A higher revision does not bring a deleted workspace back.
  store.receive(added(3, 'after', 'after', { epoch: 'e2' }));
  assert.equal(titles(), undefined);
});

test('workspaces that were shown before stay current, or are forgotten', async () => {
  const cases: { name: string; event: WorkspaceEvent; shown: string[] | undefined }[] = [
    { name: 'a newer event', event: added(6, 'new'), shown: ['one', 'two', 'new'] },
    { name: 'an older event', event: added(4, 'new'), shown: ['one', 'two'] },
    { name: 'an event of another epoch', event: added(6, 'new', 'new', { epoch: 'e2' }), shown: undefined },
    { name: 'a deletion', event: { ...added(6, ''), change: { type: 'deleted' } }, shown: undefined },
  ];
  // Each case gets a store of its own, and its event arrives while chat/b is selected. The titles
  // are read before the new fetch of chat/a is answered, so they show what the cache has made of
  // the event.
  for (const { name, event, shown } of cases) {
    const { store, titles } = await openShown();
    void store.select('chat/b');
    store.receive(event);
    void store.select('chat/a');
    assert.deepEqual(titles(), shown, name);
  }
});

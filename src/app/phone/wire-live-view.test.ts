/*
 * Checks that a page shown live on a phone ends, moves on or goes back to the agent as pairing,
 * remote access and the chat change. Each test starts from prepare(), which joins a played desktop
 * to plain event sources through wireLiveView, opens one video and takes control of it. A test
 * sets the new state first and emits second, because the wiring reads the state only when an event
 * comes.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { OWNER, PlayedLiveView } from '../../capabilities/browser/internal/live/testing-live-view.ts';
import { Listeners } from '../../shared/listeners.ts';
import type { WorkspaceEvent } from '../../shared/platform-contracts/workspace.ts';
import { wireLiveView } from './wire-live-view.ts';

const PHONE = { installationId: 'one', fingerprint: 'one' };

/** A phone that controls the page of a chat. */
async function prepare() {
  const desktop = new PlayedLiveView();
  const { view } = desktop;
  const remote = { isReady: true, paired: ['one'], issued: 0, changes: new Listeners() };
  const workspaces = new Listeners<WorkspaceEvent>();
  const sends = new Listeners<string>();
  const turn = wireLiveView({
    liveView: view,
    listenToWorkspaces: (listener) => workspaces.listen(listener),
    chat: { onBeforeSend: (listener) => sends.listen(listener) },
    remoteAccess: {
      ready: () => remote.isReady,
      isPaired: (fingerprint) => remote.paired.includes(fingerprint),
      onChange: (listener) => remote.changes.listen(listener),
      // Counts the requests, so that a test can tell a cached answer from a new one. The first
      // answer expires in one hour, the second in two.
      turnCredentials: async () => ({ iceServers: [], expiresAt: Date.now() + ++remote.issued * 3_600_000 }),
    },
    stunUrl: null,
  });
  const changeWorkspace = (type: 'deleted' | 'selection') =>
    workspaces.emit({ workspaceKey: OWNER, change: { type } } as WorkspaceEvent);
  view.open({ watchId: 'w', owner: OWNER, phone: PHONE });
  await desktop.settle();
  assert.equal(view.take(PHONE, 'w'), 'ok');
  const ends: (string | undefined)[] = [];
  view.onChange('w', ({ endReason }) => endReason && ends.push(endReason));
  return { ...{ desktop, view, remote, sends, turn, changeWorkspace }, ends };
}

test('a phone keeps its video and its control only while it is paired', async () => {
  const { view, remote, ends } = await prepare();
  // The phone is still paired here, so this event must leave its control alone.
  remote.changes.emit();
  assert.ok(view.isUserControlled(OWNER));
  remote.paired = ['another'];
  remote.changes.emit();
  assert.equal(view.isUserControlled(OWNER), false);
  assert.deepEqual(ends, ['stopped']);
});

test('when remote access goes off, every video ends and its servers are forgotten', async () => {
  const { remote, ends, turn } = await prepare();
  await turn.get();
  remote.isReady = false;
  remote.changes.emit();
  assert.deepEqual(ends, ['stopped']);
  // The first answer is good for an hour, so a cache that still held it would leave the count at
  // 1.
  await turn.get();
  assert.equal(remote.issued, 2);
});

test('a phone follows its chat, whose next message gives the page back to the agent', async () => {
  const { desktop, view, sends, changeWorkspace, ends } = await prepare();
  desktop.current = 'b';
  changeWorkspace('selection');
  await desktop.settle();
  assert.equal(view.snapshot('w')?.tab?.epoch, 2);
  sends.emit('another');
  assert.ok(view.isUserControlled(OWNER));
  // A send carries the bare conversation id, which the wiring turns into the workspace key again;
  // OWNER is that key with 'chat/' in front.
  sends.emit(OWNER.slice('chat/'.length));
  assert.equal(view.isUserControlled(OWNER), false);
  changeWorkspace('deleted');
  assert.deepEqual(ends, ['tab-closed']);
});

/*
 * Fills both registries with placeholders for every required entry and calls some of them through
 * a real dispatcher, as the desktop and as a mini app. The callers must hear `unavailable`, except
 * where the arguments are already wrong. The registries are filled once, on loading, and shared by
 * the tests.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { DesktopDispatcher } from '../../platform/ingress/ipc/index.ts';
import { EntryRegistry } from '../../platform/registry/index.ts';
import { CAP_ENTRY_NAMES } from '../../shared/bridge/cap-entries.ts';
import { PLATFORM_ENTRY_NAMES } from '../../shared/bridge/platform-entries.ts';
import { placeholderEntries } from './placeholder-entries.ts';

const registries = { platform: new EntryRegistry(), cap: new EntryRegistry() };
const dispatcher = new DesktopDispatcher({
  ...registries,
  access: {
    available: () => true,
    // Answers `off` for everything, so a mini app that still hears `unavailable` was not turned
    // away for want of access.
    check: () => 'off',
    resolveConnection: () => null,
    appName: (appId) => appId,
    actionLabel: (action) => action,
    onChange: () => () => {},
  },
  confirm: async () => false,
  warn: assert.fail,
});
/**
 * Passed as the receiver of a subscription; a placeholder refuses on opening, so nothing may
 * arrive.
 */
const neverSends = () => assert.fail();

registries.platform.register(placeholderEntries('later', 'platform', PLATFORM_ENTRY_NAMES));
registries.cap.register(placeholderEntries('later', 'cap', CAP_ENTRY_NAMES));

test('every required entry can have a placeholder', () => {
  registries.platform.assertRegistered(PLATFORM_ENTRY_NAMES);
  registries.cap.assertRegistered(CAP_ENTRY_NAMES);
  // `clock.now` belongs to the `cap` bridge. Contracts are looked up by bridge, so under
  // `platform` the name is unknown.
  assert.throws(() => placeholderEntries('later', 'platform', ['clock.now']), /clock\.now has no contract/);
});

test('a placeholder checks its arguments and then refuses as unavailable', async () => {
  const args = { appId: 'notes' };
  const call = (name: string, given: Record<string, unknown>) =>
    dispatcher.call({ bridge: 'platform', name, args: given });
  assert.deepEqual(await call('app.get', args), { ok: false, code: 'unavailable' });
  assert.deepEqual(await call('app.enable', args), { ok: false, code: 'unavailable' });
  // Without `appId` the call fails its contract before the placeholder's handler is reached.
  assert.deepEqual(await call('app.get', {}), { ok: false, code: 'invalid_args' });
  const request = { bridge: 'platform', name: 'remote.status', args: {}, id: 's' } as const;
  assert.deepEqual(await dispatcher.watch(1, request, neverSends), { ok: false, code: 'unavailable' });
});

test('a mini app hears that an entry is unavailable, not that it has no access', async () => {
  // Mini apps call on the `cap` bridge, where each placeholder is marked as open to the `app-view`
  // sandbox.
  const caller = { kind: 'app-view', appId: 'notes', definitionRevision: 'r', isLive: () => true } as const;
  const now = { bridge: 'cap', name: 'clock.now', args: {} } as const;
  assert.deepEqual(await dispatcher.call(now, undefined, undefined, caller), { ok: false, code: 'unavailable' });
  const run = { bridge: 'cap', name: 'harness.watch', args: { runId: 'r' }, id: 's' } as const;
  assert.deepEqual(await dispatcher.watch(-1, run, neverSends, { caller }), { ok: false, code: 'unavailable' });
});

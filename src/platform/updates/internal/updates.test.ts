import assert from 'node:assert/strict';
import { EventEmitter } from 'node:events';
import { mock, test } from 'node:test';
import { updatesPlatformEntries } from './install.ts';
import { evaluateReleasePreflight, formatPreflightReport } from './release-preflight.ts';
import type { AutoUpdater } from './updater.ts';

class FakeUpdater extends EventEmitter {
  readonly asked: string[] = [];
  async checkForUpdates() {
    this.asked.push('check');
  }
  quitAndInstall() {
    this.asked.push('install');
  }
}

function entries(loadUpdater: (() => Promise<AutoUpdater>) | null, isPackaged = true) {
  const [version, check, install, status] = updatesPlatformEntries({ isPackaged, version: '1.2.3', loadUpdater });
  assert.ok(version?.kind === 'read' && check?.kind === 'mutate');
  assert.ok(install?.kind === 'mutate' && status?.kind === 'subscribe');
  const caller = { kind: 'ui', appId: null } as const;
  const seen: unknown[] = [];
  const stream = status.open({}, caller, (value) => seen.push(value));
  return {
    version: () => version.read({}, caller),
    check: () => check.run({}, caller, ''),
    install: () => install.run({}, caller, ''),
    initial: stream.initial,
    seen,
  };
}

test('a build that cannot update says why and never looks', async () => {
  const unpackaged = entries(() => assert.fail('the updater is loaded'), false);
  const disabled = { state: 'disabled', reason: 'updates run only in packaged builds' };
  assert.deepEqual(unpackaged.version(), { version: '1.2.3', isPackaged: false });
  assert.deepEqual([unpackaged.initial, await unpackaged.check(), await unpackaged.install()], Array(3).fill(disabled));
  assert.deepEqual(entries(null).initial, { state: 'disabled', reason: 'this build has no release feed' });
});

test('an update is found, loaded and installed, and a failed start of the updater is tried again', async () => {
  mock.timers.enable({ apis: ['setTimeout'] });
  const updater = new FakeUpdater();
  let loads = 0;
  const { check, install, seen, initial } = entries(async () => {
    loads += 1;
    if (loads === 1) throw new Error('not there');
    return updater as unknown as AutoUpdater;
  });
  assert.deepEqual(initial, { state: 'idle' });
  assert.deepEqual(await check(), { state: 'error', message: 'not there' });
  assert.deepEqual(await check(), { state: 'checking' });
  assert.deepEqual(await install(), { state: 'error', message: 'No update has been downloaded yet' });
  updater.emit('available', { version: '2.0.0' });
  updater.emit('progress', { percent: 42.6 });
  updater.emit('downloaded', { version: '2.0.0' });
  assert.deepEqual(seen, [
    { state: 'available', version: '2.0.0' },
    { state: 'downloading', percent: 43 },
    { state: 'downloaded', version: '2.0.0' },
  ]);
  assert.deepEqual(await install(), { state: 'downloaded', version: '2.0.0' });
  assert.deepEqual(updater.asked, ['check']);
  await new Promise(setImmediate);
  assert.deepEqual(updater.asked, ['check', 'install']);
  mock.timers.tick(10_000);
  await new Promise(setImmediate);
  assert.deepEqual([updater.asked.length, loads], [3, 2], 'the check after the start');
});

test('a release build without its credentials is stopped', () => {
  const linux = evaluateReleasePreflight({}, 'linux');
  assert.deepEqual([linux.ok, linux.mode, linux.warnings.length], [true, 'none', 1]);
  const partial = evaluateReleasePreflight({ CSC_LINK: 'x', APPLE_ID: ' ' }, 'darwin');
  assert.deepEqual([partial.ok, partial.mode, partial.errors.length], [false, 'cert-file', 2]);
  assert.match(partial.errors[1]!, /missing: APPLE_ID, APPLE_APP_SPECIFIC_PASSWORD, APPLE_TEAM_ID\)$/);
  assert.match(formatPreflightReport(partial), /\n {2}✖ FAIL$/);
  assert.equal(evaluateReleasePreflight({ APPLE_KEYCHAIN_PROFILE: 'p' }, 'darwin').ok, true);
});

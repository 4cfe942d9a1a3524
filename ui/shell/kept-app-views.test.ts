/*
 * Carries one list of kept views from step to step: two apps opened in turn, a route without a
 * view, a return to the first app, then a changed and a stopping app.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { AppSummary } from '../../src/shared/platform-contracts/apps.ts';
import { keepAppViews, readyAppView } from './kept-app-views.ts';

function app(id: string, revision: string, state: AppSummary['state'] = 'ready'): AppSummary {
  const views = [{ name: 'main', runtime: 'sandbox' as const }];
  return { id, name: id, source: 'bundled', revision, desiredState: 'enabled', state, error: null, views };
}

test('a view stays until its app stops or changes, and is the same list while nothing does', () => {
  const apps = [app('a', '1'), app('b', '1')];
  const shown = readyAppView(apps, 'a', 'main');
  const first = keepAppViews([], apps, shown);
  const both = keepAppViews(first, apps, readyAppView(apps, 'b', 'main'));
  assert.deepEqual(
    both.map(({ appId }) => appId),
    ['a', 'b'],
  );
  // `equal` compares by reference here, so a new list with the same entries would fail.
  assert.equal(keepAppViews(both, apps, null), both);
  assert.equal(keepAppViews(both, apps, readyAppView(apps, 'a', 'main')), both);

  // The new revision drops the old view of `a` before the new one is added, and `stopping` drops
  // `b`, although its revision is still '1'.
  const changed = [app('a', '2'), app('b', '1', 'stopping')];
  assert.deepEqual(keepAppViews(both, changed, readyAppView(changed, 'a', 'main')), [
    { appId: 'a', view: 'main', revision: '2' },
  ]);
  assert.equal(readyAppView(changed, 'b', 'main'), null);
  assert.equal(readyAppView(changed, 'a', 'other'), null);
});

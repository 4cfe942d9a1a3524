/*
 * An app with the id `constructor` must get the icon `box` and no `nav`: a lookup by id in a plain
 * object would find the inherited member instead.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { AppSummary } from '../../src/shared/platform-contracts/apps.ts';
import { appNavItems } from './nav-items.ts';

test('an app may be called like a member of every object', () => {
  const app = { id: 'constructor', name: 'Blocks', state: 'ready', views: [{ name: 'main' }] } as unknown as AppSummary;
  assert.deepEqual(appNavItems([app]), [
    { id: 'constructor', label: 'Blocks', icon: 'box', path: '/apps/constructor/main', nav: undefined },
  ]);
});

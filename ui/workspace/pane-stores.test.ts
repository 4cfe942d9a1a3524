/*
 * Checks that closeNewTab leaves the shared store alone for a foreign key and clears it for the
 * key that opened the tab.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { closeNewTab, NewTabStore, openNewTab } from './pane-stores.ts';

test('a page that opened late closes only the new tab of its own workspace', () => {
  const openKey = () => NewTabStore.getState().key;
  openNewTab('chat/b');
  closeNewTab('chat/a');
  assert.equal(openKey(), 'chat/b');
  closeNewTab('chat/b');
  assert.equal(openKey(), null);
});

/*
 * Fills several stores with one name, resets them all and looks for that name in what is left.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { unsentMessage } from '../chat/unsent-messages.ts';
import { FindStore } from '../workspace/find-store.ts';
import { askAboutFile, openWorkspaceFile, WorkspaceFileSelection } from '../workspace/pane-stores.ts';
import { resetAllStores } from './reset-all-stores.ts';

test('after all data was deleted, the page shows nothing of what the user wrote, looked for or opened', (t) => {
  // Node may have no localStorage of its own, so a bare one stands in and is taken away after the
  // test.
  Object.assign(globalThis, { localStorage: { removeItem() {} } });
  t.after(() => Reflect.deleteProperty(globalThis, 'localStorage'));
  const message = unsentMessage('new');
  message.text.setState('Dear Kim');
  FindStore.setState({ text: 'Kim' });
  openWorkspaceFile('chat/a', '/references/kim.md');
  askAboutFile('chat/a', '/references/kim.md');
  resetAllStores();
  // The message was fetched before the reset, so this looks into the very store a component could
  // still hold. The pattern ignores case and finds both "Kim" and "kim.md".
  const left = [message.text, FindStore, WorkspaceFileSelection].map((store) => store.getState());
  assert.doesNotMatch(JSON.stringify(left), /kim/i);
});

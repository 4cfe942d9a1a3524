/*
 * Runs the layout store against a `Map` in place of `localStorage`. The table feeds stored texts
 * to `readShellLayout`. The tests after it change the layout through the store's setters and check
 * what is read back, which pane a key gets and which sheet is open.
 */
import assert from 'node:assert/strict';
import { beforeEach, test } from 'node:test';

const stored = new Map<string, string>();
// The store's module reads the layout as it loads, so this must stand before the dynamic import; a
// static import would run first.
Object.defineProperty(globalThis, 'localStorage', {
  value: {
    getItem: (key: string) => stored.get(key) ?? null,
    setItem: (key: string, value: string) => stored.set(key, value),
  },
});
const {
  paneFor,
  readShellLayout,
  ShellLayoutStore,
  setChatFocus,
  setPaneCollapsed,
  setPaneWidth,
  showWorkspace,
  toggleRail,
  WorkspaceSheetStore,
} = await import('./layout-store.ts');

const KEY = 'zivra-shell-layout';
const DEFAULTS = { railCollapsed: true, navHidden: false, chatListHidden: false, chatFocus: 'none', panes: {} };
const CHAT = 'chat/6f1c1a52-6f0b-4b7c-9d3e-0b9f6f1c1a52';

beforeEach(() => {
  stored.clear();
  // `true` replaces the whole state. The store's subscription writes these defaults straight back
  // into `stored`.
  ShellLayoutStore.setState(readShellLayout(), true);
});

/**
 * An empty text is read as `{}`. A width of -5 costs only that width, but a pane of `null` throws
 * and takes the valid `railCollapsed` with it.
 */
const layouts: { name: string; text: string; layout: object }[] = [
  { name: 'nothing', text: '', layout: DEFAULTS },
  {
    name: 'wrong values, each mended by itself',
    text: '{"railCollapsed":"no","navHidden":1,"chatFocus":"workspace","panes":{"a/b":{"collapsed":false,"width":-5}}}',
    layout: { ...DEFAULTS, panes: { 'a/b': { collapsed: false, width: 520 } } },
  },
  { name: 'no JSON', text: '{', layout: DEFAULTS },
  { name: 'a pane that is no record', text: '{"railCollapsed":false,"panes":{"a/b":null}}', layout: DEFAULTS },
];

for (const { name, text, layout } of layouts) {
  test(`reads a stored layout: ${name}`, () => {
    stored.set(KEY, text);
    assert.deepEqual(readShellLayout(), layout);
  });
}

test('the next start finds the layout again, but both sides of the chat', () => {
  toggleRail();
  setChatFocus('workspace');
  setPaneWidth(CHAT, 600);
  // The chat's key is mapped to `chat/all`, and the focus is stored but read back as 'none'.
  assert.deepEqual(readShellLayout(), {
    ...DEFAULTS,
    railCollapsed: false,
    panes: { 'chat/all': { collapsed: false, width: 600 } },
  });
});

test('all chats share one pane, and the items of an app one that holds until they have their own', () => {
  const pane = (key: string | null) => paneFor(ShellLayoutStore.getState().panes, key);
  assert.deepEqual(pane(null), { collapsed: true, width: 520 });
  assert.deepEqual(pane(CHAT), { collapsed: false, width: 460 });
  setPaneCollapsed(CHAT, true);
  assert.deepEqual(pane('chat/another'), { collapsed: true, width: 460 });

  setPaneWidth('notes/all', 700);
  setPaneCollapsed('notes/one', false);
  // `notes/one` took the width 700 along when it got its own pane, so the 800 reaches only
  // `notes/two`.
  setPaneWidth('notes/all', 800);
  assert.deepEqual(pane('notes/one'), { collapsed: false, width: 700 });
  assert.deepEqual(pane('notes/two'), { collapsed: true, width: 800 });
  assert.deepEqual(pane('no key'), { collapsed: true, width: 520 });
});

test('whoever shows a workspace shows it in a narrow window, too', () => {
  showWorkspace(CHAT);
  assert.equal(WorkspaceSheetStore.getState().openKey, CHAT);
  setPaneCollapsed(CHAT, true);
  assert.equal(WorkspaceSheetStore.getState().openKey, null);
});

import type { Late } from '../../../shared/late.ts';
import type { AppWindow, MenuItem, Page, Shell } from '../../../shell/types.ts';
import { createLogger } from '../../logging/index.ts';
import type { TabManager } from './tab-manager.ts';

const log = createLogger('main');
const MAX_TAB_SHORTCUT_INDEX = 9;

export interface AppMenuDeps {
  shell: Pick<Shell, 'app' | 'setApplicationMenu'>;
  sendEvent(channel: string, payload?: { index: number }): void;
  anyTabFilling(): boolean;
  tabs: Late<TabManager>;
  chromePage: Page;
  window: AppWindow;
  homepageUrl: string;
}

export function setupAppMenu(deps: AppMenuDeps): void {
  const { platform } = deps.shell.app;
  deps.shell.setApplicationMenu(appMenu(deps, platform === 'darwin'));
  log.info(`application menu installed (platform=${platform})`);
}

function appMenu(deps: AppMenuDeps, isMac: boolean): MenuItem[] {
  const separator: MenuItem = { separator: true };
  const shortcut = (label: string, accelerator: string, name: string, prepare = () => {}): MenuItem => ({
    label,
    accelerator,
    click: () => {
      prepare();
      deps.sendEvent(`shortcut:${name}`);
    },
  });
  /** While a form is being filled, these would take the page away from under it. */
  const guarded = (label: string, accelerator: string, name: string, prepare = () => {}): MenuItem => ({
    label,
    accelerator,
    click: () => {
      if (deps.anyTabFilling()) return;
      prepare();
      deps.sendEvent(`shortcut:${name}`);
    },
  });

  const toInterface = () => deps.chromePage.focus();
  const toFindField = () => {
    const tabs = deps.tabs.current;
    const tabId = tabs?.getActiveTabId();
    if (tabId && tabs?.isVisible(tabId)) toInterface(); // without a page to find in, the user types on where they are
  };
  /** Keys that people know from browsers, for which no item is shown. These take no page away. */
  const keys: [accelerator: string, name: string, prepare?: () => void][] = [
    ['CmdOrCtrl+F', 'find', toFindField],
    ['F3', 'find-next', toFindField],
    ['Shift+F3', 'find-previous', toFindField],
    ['CmdOrCtrl+G', 'find-next', toFindField],
    ['CmdOrCtrl+Shift+G', 'find-previous', toFindField],
    ['Ctrl+Tab', 'next-tab'],
    ['Ctrl+Shift+Tab', 'previous-tab'],
  ];
  const guardedKeys: [accelerator: string, name: string][] = [['F5', 'reload-tab']];
  if (!isMac) guardedKeys.push(['Alt+ArrowLeft', 'go-back'], ['Alt+ArrowRight', 'go-forward']); // there, they move by words

  return [
    ...(isMac
      ? [
          {
            label: 'ZIVRA▮',
            submenu: [
              { role: 'about' },
              separator,
              { role: 'hide' },
              { role: 'hideOthers' },
              { role: 'showAll' },
              separator,
              { role: 'quit' },
            ],
          } satisfies MenuItem,
        ]
      : []),
    {
      label: 'File',
      submenu: [
        shortcut('New Tab', 'CmdOrCtrl+T', 'new-tab', toInterface), // the address is typed there
        guarded('Close Tab', 'CmdOrCtrl+W', 'close-tab'),
        separator,
        { role: isMac ? 'close' : 'quit' },
      ],
    },
    {
      label: 'Edit',
      submenu: [
        { role: 'undo' },
        { role: 'redo' },
        separator,
        { role: 'cut' },
        { role: 'copy' },
        { role: 'paste' },
        { role: 'selectAll' },
      ],
    },
    {
      label: 'View',
      submenu: [
        guarded('Reload Tab', 'CmdOrCtrl+R', 'reload-tab'),
        shortcut('Toggle App Navigation', 'CmdOrCtrl+Shift+E', 'toggle-nav'),
        separator,
        {
          label: 'Toggle DevTools',
          accelerator: isMac ? 'Alt+Cmd+I' : 'Ctrl+Shift+I',
          click: () => toggleDevTools(deps),
        },
        separator,
        {
          label: 'Toggle Full Screen',
          accelerator: isMac ? 'Ctrl+Cmd+F' : 'F11',
          click: () => deps.window.setFullScreen(!deps.window.isFullScreen),
        },
      ],
    },
    {
      role: 'help',
      label: 'Help',
      submenu: [{ label: 'Zivra Website', click: () => void deps.shell.app.openExternal(deps.homepageUrl) }],
    },
    {
      label: 'Navigate',
      submenu: [
        guarded('Focus URL Bar', 'CmdOrCtrl+L', 'focus-url', toInterface),
        guarded('Go Back', 'CmdOrCtrl+[', 'go-back'),
        guarded('Go Forward', 'CmdOrCtrl+]', 'go-forward'),
        separator,
        ...Array.from(
          { length: MAX_TAB_SHORTCUT_INDEX },
          (_, at): MenuItem => ({
            label: `Tab ${at + 1}`,
            accelerator: `CmdOrCtrl+${at + 1}`,
            hidden: true,
            click: () => deps.sendEvent('shortcut:switch-tab', { index: at + 1 }),
          }),
        ),
        ...keys.map(([key, name, prepare]): MenuItem => ({ ...shortcut(name, key, name, prepare), hidden: true })),
        ...guardedKeys.map(([key, name]): MenuItem => ({ ...guarded(name, key, name), hidden: true })),
      ],
    },
  ];
}

function toggleDevTools(deps: AppMenuDeps): void {
  const tabs = deps.tabs.current;
  const tabId = tabs?.getActiveTabId() ?? null;
  const tab = tabId === null ? null : tabs?.getTabPage(tabId);
  const target = tab?.isDestroyed ? null : tab;
  log.debug(`devtools toggle target=${target ? 'active-tab' : 'chrome-renderer'} activeTab=${tabId ?? 'none'}`);
  (target ?? deps.chromePage).toggleDeveloperTools();
}

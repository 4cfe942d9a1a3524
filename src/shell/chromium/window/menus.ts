import type { KeyPress, MenuItem, MenuRole } from '../../types.ts';
import type { Engine } from '../engine/engine.ts';
import { findByKey, labelOf } from '../keyboard/accelerators.ts';

/** `command`: an editing command of the engine; pages know its key themselves. */
const ROLES: Record<MenuRole, { label: string; accelerator?: string; command?: string }> = {
  about: { label: 'About' },
  hide: { label: 'Hide', accelerator: 'CmdOrCtrl+H' },
  hideOthers: { label: 'Hide Others', accelerator: 'Alt+CmdOrCtrl+H' },
  showAll: { label: 'Show All' },
  quit: { label: 'Quit', accelerator: 'CmdOrCtrl+Q' },
  close: { label: 'Close Window' },
  undo: { label: 'Undo', accelerator: 'CmdOrCtrl+Z', command: 'undo' },
  redo: { label: 'Redo', accelerator: 'CmdOrCtrl+Shift+Z', command: 'redo' },
  cut: { label: 'Cut', accelerator: 'CmdOrCtrl+X', command: 'cut' },
  copy: { label: 'Copy', accelerator: 'CmdOrCtrl+C', command: 'copy' },
  paste: { label: 'Paste', accelerator: 'CmdOrCtrl+V', command: 'paste' },
  selectAll: { label: 'Select All', accelerator: 'CmdOrCtrl+A', command: 'selectAll' },
  help: { label: 'Help' },
};

/** What the standard items do that are not about editing. */
export type MenuActions = Partial<Record<MenuRole, () => void>>;

export type MenuKey = Pick<KeyPress, 'type' | 'key' | 'code' | 'modifiers'>;

let lastId = 0;

/** Menus drawn by the host page. The application menu opens with F10, on Windows also with Alt. */
export class HostMenus {
  readonly #engine: Promise<Engine>;
  readonly #actions: MenuActions;
  readonly #open = new Map<string, (path: string | null) => void>();
  #menu: MenuItem[] = [];
  #isAltAlone = false;

  constructor(engine: Promise<Engine>, actions: MenuActions) {
    this.#engine = engine;
    this.#actions = actions;
    engine.then(
      ({ host, protocol }) => {
        host.on('menuClosed', (id: string, path: string | null) => this.#open.get(id)?.(path));
        host.on('shortcut', (key: MenuKey) => this.takeKey(key)); // while no view has the focus
        protocol.onClose(() => {
          for (const close of this.#open.values()) close(null);
        });
      },
      () => {}, // the program ends without an engine
    );
  }

  setApplicationMenu(menu: MenuItem[]): void {
    this.#menu = menu.map(complete);
  }

  popup(menu: MenuItem[], at: { x: number; y: number }): Promise<string | null> {
    return this.#show('openMenu', menu.map(complete), at);
  }

  /** For every key pressed in any view, before the page gets it. True when the application menu took it. */
  takeKey({ type, key, code, modifiers }: MenuKey): boolean {
    const wasAltAlone = this.#isAltAlone;
    this.#isAltAlone = type === 'keyDown' && key === 'Alt' && !modifiers.control && !modifiers.shift;
    const opens = type === 'keyDown' ? key === 'F10' && !modifiers.shift : key === 'Alt' && wasAltAlone && ON_WINDOWS;
    if (opens && this.#menu.length > 0) {
      void this.#show('openMenuBar', this.#menu);
      return true;
    }
    const item = type === 'keyDown' && findByKey(this.#menu, { key, code, modifiers });
    const action = item && this.#actionOf(item);
    if (!action) return false; // editing is up to the page, and hiding the program to macOS
    action();
    return true;
  }

  async #show(way: 'openMenu' | 'openMenuBar', menu: MenuItem[], ...at: object[]): Promise<string | null> {
    const { host } = await this.#engine;
    const id = `menu-${++lastId}`;
    const { promise, resolve } = Promise.withResolvers<string | null>();
    this.#open.set(id, resolve);
    host.call(way, id, drawable(menu), ...at).catch(() => resolve(null));
    const path = await promise;
    this.#open.delete(id);
    const item = path === null ? undefined : itemAt(menu, path);
    if (item) setImmediate(() => this.#choose(item)); // whoever awaits the close goes first
    return item?.id ?? null;
  }

  #choose(item: MenuItem): void {
    const command = commandOf(item);
    if (command) void this.#edit(command);
    else this.#actionOf(item)?.();
  }

  #actionOf({ click, role }: MenuItem): (() => void) | undefined {
    return click ?? (role && this.#actions[role]);
  }

  /** Editing commands travel with keys, and so to the view that has the keyboard. */
  async #edit(command: string): Promise<void> {
    const { keyboard } = await this.#engine;
    keyboard.pressForUser({ type: 'rawKeyDown', commands: [command] });
  }
}

const ON_WINDOWS = process.platform === 'win32';

function commandOf(item: MenuItem): string | undefined {
  return item.role && ROLES[item.role].command;
}

/** A standard item has the platform's label and key unless it brings its own. */
function complete(item: MenuItem): MenuItem {
  if (item.accelerator) labelOf(item.accelerator); // throws for a misspelt one now, not at some key
  return {
    ...(item.role && { label: ROLES[item.role].label, accelerator: ROLES[item.role].accelerator }),
    ...item,
    ...(item.submenu && { submenu: item.submenu.map(complete) }),
  };
}

interface DrawnItem {
  path: string;
  label: string;
  keys: string;
  separator: boolean;
  disabled: boolean;
  submenu?: DrawnItem[];
}

/** What the host page draws; `path` leads back to the item. */
function drawable(menu: MenuItem[], parent = ''): DrawnItem[] {
  return menu.flatMap((item, index) => {
    if (item.hidden) return [];
    const path = `${parent}${index}`;
    return {
      path,
      label: item.label ?? '',
      keys: item.accelerator ? labelOf(item.accelerator) : '',
      separator: item.separator ?? false,
      disabled: item.disabled ?? false,
      ...(item.submenu && { submenu: drawable(item.submenu, `${path}.`) }),
    };
  });
}

function itemAt(menu: MenuItem[], path: string): MenuItem | undefined {
  const [first, ...rest] = path.split('.');
  const item = menu[Number(first)];
  return rest.length === 0 ? item : itemAt(item?.submenu ?? [], rest.join('.'));
}

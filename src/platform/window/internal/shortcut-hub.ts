import type { Listeners } from '../../../shared/listeners.ts';
import type { ShortcutEvent } from '../../../shared/platform-contracts/window.ts';

/** Carries the menu's accelerators to the user interface. */
export type ShortcutHub = Listeners<ShortcutEvent>;

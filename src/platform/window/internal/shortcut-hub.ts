import type { Listeners } from '../../../shared/listeners.ts';

export interface ShortcutEvent {
  name: string;
  index?: number;
}

/** Carries the menu's accelerators to the user interface. */
export type ShortcutHub = Listeners<ShortcutEvent>;

import type { Theme } from './ui-commands.ts';

/** The preferences of the settings screen. */
export interface AppSettings {
  theme: Theme;
  keepAwake: boolean;
}

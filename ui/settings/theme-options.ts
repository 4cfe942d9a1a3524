/*
 * Lists the themes to choose from, in the order the selector draws them.
 */
import type { AppSettings } from '../../src/shared/interface/app-settings.ts';

export const THEME_OPTIONS: { value: AppSettings['theme']; label: string }[] = [
  { value: 'light', label: 'Light' },
  { value: 'dark', label: 'Dark' },
  { value: 'system', label: 'System' },
];

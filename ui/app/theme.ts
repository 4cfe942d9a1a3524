/*
 * Turns the chosen theme into a class on the root element and remembers the choice in local
 * storage. While the choice is `system`, a media query listener paints again whenever the system
 * changes.
 */
import type { Theme } from '../../src/shared/interface/ui-commands.ts';
import { readStored } from './page-storage.ts';
import { UiLogger } from './ui-logger.ts';

// The script in the page's head reads the same key, so that the first paint has the right colours.
const THEME_KEY = 'zivra-theme';

const log = UiLogger('settings');

export function readStoredTheme(): Theme {
  const stored = readStored(THEME_KEY);
  // A missing or unknown value counts as `system`.
  return stored === 'light' || stored === 'dark' ? stored : 'system';
}

export function forgetStoredTheme(): void {
  localStorage.removeItem(THEME_KEY);
}

export function applyTheme(theme: Theme): void {
  const resolved = resolveTheme(theme);
  document.documentElement.className = resolved;
  // Stores the choice, not the resolved colour; otherwise `system` would come back as `dark` or
  // `light` after a reload.
  localStorage.setItem(THEME_KEY, theme);
  log.trace(`applied theme: ${theme} -> ${resolved}`);
}

export function resolveTheme(theme: Theme): 'light' | 'dark' {
  if (theme !== 'system') return theme;
  return systemIsDark().matches ? 'dark' : 'light';
}

let stopFollowing = () => {};

export function followSystemTheme(theme: Theme): void {
  // Dropping the former listener first keeps at most one, however often the theme is painted.
  stopFollowing();
  stopFollowing = () => {};
  if (theme !== 'system') return;
  const query = systemIsDark();
  const repaint = () => applyTheme('system');
  query.addEventListener('change', repaint);
  stopFollowing = () => query.removeEventListener('change', repaint);
  log.debug('system theme listener attached');
}

const systemIsDark = () => matchMedia('(prefers-color-scheme: dark)');

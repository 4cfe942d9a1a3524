/*
 * Holds the app settings for the page and passes changes to the platform. Until `loadSettings` has
 * its answer, the store has the theme kept in the page and `keepAwake: true`. `startTheme`
 * subscribes to the store, so a loaded, saved or reset theme is painted without a further call.
 */
import { createStore } from 'zustand/vanilla';
import { errorMessage } from '../../src/shared/error-message.ts';
import type { AppSettings } from '../../src/shared/interface/app-settings.ts';
import { callPlatform } from '../bridge/calls.ts';
import { applyTheme, followSystemTheme, forgetStoredTheme, readStoredTheme } from './theme.ts';
import { UiLogger } from './ui-logger.ts';

export const SettingsStore = createStore<AppSettings>(() => ({ theme: readStoredTheme(), keepAwake: true }));

const log = UiLogger('settings');

/** Paints the page in the theme of the settings from now on. */
export function startTheme(): void {
  const paint = ({ theme }: AppSettings) => {
    applyTheme(theme);
    followSystemTheme(theme);
  };
  // A subscription reports later changes but not the present state, so that is painted here first.
  paint(SettingsStore.getState());
  SettingsStore.subscribe((settings, before) => {
    if (settings.theme !== before.theme) log.debug(`theme changed: ${before.theme} -> ${settings.theme}`);
    paint(settings);
  });
}

export async function loadSettings(): Promise<AppSettings> {
  log.debug('loading settings');
  try {
    const settings = await callPlatform('settings.get', {});
    log.info('settings loaded');
    log.debug('loaded theme:', settings.theme);
    // `true` replaces the whole state instead of merging into it.
    SettingsStore.setState(settings, true);
    return settings;
  } catch (error) {
    log.error('load settings failed:', errorMessage(error));
    throw error;
  }
}

/** The store changes only once the main process has accepted the change. */
export async function saveSettings(settings: AppSettings): Promise<void> {
  log.debug('saving settings, theme:', settings.theme);
  try {
    await callPlatform('settings.update', { settings });
    log.info('settings saved');
    SettingsStore.setState(settings, true);
  } catch (error) {
    log.error('save settings failed:', errorMessage(error));
    throw error;
  }
}

let lastChange: Promise<unknown> = Promise.resolve();

/** Changes some settings. One change waits for another, or it would take that back with the values from before. */
export function changeSettings(change: Partial<AppSettings>): Promise<void> {
  // The state is read when the turn comes, not when the call is made. With `dark` and then
  // `keepAwake: false` queued, the second therefore sends both.
  const changed = lastChange.then(() => saveSettings({ ...SettingsStore.getState(), ...change }));
  // The queue goes on after a failure, while the caller still gets the rejection through
  // `changed`.
  lastChange = changed.catch(() => {});
  return changed;
}

export function resetSettings(): void {
  log.info('settings reset to defaults');
  forgetStoredTheme();
  SettingsStore.setState({ theme: 'system', keepAwake: true }, true);
}

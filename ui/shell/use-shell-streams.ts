/*
 * Connects the shell to its sources once, when it mounts: settings and providers are loaded, then
 * the apps list and three platform streams are followed. Each subscription returns its own stop
 * function, and unmounting calls them all.
 */
import { useEffect, useEffectEvent } from 'react';
import { loadProvidersQuietly } from '../access/provider-store.ts';
import { loadSettings } from '../app/settings-store.ts';
import { UiLogger } from '../app/ui-logger.ts';
import { watchPlatform } from '../bridge/calls.ts';
import { workspaceStore } from '../workspace/workspace-store.ts';
import { startAppsList } from './apps-store.ts';
import { setFullscreen } from './fullscreen-store.ts';

const log = UiLogger('layout');

/** Keeps the shell's stores current for as long as it is there. */
export function useShellStreams({ onToggleNav }: { onToggleNav(): void }): void {
  // Lets the shortcut reach the latest onToggleNav while the effect keeps its empty dependency
  // list. As a dependency, a new callback would renew every subscription.
  const toggleNav = useEffectEvent(onToggleNav);
  useEffect(() => {
    log.info('layout mounted, registering listeners');
    loadSettings().catch(() => {}); // it has written what failed to the log
    loadProvidersQuietly();
    const stops = [
      startAppsList(),
      watchPlatform('workspace.events', {}, (event) => {
        // Events that carry a kind are not meant for this store and are passed over.
        if (!('kind' in event)) workspaceStore.receive(event);
      }),
      watchPlatform('window.shortcuts', {}, ({ name }) => {
        if (name === 'toggle-nav') toggleNav();
      }),
      watchPlatform('window.fullscreen', {}, ({ fullscreen }) => {
        log.debug(`fullscreen changed (fullscreen=${fullscreen})`);
        setFullscreen(fullscreen);
      }),
    ];
    return () => {
      log.debug('layout destroyed, cleaning up listeners');
      for (const stop of stops) stop();
    };
  }, []);
}

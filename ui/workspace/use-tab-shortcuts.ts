import { useEffect, useEffectEvent } from 'react';
import { watchPlatform } from '../bridge/calls.ts';
import { isAnythingFloating } from '../shell/browser-views-hidden.ts';

type TabShortcut = 'new-tab' | 'close-tab' | 'switch-tab' | 'reload-tab' | 'go-back' | 'go-forward' | 'focus-url';

/** What the application menu's items for tabs do. Behind a dialog or a menu they rest. */
export function useTabShortcuts(actions: Partial<Record<TabShortcut, (number: number) => void>>): void {
  const act = useEffectEvent((name: string, number = 0) => {
    if (!isAnythingFloating()) actions[name as TabShortcut]?.(number);
  });
  useEffect(() => watchPlatform('window.shortcuts', {}, ({ name, index }) => act(name, index)), []);
}

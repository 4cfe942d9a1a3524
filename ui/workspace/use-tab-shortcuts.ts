import { useEffect, useEffectEvent } from 'react';
import { watchPlatform } from '../bridge/calls.ts';
import { isCovered } from '../shell/browser-views-hidden.ts';

type TabShortcut =
  | 'new-tab'
  | 'close-tab'
  | 'switch-tab'
  | 'reload-tab'
  | 'go-back'
  | 'go-forward'
  | 'focus-url'
  | 'find'
  | 'find-next'
  | 'find-previous';

/** What the application menu's items for tabs do. Behind a dialog or a menu they rest, but not beside one. */
export function useTabShortcuts(actions: Partial<Record<TabShortcut, (number: number) => void>>): void {
  const act = useEffectEvent((name: string, number = 0) => {
    if (!isPaneCovered()) actions[name as TabShortcut]?.(number);
  });
  useEffect(() => watchPlatform('window.shortcuts', {}, ({ name, index }) => act(name, index)), []);
}

function isPaneCovered(): boolean {
  const pane = document.querySelector('.pane');
  return isCovered(pane?.checkVisibility() ? pane : document.body);
}

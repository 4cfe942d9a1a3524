import { useEffect, useEffectEvent } from 'react';
import { endsWithin } from '../../src/shared/ends-within.ts';
import { watchPlatform } from '../bridge/calls.ts';
import { isCovered } from '../kit/browser-views-hidden.ts';

type TabShortcut =
  | 'new-tab'
  | 'close-tab'
  | 'switch-tab'
  | 'next-tab'
  | 'previous-tab'
  | 'reload-tab'
  | 'go-back'
  | 'go-forward'
  | 'focus-url'
  | 'find'
  | 'find-next'
  | 'find-previous';

/** Each of them goes on from the tab to which the one before has led. */
const IN_TURN = /^(close|switch|next|previous)-tab$/;
/**
 * One that waits for the user, who may want to stay on a page, holds the next ones up no longer. A page that hangs has
 * three seconds to say whether it would lose something, and the next one is not to close the same tab again.
 */
const TURN_LIMIT_MS = 4_000;

/** What the application menu's items for tabs do. Behind a dialog or a menu they rest, but not beside one. */
export function useTabShortcuts(actions: Partial<Record<TabShortcut, (number: number) => unknown>>): void {
  const act = useEffectEvent((name: string, number = 0) => {
    return isPaneCovered() ? undefined : actions[name as TabShortcut]?.(number);
  });
  useEffect(() => {
    let turn = Promise.resolve();
    const take = async (name: string, index?: number) => {
      await endsWithin(TURN_LIMIT_MS, Promise.resolve(act(name, index)));
      await new Promise((resolve) => setTimeout(resolve)); // until the tabs are drawn as they are now
    };
    return watchPlatform('window.shortcuts', {}, ({ name, index }) => {
      if (IN_TURN.test(name)) turn = turn.then(() => take(name, index)).catch(reportError);
      else act(name, index);
    });
  }, []);
}

function isPaneCovered(): boolean {
  const pane = document.querySelector('.pane');
  return isCovered(pane?.checkVisibility() ? pane : document.body);
}

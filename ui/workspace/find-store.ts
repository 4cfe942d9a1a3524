import { createStore } from 'zustand/vanilla';
import type { FindRequest, FindResult } from '../../src/shared/interface/find-in-page.ts';
import { callPlatform } from '../bridge/calls.ts';

interface Finding {
  /** The tab in whose page the user finds something; null while the field is closed. */
  tabId: string | null;
  /** It stays for the next time. */
  text: string;
  /** Null without a text, and until the page has answered. */
  result: FindResult | null;
  /** The user has called for the field, which has to take the focus. */
  isCalled: boolean;
}

export const FindStore = createStore<Finding>(() => ({ tabId: null, text: '', result: null, isCalled: false }));

let lastRequest = 0;

export function openFind(tabId: string): void {
  if (FindStore.getState().tabId !== tabId) FindStore.setState({ tabId, result: null });
  FindStore.setState({ isCalled: true });
}

/** The first call only opens the field. */
export function findAgain(tabId: string, move: 'next' | 'previous'): void {
  if (FindStore.getState().tabId === tabId) find(move);
  else openFind(tabId);
}

export function findText(text: string): void {
  FindStore.setState({ text });
  find('stay');
}

export function find(move: FindRequest['move']): void {
  const { tabId, text } = FindStore.getState();
  if (tabId === null) return;
  const request = ++lastRequest;
  const show = (result: FindResult | null) => {
    if (request === lastRequest) FindStore.setState({ result: text === '' ? null : result });
  };
  callPlatform('browser.find', { tabId, text, move }).then(show, () => show(null));
}

/** The user goes on in the page, from the match. */
export function closeFind(): void {
  find('leave');
  FindStore.setState({ tabId: null });
}

/** For a page that is shown no more. One that the user has left the field for has no marks. */
export function unmark(tabId: string): void {
  if (FindStore.getState().tabId !== tabId) return;
  callPlatform('browser.find', { tabId, text: '', move: 'stay' }).catch(() => {}); // the tab is closed
}

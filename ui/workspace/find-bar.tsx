/*
 * Shows the find field for one tab while FindStore names that tab, and turns typing, keys and
 * buttons into calls of the store's functions. Answers come back through the store too: a call
 * sends a request, and the result it sets renders the new count. The inner component mounts when
 * the field opens and unmounts when it closes, so its effects begin and end with the search.
 */
import { ChevronDown, ChevronUp, Search, X } from 'lucide-react';
import { type KeyboardEvent, useEffect, useRef } from 'react';
import { useStore } from 'zustand';
import { IconButton } from '../kit/index.ts';
import { closeFind, FindStore, find, findText, unmark } from './find-store.ts';

/** Below the bar of a web page, while the user finds something in it. */
export function FindBar({ tabId, loading }: { tabId: string; loading: boolean }) {
  const isOpen = useStore(FindStore, (finding) => finding.tabId === tabId);
  return isOpen && <OpenFindBar key={tabId} tabId={tabId} loading={loading} />;
}

function OpenFindBar({ tabId, loading }: { tabId: string; loading: boolean }) {
  const { text, result, isCalled } = useStore(FindStore);
  const field = useRef<HTMLInputElement>(null);

  // After closeFind the store no longer names the tab, so this does nothing. When the bar goes
  // away with its page, the tab is still named and its marks are cleared.
  useEffect(() => () => unmark(tabId), [tabId]);

  // Runs at mount as well, so text kept from the last time is searched without typing.
  useEffect(() => {
    if (!loading) find('stay'); // also in the next page
  }, [loading]);

  useEffect(() => {
    if (!isCalled) return;
    field.current!.focus();
    field.current!.select();
    // Cleared so that the next openFind changes it again and brings the focus back, even while the
    // field is open.
    FindStore.setState({ isCalled: false });
  }, [isCalled]);

  function onKeyDown(event: KeyboardEvent) {
    // Enter and Escape belong to the input method while it composes a character.
    if (event.nativeEvent.isComposing) return;
    if (event.key === 'Escape') {
      event.stopPropagation(); // the workspace may itself lie over the screen, and stays
      closeFind();
    } else if (event.key === 'Enter' && event.target === field.current) {
      // Enter on a button is left to that button's own click, or one key press would act twice.
      find(event.shiftKey ? 'previous' : 'next');
    }
  }

  const isFound = Boolean(result?.count);
  return (
    <search className="browser-bar" onKeyDown={onKeyDown}>
      <div className="address">
        <Search />
        <input
          ref={field}
          aria-label="Find in page"
          placeholder="Find in page"
          value={text}
          maxLength={1_000}
          spellCheck={false}
          onChange={(event) => findText(event.target.value)}
        />
        <span role="status">{result && countText(result)}</span>
      </div>
      <IconButton label="Previous match" icon={<ChevronUp />} disabled={!isFound} onClick={() => find('previous')} />
      <IconButton label="Next match" icon={<ChevronDown />} disabled={!isFound} onClick={() => find('next')} />
      <IconButton label="Close find" icon={<X />} onClick={closeFind} />
    </search>
  );
}

function countText({ count, at, isCut }: { count: number; at: number; isCut: boolean }): string {
  // With count 5, at 2 and isCut true this reads "2 of 5+".
  return count === 0 ? 'No matches' : `${at} of ${count}${isCut ? '+' : ''}`;
}

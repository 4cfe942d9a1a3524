import { type RefObject, useEffect, useLayoutEffect, useRef } from 'react';

/** How far above its end a reader still counts as being there. */
const AT_END_PX = 24;

/** A tool call loads more of what it shows once it is open. Anything else opens in one step. */
const LOADING_PART = '.tool';

/**
 * Keeps the end of a growing thread in view while the reader is there; whoever reads further up, or opens a part of it,
 * keeps that place. The reader's own next message, named by its id, leads back to the end.
 */
export function useStayAtEnd(ownMessageId: string | undefined): RefObject<HTMLDivElement | null> {
  const thread = useRef<HTMLDivElement>(null);
  const isFollowing = useRef(true);

  // biome-ignore lint/correctness/useExhaustiveDependencies: a new message is the reason to follow again
  useLayoutEffect(() => {
    isFollowing.current = true;
    thread.current?.scrollTo({ top: thread.current.scrollHeight });
  }, [ownMessageId]);

  useEffect(() => {
    const element = thread.current;
    if (!element) return;
    let { scrollTop: lastTop, clientWidth: lastWidth } = element;
    let opened: { part: HTMLElement; height: number } | null = null;
    let place = readingPlace(element);
    const isAtEnd = () => element.scrollHeight - element.scrollTop - element.clientHeight < AT_END_PX;

    const onScroll = () => {
      if (element.clientWidth !== lastWidth || element.scrollTop === lastTop) return; // no doing of the reader
      // What grows below is no sign that the reader has left; only going up is.
      if (isAtEnd()) isFollowing.current = true;
      else if (element.scrollTop < lastTop) isFollowing.current = false;
      lastTop = element.scrollTop;
      place = readingPlace(element, opened?.part);
    };
    const onClick = ({ target }: Event) => {
      const part = partOpenedBy(target as Element);
      if (!part) return;
      opened = { part, height: part.offsetHeight };
      place = readingPlace(element, part);
    };
    const hasOpenedPartChanged = () => {
      if (!opened?.part.isConnected || opened.part.offsetHeight === opened.height) return false;
      const { part } = opened;
      opened = part.matches(LOADING_PART) ? { part, height: part.offsetHeight } : null;
      return true;
    };
    const sizes = new ResizeObserver(() => {
      const isSameWidth = element.clientWidth === lastWidth;
      lastWidth = element.clientWidth;
      if (hasOpenedPartChanged() && isSameWidth) isFollowing.current = isAtEnd();
      else if (isFollowing.current) element.scrollTop = element.scrollHeight;
      else if (!isSameWidth) element.scrollTop += place.moved();
      else return;
      lastTop = element.scrollTop; // a thread that got shorter is no reader who went up
    });

    element.addEventListener('scroll', onScroll, { passive: true });
    element.addEventListener('click', onClick, { capture: true });
    for (const part of [element, ...element.children]) sizes.observe(part);
    return () => {
      element.removeEventListener('scroll', onScroll);
      element.removeEventListener('click', onClick, { capture: true });
      sizes.disconnect();
    };
  }, []);

  return thread;
}

function partOpenedBy(pressed: Element): HTMLElement | null {
  const control = pressed.closest<HTMLElement>('summary, button');
  return (
    control && (control.closest<HTMLElement>(LOADING_PART) ?? control.closest('summary')?.parentElement ?? control)
  );
}

/** What the reader looks at: the opened part while it is in view, else the word at the top. */
function readingPlace(thread: Element, opened?: Element) {
  const { x, y, width, bottom } = thread.getBoundingClientRect();
  const top = opened?.getBoundingClientRect().y ?? 0;
  const mark = opened && top >= y && top < bottom ? opened : wordAt(x + width / 2, y + AT_END_PX);
  const height = () => (mark ? mark.getBoundingClientRect().y - thread.getBoundingClientRect().y : 0);
  const before = height();
  /** How far new lines have moved it. */
  return { moved: () => height() - before };
}

function wordAt(x: number, y: number): Range | null {
  const caret = document.caretPositionFromPoint(x, y);
  if (!(caret?.offsetNode instanceof Text)) return null;
  const range = document.createRange();
  range.setStart(caret.offsetNode, caret.offset);
  return range;
}

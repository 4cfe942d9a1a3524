import type { RefObject } from 'react';
import { useWideLayout } from '../shell/use-wide-layout.ts';
import { useWidth } from '../shell/use-width.ts';

const COMPACT_PAGE_WIDTH = 660;

/** Whether the list of chats has no room beside the conversation. */
export function useCompact(page: RefObject<HTMLElement | null>): boolean {
  const isWide = useWideLayout();
  const width = useWidth(page, COMPACT_PAGE_WIDTH);
  return !isWide || width < COMPACT_PAGE_WIDTH;
}

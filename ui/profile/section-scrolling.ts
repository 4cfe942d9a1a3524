import { type RefObject, useEffect } from 'react';
import { UiLogger } from '../app/ui-logger.ts';
import { PROFILE_SECTIONS, type ProfileSectionId } from './profile-sections.ts';
import { setActiveProfileSection } from './profile-stores.ts';

const log = UiLogger('profile');

/** Between the section bar, which stays at the top, and the card below it. */
const GAP_PX = 8;
/** A card this far below the bar is the one that is read. */
const REACH_PX = 40;

export const sectionAnchor = (id: ProfileSectionId) => `section-${id}`;

export function scrollToProfileSection(id: ProfileSectionId, isReducedMotion: boolean): void {
  const card = document.getElementById(sectionAnchor(id));
  const scroller = card && scrollerOf(card);
  if (!scroller) {
    log.warn(`no section to scroll to: ${id}`);
    return;
  }
  const top = card.getBoundingClientRect().top + scroller.scrollTop - barBottom(scroller) - GAP_PX;
  scroller.scrollTo({ top, behavior: isReducedMotion ? 'instant' : 'smooth' });
}

/** Keeps `ActiveProfileSection` at the section that the reader is at. */
export function useSectionInView(page: RefObject<HTMLElement | null>, isActive: boolean): void {
  useEffect(() => {
    const scroller = page.current && scrollerOf(page.current);
    if (!isActive || !scroller) return;
    const follow = () => setActiveProfileSection(sectionInView(scroller));
    follow();
    scroller.addEventListener('scroll', follow, { passive: true });
    return () => scroller.removeEventListener('scroll', follow);
  }, [page, isActive]);
}

/** The last one whose card has reached the top. At the end of the page that is the last one, however short it is. */
function sectionInView(scroller: Element): ProfileSectionId {
  const line = barBottom(scroller) + REACH_PX;
  const isAtEnd = scroller.scrollTop > 0 && scroller.scrollTop + scroller.clientHeight >= scroller.scrollHeight - 1;
  const reached = PROFILE_SECTIONS.filter(({ id }) => {
    const card = document.getElementById(sectionAnchor(id));
    return card && (isAtEnd || card.getBoundingClientRect().top <= line);
  });
  return reached.at(-1)?.id ?? 'personal';
}

/** Where it is while it is held at the top. */
function barBottom(scroller: Element): number {
  const height = scroller.querySelector('.section-bar')?.getBoundingClientRect().height ?? 0;
  return scroller.getBoundingClientRect().top + height;
}

const scrollerOf = (element: Element) => element.closest('.view');

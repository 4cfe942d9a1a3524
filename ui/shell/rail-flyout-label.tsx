import { type Ref, useEffect, useEffectEvent, useImperativeHandle, useRef, useState } from 'react';
import type { RailOverlayIcon } from '../../src/shared/interface/rail-overlay.ts';
import { callPlatform, watchPlatform } from '../bridge/calls.ts';
import { RAIL_ICONS } from './rail-icons.ts';

/** The press that closes a label may still be released on it. */
const LATE_CLICK_MS = 200;

export interface RailLabelControl {
  show(): void;
  /** The label stays while the pointer is on it. */
  leave(): void;
}

/**
 * The name beside an item of the collapsed sidebar. Native views would cover it in the page, so the main process
 * shows it above them; the copy here, which nobody sees, only tells how large it is.
 */
export function RailFlyoutLabel({
  label,
  icon,
  active = false,
  control,
  close,
}: {
  label: string;
  icon: RailOverlayIcon;
  active?: boolean;
  control: Ref<RailLabelControl>;
  close(): void;
}) {
  const [id] = useState(() => crypto.randomUUID());
  const copy = useRef<HTMLSpanElement>(null);
  const Icon = RAIL_ICONS[icon];

  const show = () => {
    const element = copy.current!;
    const iconInset = insetOfIcon(linkAround(element));
    element.style.paddingLeft = `${iconInset - element.clientLeft}px`;
    const { x, y, width, height } = element.getBoundingClientRect();
    const dark = document.documentElement.classList.contains('dark');
    callPlatform('window.railOverlay.show', {
      id,
      label,
      icon,
      iconInset,
      active,
      dark,
      bounds: { x, y, width, height },
    }).catch(close);
  };
  const leave = () => void callPlatform('window.railOverlay.hide', { id, delay: true }).catch(close);
  useImperativeHandle(control, () => ({ show, leave }));

  const showAgain = useEffectEvent(show);
  const closeNow = useEffectEvent(close);

  // biome-ignore lint/correctness/useExhaustiveDependencies: what the label shows, it must show anew
  useEffect(() => showAgain(), [label, icon, active]);

  useEffect(() => {
    const link = linkAround(copy.current!);
    const closing = new AbortController();
    const closeIfOpen = () => {
      if (!closing.signal.aborted) closeNow();
    };
    document.addEventListener('keydown', ({ key }) => key === 'Escape' && closeNow(), closing);
    const theme = new MutationObserver(() => showAgain());
    theme.observe(document.documentElement, { attributeFilter: ['class'] });
    const unwatch = watchPlatform(
      'window.railOverlay.events',
      {},
      (event) => {
        if (event.id !== id) return;
        if (event.action === 'activate') link.click();
        if (event.action === 'closed') closeIfOpen();
      },
      closeIfOpen,
    );
    return () => {
      closing.abort();
      theme.disconnect();
      setTimeout(unwatch, LATE_CLICK_MS);
      callPlatform('window.railOverlay.hide', { id, delay: false }).catch(() => {}); // it may be gone already
    };
  }, [id]);

  return (
    <span ref={copy} className="rail-flyout" aria-hidden>
      <Icon />
      {label}
    </span>
  );
}

const linkAround = (element: HTMLElement) => element.closest('a')!;

/** From the link's left edge. The layout width holds also while the icon is animated. */
function insetOfIcon(link: HTMLElement): number {
  const icon = link.querySelector('svg')!;
  const { left, width } = icon.getBoundingClientRect();
  const layoutWidth = Number.parseFloat(getComputedStyle(icon).width);
  return left + width / 2 - layoutWidth / 2 - link.getBoundingClientRect().left;
}

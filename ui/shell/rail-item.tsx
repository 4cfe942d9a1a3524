/*
 * Renders one sidebar link in two forms, chosen by whether labels is given. With null the name
 * stands inside the link. Otherwise the link gets its name as aria-label and takes the pointer and
 * focus handlers that labels makes for its id. Those handlers set openId, and the item whose id
 * equals it draws the flyout.
 */
import type { ReactNode } from 'react';
import { Link } from 'react-router';
import type { RailOverlayIcon } from '../../src/shared/interface/rail-overlay.ts';
import { SelectionIndicator } from '../kit/index.ts';
import { RailFlyoutLabel } from './rail-flyout-label.tsx';
import { RAIL_ICONS } from './rail-icons.ts';
import type { useRailLabels } from './rail-labels.ts';

/** One destination of the sidebar. */
export function RailItem({
  id,
  label,
  icon,
  path,
  current = false,
  labels,
  children,
}: {
  /**
   * Must differ between items that share one labels object, or two flyouts would open together.
   */
  id: string;
  label: string;
  icon: RailOverlayIcon;
  path: string;
  current?: boolean;
  /** Given while the sidebar is collapsed and shows names only beside itself. */
  labels: ReturnType<typeof useRailLabels> | null;
  children?: ReactNode;
}) {
  const Icon = RAIL_ICONS[icon];
  return (
    <Link
      className="nav-item"
      to={path}
      aria-current={current ? 'page' : undefined}
      aria-label={labels ? label : undefined}
      {...labels?.handlersOf(id)}
    >
      {current && <SelectionIndicator id="rail" />}
      <Icon aria-hidden />
      {!labels && (
        <span className="ellipsis" title={label}>
          {label}
        </span>
      )}
      {children}
      {labels?.openId === id && (
        <RailFlyoutLabel label={label} icon={icon} active={current} control={labels.control} close={labels.close} />
      )}
    </Link>
  );
}

import {
  Box,
  Clock,
  LayoutGrid,
  type LucideIcon,
  MessageCircle,
  Settings,
  ShieldCheck,
  Smartphone,
  User,
} from 'lucide-react';
import type { RailOverlayIcon, RailOverlayLabel } from '../../src/shared/interface/rail-overlay.ts';

const ICONS: Record<RailOverlayIcon, LucideIcon> = {
  chat: MessageCircle,
  apps: LayoutGrid,
  user: User,
  clock: Clock,
  box: Box,
  access: ShieldCheck,
  phone: Smartphone,
  settings: Settings,
};
const BORDER = 1;

export function RailLabel({
  label: { label, icon, iconInset, active },
  onEnter,
  onActivate,
}: {
  label: RailOverlayLabel;
  onEnter(): void;
  onActivate(): void;
}) {
  const Icon = ICONS[icon];
  return (
    <button
      type="button"
      className="rail-label"
      style={{ paddingLeft: iconInset - BORDER }}
      aria-current={active ? 'page' : undefined}
      onPointerEnter={onEnter}
      onPointerMove={onEnter}
      onMouseDown={(event) => event.preventDefault()} // the focus stays where it is
      onClick={onActivate}
    >
      <Icon size={18} aria-hidden />
      {label}
    </button>
  );
}

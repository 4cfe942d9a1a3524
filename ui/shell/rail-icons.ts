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
import type { RailOverlayIcon } from '../../src/shared/interface/rail-overlay.ts';

/** The drawings of the sidebar, which the label beside it shows again. */
export const RAIL_ICONS: Record<RailOverlayIcon, LucideIcon> = {
  chat: MessageCircle,
  apps: LayoutGrid,
  user: User,
  clock: Clock,
  box: Box,
  access: ShieldCheck,
  phone: Smartphone,
  settings: Settings,
};

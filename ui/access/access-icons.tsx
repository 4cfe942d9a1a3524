/*
 * Turns icon names and ids into coloured tiles. `ConnectorIcon` and `AppIcon` each choose a name
 * and a tone, and both hand them to `AccessIcon`, which looks the name up and draws it.
 */
import {
  AppWindow,
  Bell,
  Briefcase,
  Calendar,
  Clipboard,
  Clock,
  Database,
  FileText,
  Folder,
  Globe,
  Heart,
  type LucideIcon,
  Mail,
  MessageSquare,
  Monitor,
  Package,
  Sparkles,
  User,
} from 'lucide-react';
import type { ConnectorView } from '../../src/shared/access-state.ts';
import { classNames } from '../kit/index.ts';

/**
 * `Partial` makes a lookup possibly undefined, so that code using it has to deal with names that
 * are not listed.
 */
export const ACCESS_ICONS: Partial<Record<string, LucideIcon>> = {
  globe: Globe,
  user: User,
  database: Database,
  folder: Folder,
  'app-window': AppWindow,
  sparkles: Sparkles,
  'message-square': MessageSquare,
  briefcase: Briefcase,
  clipboard: Clipboard,
  clock: Clock,
  bell: Bell,
  calendar: Calendar,
  heart: Heart,
  mail: Mail,
  'file-text': FileText,
  monitor: Monitor,
  package: Package,
};

/**
 * Red is left out here, since `ConnectorIcon` uses it for a problem.
 */
const GROUP_TONES = { account: 'accent', data: 'green', desktop: 'purple', 'app-data': 'amber' } as const;

interface IconProps {
  icon: string;
  tone?: 'accent' | 'green' | 'purple' | 'amber' | 'red';
  /** For the head of a page. */
  isLarge?: boolean | undefined;
}

export function AccessIcon({ icon, tone, isLarge }: IconProps) {
  // A name without an entry still gets a picture, the app window.
  const Icon = ACCESS_ICONS[icon] ?? AppWindow;
  return (
    <span className={classNames('tile', tone && `tone-${tone}`, isLarge && 'tile-large')}>
      <Icon />
    </span>
  );
}

export function ConnectorIcon({
  connector: { id, icon, group },
  hasProblem = false,
  isLarge,
}: {
  connector: ConnectorView;
  hasProblem?: boolean;
  isLarge?: boolean;
}) {
  const tone = hasProblem ? 'red' : GROUP_TONES[group];
  // The connector "ai" gets the sparkles whatever icon it names itself.
  return <AccessIcon icon={id === 'ai' ? 'sparkles' : icon} tone={tone} isLarge={isLarge} />;
}

const APP_ICONS = new Map([
  ['chat', 'message-square'],
  ['jobs', 'briefcase'],
]);

/**
 * "chat" becomes "message-square"; an id outside the map, such as "notes", becomes "package".
 */
export function AppIcon({ appId, isLarge }: { appId: string; isLarge?: boolean }) {
  return <AccessIcon icon={APP_ICONS.get(appId) ?? 'package'} tone="amber" isLarge={isLarge} />;
}

/*
 * Picks the tile for one tool call from its service label, with exceptions for file writes,
 * running app calls and failed phone calls.
 */
import {
  CalendarClock,
  Database,
  FilePen,
  Folder,
  Globe,
  LayoutGrid,
  Link,
  ListTodo,
  type LucideIcon,
  Search,
  Settings,
  Smartphone,
  User,
  Wrench,
} from 'lucide-react';
import type { ChatToolRow } from '../../../src/shared/sdk/index.ts';
import { classNames, Spinner } from '../../kit/index.ts';

const SERVICE_ICONS: Record<string, LucideIcon> = {
  Browser: Globe,
  'Web search': Search,
  Sources: Link,
  Plan: ListTodo,
  Filesystem: Folder,
  Files: Folder,
  Profile: User,
  Schedules: CalendarClock,
  Apps: LayoutGrid,
  Database,
  Settings,
  Phone: Smartphone,
};

/** The tile before a call. Takes the row as it is shown, not as it was recorded. */
export function ToolIcon({ row: { service, state, details } }: { row: ChatToolRow }) {
  // The recorded tool name wins over the service, so fs_write shows a pen whatever its service is.
  // A service with no entry in the table gets the wrench.
  const Icon = details?.name === 'fs_write' ? FilePen : (SERVICE_ICONS[service] ?? Wrench);
  return (
    <span className={classNames('tool-icon', service === 'Phone' && state === 'failed' && 'tone-red')} title={service}>
      {service === 'Apps' && state === 'running' ? <Spinner /> : <Icon />}
    </span>
  );
}

/*
 * Maps each kind of workspace tab to its icon; the Record type makes a forgotten kind a type
 * error.
 */
import { AppWindow, File, Globe, ListTodo, type LucideIcon, SquareMenu } from 'lucide-react';
import type { WorkspaceTab } from './pane-tabs.ts';

export const TAB_KIND_ICONS: Record<WorkspaceTab['kind'], LucideIcon> = {
  tasks: ListTodo,
  job: ListTodo,
  file: File,
  app: AppWindow,
  'app-preview': AppWindow,
  page: Globe,
  record: SquareMenu,
};

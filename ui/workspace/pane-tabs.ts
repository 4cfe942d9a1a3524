/*
 * Turns what a workspace has open into one flat list of tabs, without reading a store. The open
 * file, the mini app and the tasks have no resource behind them and get fixed ids, while the other
 * tabs keep the id of their resource. A file's name is cut from its path first, and its label is
 * then derived from that name.
 */
import type { WorkspaceResource } from '../../src/shared/platform-contracts/workspace.ts';
import type { WorkspaceAppChoice } from './pane-stores.ts';

// No resource has an id like these.
export const TASKS_TAB_ID = '\0tasks';
export const FILE_TAB_ID = '\0file';
export const APP_TAB_ID = '\0app';
export const NEW_TAB_ID = '\0new-tab';
export const TOOL_TAB_ID = '\0tool';

export interface WorkspaceTab {
  id: string;
  kind: 'tasks' | 'file' | 'app' | 'app-preview' | 'page' | 'record' | 'job';
  title: string;
  /** What it is, in a word or two. */
  detail: string;
  /**
   * Left out, not empty, when a page has no address.
   */
  url?: string;
}

export interface TabSources {
  /** Whether the workspace is that of a chat. */
  chat: boolean;
  /** The path of the open file. */
  file: string | null;
  app: WorkspaceAppChoice | null;
  resources: WorkspaceResource[];
  /**
   * The job comes separately: one that is only among the resources gets no tab.
   */
  job?: WorkspaceResource | null;
}

export function workspaceTabs({ chat, file, app, resources, job }: TabSources): WorkspaceTab[] {
  // Null and an empty path both stay falsy, and so give no file tab.
  const fileName = file && fileNameOf(file);
  const ofKind = (kind: WorkspaceResource['kind']) => resources.filter((it) => it.kind === kind);
  // The order of these entries is the order of the tabs. Previews without preview data and pages
  // that are not live are skipped.
  return [
    ...(chat ? [{ id: TASKS_TAB_ID, kind: 'tasks', title: 'Tasks', detail: 'Plan and sources' } as const] : []),
    ...(fileName ? [{ id: FILE_TAB_ID, kind: 'file', title: fileName, detail: fileKindLabel(fileName) } as const] : []),
    ...(app ? [{ id: APP_TAB_ID, kind: 'app', title: app.name, detail: 'Mini app' } as const] : []),
    ...ofKind('app-preview')
      .filter((it) => it.preview)
      .map(({ id, title }) => ({ id, kind: 'app-preview', title, detail: 'App preview' }) as const),
    ...ofKind('browser')
      .filter((it) => it.live)
      .map(({ id, title, url }) => ({
        id,
        kind: 'page' as const,
        title: title || url || 'Application page',
        detail: 'Web page',
        ...(url && { url }),
      })),
    ...ofKind('record').map(({ id, title }) => ({ id, kind: 'record', title, detail: 'Record' }) as const),
    ...(job ? [{ id: job.id, kind: 'job', title: job.title, detail: 'Task' } as const] : []),
  ];
}

/** The last part of a path, or the whole path when it ends in a slash. */
export function fileNameOf(path: string): string {
  // Without a slash lastIndexOf gives -1, so the slice starts at 0 and keeps the whole name. For
  // "a/" the slice is empty and the path itself is used.
  return path.slice(path.lastIndexOf('/') + 1) || path;
}

const FILE_KINDS: Record<string, string> = {
  md: 'Text file',
  txt: 'Text file',
  csv: 'Text file',
  json: 'Text file',
  pdf: 'PDF',
  png: 'Image',
  jpg: 'Image',
  jpeg: 'Image',
  webp: 'Image',
  gif: 'Image',
};

export function fileKindLabel(name: string): string {
  // The dot needs a character before it, so ".png" has no extension, while "a.PDF" gives "pdf".
  // The s flag lets that character be a line break, which a file name may contain.
  const extension = /.\.([^.]*)$/s.exec(name)?.[1]?.toLowerCase() ?? '';
  // A plain lookup would also find inherited properties such as "constructor" and return something
  // that is no label.
  return Object.hasOwn(FILE_KINDS, extension) ? FILE_KINDS[extension]! : 'File';
}

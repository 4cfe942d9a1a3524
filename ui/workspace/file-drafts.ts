import { useStore } from 'zustand';
import { createStore } from 'zustand/vanilla';
import type { FilePreview } from './file-preview.ts';

/** A change of a file that is not saved yet. */
export interface FileDraft {
  text: string;
  /** The file as the user began to change it. A newer one is not overwritten. */
  file: FilePreview;
}

/** By path. They may hold anything private, and so last only as long as the page. */
const FileDraftStore = createStore<Record<string, FileDraft | undefined>>(() => ({}));

export function useFileDraft(path: string): FileDraft | undefined {
  return useStore(FileDraftStore, (drafts) => drafts[path]);
}

export function keepFileDraft(path: string, draft: FileDraft): void {
  FileDraftStore.setState({ [path]: draft });
}

/** With a text, only if the user has not written on since. */
export function forgetFileDraft(path: string, text?: string): void {
  const { [path]: draft, ...others } = FileDraftStore.getState();
  if (text === undefined || text === draft?.text) FileDraftStore.setState(others, true);
}

export function forgetFileDrafts(): void {
  FileDraftStore.setState({}, true);
}

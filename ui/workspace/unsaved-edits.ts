import { useStore } from 'zustand';
import { createStore } from 'zustand/vanilla';
import type { FilePreview } from './file-preview.ts';
import { withLineEndsOf } from './line-ends.ts';

/** A change of a file that is not saved yet. */
export interface UnsavedEdit {
  text: string;
  /** The file as the user began to change it. A newer one is not overwritten. */
  file: FilePreview;
  /** A newer file has kept the text from being saved. While the user looks at that file, the editor is closed. */
  refused?: 'open' | 'closed';
}

/** By path. They may hold anything private, and so last only as long as the page. */
const UnsavedEditStore = createStore<Record<string, UnsavedEdit | undefined>>(() => ({}));

export function useUnsavedEdit(path: string): UnsavedEdit | undefined {
  return useStore(UnsavedEditStore, (edits) => edits[path]);
}

export function keepUnsavedEdit(path: string, edit: UnsavedEdit): void {
  UnsavedEditStore.setState({ [path]: edit });
}

export function markEditRefused(path: string): void {
  const edit = UnsavedEditStore.getState()[path];
  if (edit) keepUnsavedEdit(path, { ...edit, refused: 'open' });
}

/** An edit that was taken back changes nothing, though a text field has written its line ends anew. */
export function isChanged({ text, file }: UnsavedEdit): boolean {
  return withLineEndsOf(file.content, text) !== file.content;
}

export function holdsUnsavedEdit(): boolean {
  return Object.values(UnsavedEditStore.getState()).some((edit) => edit && isChanged(edit));
}

/** Gives up the change, but not one that was refused: the next editor of the file goes on with it. */
export function closeEdit(path: string): void {
  const edit = UnsavedEditStore.getState()[path];
  if (edit?.refused) keepUnsavedEdit(path, { ...edit, refused: 'closed' });
  else forgetUnsavedEdit(path);
}

/** With a text, only if the user has not written on since. */
export function forgetUnsavedEdit(path: string, text?: string): void {
  const { [path]: edit, ...others } = UnsavedEditStore.getState();
  if (text === undefined || text === edit?.text) UnsavedEditStore.setState(others, true);
}

/** For a user who only looked. Later, the file may read otherwise. */
export function forgetEditWithoutChange(path: string): void {
  const edit = UnsavedEditStore.getState()[path];
  if (edit && !isChanged(edit)) forgetUnsavedEdit(path);
}

export function forgetUnsavedEdits(): void {
  UnsavedEditStore.setState({}, true);
}

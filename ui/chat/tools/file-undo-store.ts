import { createStore } from 'zustand/vanilla';
import { capClient } from '../../bridge/calls.ts';
import { failureText } from '../../bridge/failure-text.ts';
import { type FileChange, fileChangeKey, undoFileChange } from './file-changes.ts';

export interface UndoAction {
  state: 'busy' | 'done' | 'conflict' | 'error';
  /** The same in every try, so that a repeat after a lost answer changes nothing. */
  requestKey: string;
  error: string;
}

/** What became of the user's undos, by `fileChangeKey`: a change is shown in more than one place. */
export const FileUndoStore = createStore<{ actions: ReadonlyMap<string, UndoAction> }>(() => ({ actions: new Map() }));

/** How many changes the user has undone. */
export function countUndone({ actions }: { actions: ReadonlyMap<string, UndoAction> }): number {
  return [...actions.values()].filter(({ state }) => state === 'done').length;
}

/** Does nothing for a change whose undo runs or has ended, unless it failed. */
export async function undo(change: FileChange): Promise<void> {
  const key = fileChangeKey(change.path, change.revision);
  const last = FileUndoStore.getState().actions.get(key);
  if (last && last.state !== 'error') return;
  const requestKey = last?.requestKey ?? crypto.randomUUID();
  const show = (state: UndoAction['state'], error = '') =>
    FileUndoStore.setState(({ actions }) => ({ actions: new Map(actions).set(key, { state, requestKey, error }) }));

  show('busy');
  const disk = capClient('chat');
  const operations = {
    write: (args: Parameters<typeof disk.call<'fs.write'>>[1]) => disk.call('fs.write', args),
    remove: (args: Parameters<typeof disk.call<'fs.remove'>>[1]) => disk.call('fs.remove', args),
  };
  try {
    const { state } = await undoFileChange(change, operations, requestKey);
    show(state === 'ok' ? 'done' : 'conflict');
  } catch (error) {
    show('error', failureText(error, 'Could not undo this change.'));
  }
}

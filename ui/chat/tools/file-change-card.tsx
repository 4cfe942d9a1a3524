/*
 * Shows one recorded file change as a diff with line counts and an undo button. The card holds no
 * state of its own: it reads the undo action from FileUndoStore, and the button calls undo, which
 * writes its progress there. Cards for the same path and revision therefore show the same outcome,
 * which UndoOutcome puts into words.
 */
import { useStore } from 'zustand';
import { Button } from '../../kit/index.ts';
import { counted } from '../counted.ts';
import { inPlace } from '../in-place.tsx';
import { type FileChange, fileChangeKey, lineDiff } from './file-changes.ts';
import { FileUndoStore, type UndoAction, undo } from './file-undo-store.ts';
import { ScrollingText } from './recorded-text.tsx';

const MARKS = { added: '+', removed: '−', context: ' ' };

export function FileChangeCard({ change }: { change: FileChange }) {
  const { path, revision, before } = change;
  // Undefined until the first undo of this change. The button works then and again after an error,
  // so a failed undo can be retried; busy, done and conflict keep it disabled.
  const action = useStore(FileUndoStore, ({ actions }) => actions.get(fileChangeKey(path, revision)));
  const diff = lineDiff(change);
  // Context lines are in the diff but not in the counts: turning "1\n2" into "one\n2" gives 1
  // removed and 1 added.
  const count = (kind: 'added' | 'removed') => counted(diff.filter((line) => line.kind === kind).length, 'line');
  return (
    <section className="tool-card">
      <dl className="facts">
        <dt>Tool</dt>
        <dd>Files, write</dd>
        <dt>File</dt>
        <dd>{path}</dd>
      </dl>
      <div>
        <p className="muted">{before === null ? 'Created file' : 'Changed lines'}</p>
        <ScrollingText className="diff" aria-label="Recorded file change">
          {inPlace(diff, ({ kind, text }) => (
            <span className={kind}>{`${MARKS[kind]} ${text || ' '}`}</span>
          ))}
        </ScrollingText>
      </div>
      <p className="muted">{`${count('removed')} removed · ${count('added')} added`}</p>
      <footer>
        <Button size="sm" disabled={action !== undefined && action.state !== 'error'} onClick={() => undo(change)}>
          {action?.state === 'busy' ? 'Undoing…' : action?.state === 'done' ? 'Change undone' : 'Undo change'}
        </Button>
        <UndoOutcome action={action} isNewFile={before === null} />
      </footer>
    </section>
  );
}

/**
 * Says nothing while the undo runs, because the button's own label already tells that.
 */
function UndoOutcome({ action, isNewFile }: { action: UndoAction | undefined; isNewFile: boolean }) {
  if (!action || action.state === 'busy') return null;
  if (action.state === 'done') {
    return <p role="status">{isNewFile ? 'The created file was removed.' : 'The previous text was restored.'}</p>;
  }
  const conflict = 'This file changed after this tool call. Undo did not change the current file.';
  // Only conflict and error get this far, and an error brings its own text.
  return (
    <p className="field-error" role="alert">
      {action.state === 'conflict' ? conflict : action.error}
    </p>
  );
}

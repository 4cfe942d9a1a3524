/*
 * Shows one file of the virtual disk and lets the user edit, save, undo or ask about it. What is
 * read comes from useVirtualFile, while the text being edited lives in the store of unsaved edits,
 * so it outlasts this component. Editing pairs the text with the file as it was when the user
 * began, and a save goes by that file, not by the newest one read. A save that meets a newer file
 * leaves a refused edit behind, which cancelling hides and the next editing takes up again.
 */
import { File } from 'lucide-react';
import { useEffect, useState } from 'react';
import { useStore } from 'zustand';
import { isChatWorkspace, parseWorkspaceKey } from '../../src/shared/workspace-contracts.ts';
import { useConversation } from '../chat/conversations.ts';
import { countUndone, FileUndoStore } from '../chat/tools/file-undo-store.ts';
import { Button, Failure, ignoreDoubleClick, inputClass, Loading } from '../kit/index.ts';
import { closeWorkspaceSheet, setChatFocus } from '../shell/layout-store.ts';
import type { FilePreview } from './file-preview.ts';
import { withLineEndsOf } from './line-ends.ts';
import { askAboutFile, WorkspaceFileSelection } from './pane-stores.ts';
import { fileNameOf } from './pane-tabs.ts';
import {
  closeEdit,
  forgetEditWithoutChange,
  forgetUnsavedEdit,
  isChanged,
  keepUnsavedEdit,
  useUnsavedEdit,
} from './unsaved-edits.ts';
import { useVirtualFile } from './use-virtual-file.ts';

/** A file of the virtual disk. A small text can be edited in place. */
export function WorkspaceFileView({ workspaceKey, path }: { workspaceKey: string; path: string }) {
  const openings = useStore(WorkspaceFileSelection, (it) => it.openings);
  const finishedCalls = useFinishedCalls(workspaceKey); // each may have written the file
  const undone = useStore(FileUndoStore, countUndone); // each may have changed it back
  // A new string makes useVirtualFile read again. The spaces keep the counts apart: 1 and 12 would
  // otherwise read the same as 11 and 2.
  const occasion = `${openings} ${finishedCalls} ${undone}`;
  const { file, error, isSaving, readAgain, save, undo } = useVirtualFile(path, occasion);
  const edit = useUnsavedEdit(path);
  // A refused edit that was closed stays in the store but is not shown, so that the user sees the
  // current file. Its text comes back with the Edit button.
  const draft = edit?.refused === 'closed' ? undefined : edit;
  const [hasBegun, setHasBegun] = useState(false); // here, rather than before the user left the file
  const name = fileNameOf(path);
  const isSaved = !draft || !isChanged(draft);

  // Runs as a cleanup, when the view goes or the path changes. An edit with real changes stays in
  // the store and is shown again when the file is.
  useEffect(() => () => forgetEditWithoutChange(path), [path]);

  return (
    <article className="pane-body file-view">
      <header className="pane-head">
        <span className="tile">
          <File />
        </span>
        <div className="row-text">
          <h2 className="ellipsis" title={name}>
            {name}
          </h2>
          <p className="row-line ellipsis" title={path}>
            {path}
          </p>
        </div>
      </header>
      {!file && !error && <Loading>Loading file…</Loading>}
      {file && <FileNotes file={file} isSaved={isSaved} />}
      {file && !draft && <FileContent file={file} name={name} />}
      {draft && (
        <textarea
          className={`${inputClass} file-text`}
          aria-label="File contents"
          value={draft.text}
          disabled={isSaving}
          // biome-ignore lint/a11y/noAutofocus: the user has asked to edit it
          autoFocus={hasBegun}
          spellCheck={false}
          onChange={(event) => keepUnsavedEdit(path, { ...draft, text: event.target.value })}
        />
      )}
      {error && (
        <Failure>
          {error}
          {!file && (
            <Button size="sm" onClick={readAgain}>
              Try again
            </Button>
          )}
        </Failure>
      )}
      {(file || draft) && (
        <footer className="buttons" onClickCapture={ignoreDoubleClick}>
          {draft && (
            <>
              <Button
                variant="primary"
                disabled={isSaving}
                onClick={async () => {
                  // The draft brings the file it was begun on, whose revision the save expects.
                  // Taking the latest file instead would overwrite changes that the user has never
                  // seen.
                  const { text, file: read } = draft;
                  // A text field hands back bare LF, so the line ends of the file are put back
                  // before saving. The store is asked to forget the draft's own text, not the
                  // converted one, because it compares with what it holds. If the save fails, the
                  // draft stays.
                  if (await save(withLineEndsOf(read.content, text), read)) forgetUnsavedEdit(path, text);
                }}
              >
                {isSaving ? 'Saving…' : 'Save'}
              </Button>
              <Button
                disabled={isSaving}
                onClick={() => {
                  // Drops an ordinary draft for good, but only hides a refused one.
                  closeEdit(path);
                  // This also clears the message that a failed save has left.
                  readAgain(); // it may have changed meanwhile
                }}
              >
                Cancel
              </Button>
            </>
          )}
          {file && !draft && (
            <>
              <Button
                disabled={file.readOnly || file.truncated || file.preview !== 'text'}
                onClick={() => {
                  // Only an edit begun in this view takes the focus; a draft found again on coming
                  // back does not.
                  setHasBegun(true);
                  // A closed refused edit goes on with its old text, but now on the current file.
                  // The new entry has no refused mark and carries the current revision, so the
                  // next save is no longer turned down for the earlier conflict.
                  keepUnsavedEdit(path, { text: edit?.text ?? file.content, file });
                }}
              >
                Edit
              </Button>
              <Button
                onClick={() => {
                  askAboutFile(workspaceKey, path);
                  setChatFocus('none');
                  closeWorkspaceSheet(); // it would cover the chat
                }}
              >
                Ask about this file
              </Button>
              {undo && (
                <Button variant="ghost" disabled={isSaving} onClick={undo}>
                  Undo edit
                </Button>
              )}
            </>
          )}
        </footer>
      )}
    </article>
  );
}

/** How many tool calls of the chat are done. */
function useFinishedCalls(workspaceKey: string): number {
  // The hook has to run on each render, so a workspace that is not a chat passes null rather than
  // skipping the call.
  const { view } = useConversation(isChatWorkspace(workspaceKey) ? parseWorkspaceKey(workspaceKey).item : null);
  return view?.messages.flatMap(({ tools }) => tools).filter(({ state }) => state === 'done').length ?? 0;
}

function FileNotes({ file, isSaved }: { file: FilePreview; isSaved: boolean }) {
  return (
    <div className="small muted">
      <p>
        {isSaved ? 'Saved on this computer' : 'Not saved yet'}
        {file.readOnly && ' · Read only'}
      </p>
      {file.truncated && file.preview === 'text' && <p>This preview shows the first 64 KiB. Editing is disabled.</p>}
    </div>
  );
}

/**
 * An image comes first, whatever the preview field says.
 */
function FileContent({ file, name }: { file: FilePreview; name: string }) {
  if (file.image) return <ImagePreview image={file.image} name={name} />;
  if (file.preview === 'text') return <pre className="file-text">{file.content}</pre>;
  return <p className="muted">No preview is available for this file. You can still ask Chat to use it.</p>;
}

function ImagePreview({ image, name }: { image: Blob; name: string }) {
  const [address, setAddress] = useState<string>();
  // The address keeps the blob in memory until it is revoked, so each one made here is given back
  // when the image changes or the view goes.
  useEffect(() => {
    const made = URL.createObjectURL(image);
    setAddress(made);
    return () => URL.revokeObjectURL(made);
  }, [image]);
  // There is no address on the first render, as the effect runs only after it.
  return address && <img className="file-image" src={address} alt={name} />;
}

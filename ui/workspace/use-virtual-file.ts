import { useEffect, useState } from 'react';
import { RegistryError } from '../../src/shared/sdk/registry-error.ts';
import { FILE_CALL_LIMIT_BYTES } from '../../src/shared/size-limits.ts';
import { capClient } from '../bridge/calls.ts';
import { failureText } from '../bridge/failure-text.ts';
import { type FilePreview, readVirtualFilePreview } from './file-preview.ts';
import { markEditRefused } from './unsaved-edits.ts';

/**
 * One file of the virtual disk, with the way to write its text and to take that back once. It is read anew whenever the
 * occasion is another one.
 */
export function useVirtualFile(path: string, occasion: string) {
  const [file, setFile] = useState<FilePreview | null>(null);
  const [readError, setReadError] = useState('');
  const [error, setError] = useState('');
  const [isSaving, setSaving] = useState(false);
  const [lastEdit, setLastEdit] = useState<{ before: string; revision: string } | null>(null);
  const [attempt, setAttempt] = useState(0);

  // biome-ignore lint/correctness/useExhaustiveDependencies: each attempt and each occasion reads anew
  useEffect(() => {
    if (isSaving) return; // what is read meanwhile may be older than what is saved
    let isGone = false;
    readVirtualFilePreview(path, file).then(
      (read) => {
        if (isGone) return;
        setFile(read);
        setReadError('');
      },
      (failure) => {
        if (isGone) return;
        if (failure instanceof RegistryError && failure.code === 'not_found') setFile(null); // it was removed
        setReadError(failureText(failure, 'Could not read this file.'));
      },
    );
    return () => {
      isGone = true;
    };
  }, [path, attempt, occasion, isSaving]);

  /** Whether the text is now the file's. It takes the place only of the file as it was read, never of a newer one. */
  async function write(content: string, read: FilePreview, before: string | null): Promise<boolean> {
    if (isSaving) return false;
    const text = read.mark + content;
    if (new TextEncoder().encode(text).length > FILE_CALL_LIMIT_BYTES) {
      setError('This editor can save up to 64 KiB of text.');
      return false;
    }
    const put = (expectedRevision: string | null) =>
      capClient('chat').call('fs.write', {
        path,
        content: text,
        encoding: 'utf8',
        truncate: true,
        expectedRevision,
        requestKey: crypto.randomUUID(),
      });
    setError('');
    setSaving(true);
    try {
      let { state, entry } = await put(read.revision);
      if (state === 'conflict' && !entry) ({ state, entry } = await put(null)); // deleted or renamed meanwhile
      if (state === 'conflict' || !entry) {
        markEditRefused(path);
        setError('This file changed. Close the editor and open the current file before saving. Your draft is kept.');
        return false;
      }
      setFile({ ...read, content, revision: entry.revision });
      setLastEdit(before === null ? null : { before, revision: entry.revision });
      return true;
    } catch (failure) {
      setError(failureText(failure, 'Could not save this file.'));
      return false;
    } finally {
      setSaving(false);
    }
  }

  return {
    file,
    error: error || readError,
    isSaving,
    readAgain: () => {
      setError('');
      setReadError('');
      setAttempt(attempt + 1);
    },
    save: (content: string, read: FilePreview) => write(content, read, read.content),
    undo: file && lastEdit?.revision === file.revision ? () => write(lastEdit.before, file, null) : null,
  };
}

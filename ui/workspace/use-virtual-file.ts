import { useEffect, useState } from 'react';
import { errorMessage } from '../../src/shared/error-message.ts';
import { capClient } from '../bridge/calls.ts';
import { type FilePreview, readVirtualFilePreview } from './file-preview.ts';

const SAVE_LIMIT_BYTES = 65_536;

/** One file of the virtual disk, with the way to write its text and to take that back once. */
export function useVirtualFile(path: string) {
  const [file, setFile] = useState<FilePreview | null>(null);
  const [error, setError] = useState('');
  const [isSaving, setSaving] = useState(false);
  const [undoText, setUndoText] = useState<string | null>(null);
  const [attempt, setAttempt] = useState(0);

  // biome-ignore lint/correctness/useExhaustiveDependencies: each attempt reads anew
  useEffect(() => {
    let isGone = false;
    readVirtualFilePreview(path).then(
      (read) => isGone || setFile(read),
      (failure) => isGone || setError(errorMessage(failure) || 'Could not read this file.'),
    );
    return () => {
      isGone = true;
    };
  }, [path, attempt]);

  /** Whether the text is now the file's. */
  async function write(content: string, nextUndoText: string | null): Promise<boolean> {
    if (!file || isSaving) return false;
    const text = file.mark + content;
    if (new TextEncoder().encode(text).length > SAVE_LIMIT_BYTES) {
      setError('This editor can save up to 64 KiB of text.');
      return false;
    }
    setError('');
    setSaving(true);
    try {
      const { state, entry } = await capClient('chat').call('fs.write', {
        path,
        content: text,
        encoding: 'utf8',
        truncate: true,
        expectedRevision: file.revision,
        requestKey: crypto.randomUUID(),
      });
      if (state === 'conflict' || !entry) {
        setError('This file changed. Close the editor and open the current file before saving. Your draft is kept.');
        return false;
      }
      setFile({ ...file, content, revision: entry.revision });
      setUndoText(nextUndoText);
      return true;
    } catch (failure) {
      setError(errorMessage(failure) || 'Could not save this file.');
      return false;
    } finally {
      setSaving(false);
    }
  }

  return {
    file,
    error,
    isSaving,
    clearError: () => setError(''),
    retry: () => {
      setError('');
      setAttempt(attempt + 1);
    },
    save: (content: string) => write(content, file?.content ?? null),
    undo: undoText === null ? null : () => write(undoText, null),
  };
}

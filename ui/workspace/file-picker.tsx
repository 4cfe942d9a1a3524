/*
 * Lets the user walk through the folders of the virtual disk, filter them, type a path or bring in
 * a file of this computer, and hands the chosen path to its owner. The current folder drives
 * everything: changing it makes the hook load the new entries, which the search then filters on
 * each render. Copying a file ends in the same callback as picking one. Errors of loading and of
 * copying share one state, which the next copy or change of folder clears.
 */
import { ChevronRight, File, Folder } from 'lucide-react';
import { useEffect, useRef, useState } from 'react';
import { useStore } from 'zustand';
import { callPlatform, capClient } from '../bridge/calls.ts';
import { failureText } from '../bridge/failure-text.ts';
import { Button, Failure, ignoreDoubleClick, Loading } from '../kit/index.ts';
import { copyFileToDisk } from './copy-file.ts';
import { PaneButton } from './pane-button.tsx';
import { WorkspaceFileSelection } from './pane-stores.ts';
import { fileNameOf } from './pane-tabs.ts';
import { matchesSearch, PickerSection } from './picker-section.tsx';

const TOP = '/';

interface Listed {
  path: string;
  kind: 'file' | 'directory';
  size: number;
}

/** Picks a file of the virtual disk, or copies one of this computer there. */
export function FilePicker({ onOpen, onBack }: { onOpen(path: string): void; onBack(): void }) {
  // Going up cuts the last part off: /a/b becomes /a, and /a becomes an empty text, which is
  // replaced by the top.
  const [place, setPlace] = useState(TOP);
  const [search, setSearch] = useState('');
  const [isCopying, setCopying] = useState(false);
  const { entries, isLoading, error, setError } = useFolder(place);
  const recent = useStore(WorkspaceFileSelection, (files) => files.recent);
  const chooser = useRef<HTMLInputElement>(null);

  // Either kind of work disables the button that chooses a file, so no second copy starts from it,
  // and holds back the note that no files match.
  const isBusy = isLoading || isCopying;
  const isTop = place === TOP;
  const shownRecent = isTop ? recent.filter((path) => matchesSearch(path, search)) : [];
  const shown = entries.filter(({ path }) => matchesSearch(path, search));
  // A search that begins with a slash also counts as a path, which Enter or the button opens just
  // as typed, whether or not it is listed.
  const isPath = search.startsWith('/');

  async function copy(file: globalThis.File): Promise<void> {
    // Held from before the wait, because React empties the ref when the picker goes, while the
    // element itself can still tell whether it is in the page.
    const input = chooser.current!;
    setError('');
    setCopying(true);
    try {
      const path = await copyFileToDisk(file);
      if (input.isConnected) onOpen(path); // else the picker was closed meanwhile
    } catch (failure) {
      setError(failureText(failure, 'The file could not open.'));
    } finally {
      setCopying(false);
    }
  }

  return (
    <PickerSection
      label="Open a file"
      title="Open a file"
      searchName="Virtual disk path"
      placeholder="Search files or type a path"
      search={search}
      onSearch={setSearch}
      onEnter={() => isPath && onOpen(search)}
      onBack={onBack}
    >
      {isPath && <Button onClick={() => onOpen(search)}>Open file</Button>}
      {shownRecent.length > 0 && (
        <section>
          <h3 className="list-label">Recent files</h3>
          <ul className="list">
            {shownRecent.map((path) => (
              <li key={path}>
                <PaneButton
                  icon={<File />}
                  title={fileNameOf(path)}
                  line={path}
                  more={<ChevronRight className="row-more" />}
                  onClick={() => onOpen(path)}
                />
              </li>
            ))}
          </ul>
        </section>
      )}
      <section>
        <header className="list-head">
          <h3 className="list-label ellipsis">{isTop ? 'Zivra disk' : place}</h3>
          {!isTop && (
            <Button size="sm" variant="ghost" onClick={() => setPlace(place.slice(0, place.lastIndexOf('/')) || TOP)}>
              Parent folder
            </Button>
          )}
        </header>
        {error && <Failure>{error}</Failure>}
        {shown.length > 0 && (
          <ul className="list" onClickCapture={ignoreDoubleClick}>
            {shown.map(({ path, kind, size }) => (
              <li key={path}>
                {kind === 'directory' ? (
                  <PaneButton
                    icon={<Folder />}
                    title={fileNameOf(path)}
                    more={<ChevronRight className="row-more" />}
                    onClick={() => {
                      setPlace(path);
                      // The old search would otherwise go on filtering the folder just opened and
                      // might hide all of it.
                      setSearch('');
                    }}
                  />
                ) : (
                  <PaneButton
                    icon={<File />}
                    title={fileNameOf(path)}
                    more={<span className="row-line">{size.toLocaleString()} bytes</span>}
                    onClick={() => onOpen(path)}
                  />
                )}
              </li>
            ))}
          </ul>
        )}
        {isBusy && <Loading>Loading files…</Loading>}
        {!isBusy && !error && shown.length === 0 && <p className="muted">No files match.</p>}
      </section>
      <div>
        <input
          ref={chooser}
          type="file"
          hidden
          onChange={({ target }) => {
            // Must be taken before the value is cleared, which empties the list of files. Without
            // a chosen file there is nothing to copy.
            const file = target.files?.[0];
            if (file) void copy(file);
            target.value = ''; // so that the same file can be chosen again
          }}
        />
        <Button disabled={isBusy} onClick={() => chooser.current!.click()}>
          Choose from this computer
        </Button>
        <p className="footnote">Files are copied to Zivra disk on this computer.</p>
      </div>
    </PickerSection>
  );
}

/** What lies in a folder of the disk. The entries stay until it is known what the next folder holds. */
function useFolder(place: string) {
  const [entries, setEntries] = useState<Listed[]>([]);
  // Starts as true so that the first render, before the effect has run, does not claim that no
  // files match.
  const [isLoading, setLoading] = useState(true);
  const [error, setError] = useState('');
  useEffect(() => {
    // Belongs to one run of the effect. If the user goes from /a to /b and /a answers last, its
    // entries, its error and the end of its loading are all ignored.
    let isGone = false;
    setError('');
    setLoading(true);
    listFolder(place)
      .then(
        (found) => isGone || setEntries(found),
        (failure) => {
          if (isGone) return;
          // After a failure the entries of the previous folder would stand under the name of this
          // one.
          setEntries([]);
          setError(failureText(failure, 'Files could not load.'));
        },
      )
      .finally(() => isGone || setLoading(false));
    return () => {
      isGone = true;
    };
  }, [place]);
  return { entries, isLoading, error, setError };
}

async function listFolder(path: string): Promise<Listed[]> {
  if (path === TOP) {
    const { mounts } = await callPlatform('vfs.mounts', {});
    // The top is made up of the mounts, each shown as a folder. Their size is never seen, since
    // only rows of files print one.
    return mounts.map((mount) => ({ path: mount.path, kind: 'directory', size: 0 }));
  }
  const entries: Listed[] = [];
  let cursor: string | null | undefined;
  // Collects every page before returning, so a failure on a later page rejects the whole list
  // rather than leaving it short. With full pages, 250 entries take three calls of 100, 100 and
  // 50.
  do {
    // The first request carries no cursor at all, rather than an undefined one.
    const page = await capClient('chat').call('fs.list', { path, limit: 100, ...(cursor && { cursor }) });
    entries.push(...page.entries);
    cursor = page.nextCursor;
  } while (cursor);
  return entries;
}

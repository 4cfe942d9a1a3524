import { Trash2 } from 'lucide-react';
import { type ReactNode, useId, useRef, useState } from 'react';
import { Button, ConfirmDialog, IconButton, ignoreDoubleClick } from '../kit/index.ts';
import { TokenChip } from './token-chip.tsx';

/** The entries of a list field, one block each, with ways to add and to remove one. */
export function EntryList<Entry extends { id: string }>({
  entries,
  token,
  addLabel,
  removeLabel,
  newEntry,
  onChange,
  children,
}: {
  entries: Entry[];
  /** Of the entry at this position from 1; null where its name is sent as it is. */
  token: ((position: number) => string) | null;
  addLabel: string;
  removeLabel: string;
  newEntry(): Entry;
  onChange(entries: Entry[]): void;
  children(entry: Entry, change: (part: Partial<Entry>) => void): ReactNode;
}) {
  const list = useRef<HTMLDivElement>(null);
  const addButton = useRef<HTMLButtonElement>(null);
  const headingId = useId();
  const [doomed, setDoomed] = useState<Entry | null>(null);

  function add() {
    onChange([...entries, newEntry()]);
    focusNextFrame(() => list.current?.lastElementChild?.querySelector('input'));
  }

  function remove(index: number) {
    setDoomed(null);
    focusNextFrame(() => addButton.current); // the pressed button goes with its entry
    if (index >= 0) onChange(entries.toSpliced(index, 1)); // an agent may have removed it meanwhile
  }

  return (
    // What is removed is gone, and the next one moves up.
    <div onClickCapture={ignoreDoubleClick}>
      <div ref={list}>
        {entries.map((entry, index) => (
          <fieldset
            key={entry.id ?? index /* an agent may have stored an entry without one */}
            className="entry"
            aria-labelledby={`${headingId}-${index}`}
          >
            <header>
              <h3 id={`${headingId}-${index}`}>Entry {entries.length > 1 && index + 1}</h3>
              {token && <TokenChip token={token(index + 1)} />}
              <IconButton
                label={removeLabel}
                icon={<Trash2 />}
                onClick={() => (isBlank(entry) ? remove(index) : setDoomed(entry))}
              />
            </header>
            {children(entry, (part) => onChange(entries.with(index, { ...entry, ...part })))}
          </fieldset>
        ))}
      </div>
      <Button ref={addButton} size="sm" onClick={add}>
        {addLabel}
      </Button>
      {doomed && (
        <ConfirmDialog
          title={`${removeLabel}?`}
          message="The whole entry will be removed from your profile. This can't be undone."
          confirmLabel="Remove"
          destructive
          onconfirm={() => remove(entries.findIndex((it) => it === doomed || (it.id && it.id === doomed.id)))}
          oncancel={() => setDoomed(null)}
        />
      )}
    </div>
  );
}

/** Whether the user has written nothing in it. */
function isBlank({ id: _, ...parts }: { id: string }): boolean {
  return Object.values(parts)
    .flat()
    .every((it) => it === undefined || it === null || it === '');
}

/** For what the next frame will show. */
export function focusNextFrame(find: () => HTMLElement | null | undefined): void {
  requestAnimationFrame(() => find()?.focus());
}

export function Named({ label, wide, children }: { label: string; wide?: boolean; children: ReactNode }) {
  return (
    // biome-ignore lint/a11y/noLabelWithoutControl: the control is what it is given
    <label className={wide ? 'named wide' : 'named'}>
      <span className="label">{label}</span>
      {children}
    </label>
  );
}

/*
 * Edits the work experience entries of one profile field, each with a list of bullets. EntryList
 * handles the entries, and Bullets handles the lines within one. A changed line travels up as a
 * new bullets array, then as a part of its entry, then as a copy of the whole field. Nothing is
 * kept here, so an edit shows only once the parent passes the new field back.
 */
import { X } from 'lucide-react';
import { useId, useRef } from 'react';
import type { ProfileField } from '../../src/shared/sdk/index.ts';
import { Button, IconButton } from '../kit/index.ts';
import { EntryList, focusNextFrame, Named } from './entry-list.tsx';
import { bulletsOf, type ExperienceEntry, entriesValue } from './field-values.ts';
import { DateInput, TextInput } from './text-inputs.tsx';

const newEntry = (): ExperienceEntry => {
  // The one empty bullet gives a line to write in at once, and the entry still counts as blank
  // when it is removed.
  return { id: `exp-${Date.now()}`, company: '', title: '', startDate: '', bullets: [''] };
};

export function ExperienceEditor({
  field,
  token,
  onChange,
}: {
  field: ProfileField;
  token: ((position: number) => string) | null;
  onChange(field: ProfileField): void;
}) {
  return (
    <EntryList
      entries={entriesValue<ExperienceEntry>(field)}
      token={token}
      addLabel="+ Add Experience"
      removeLabel="Remove role"
      newEntry={newEntry}
      onChange={(value) => onChange({ ...field, value })}
    >
      {(entry, change) => (
        <>
          <div className="entry-fields">
            <Named label="Title">
              <TextInput value={entry.title ?? ''} onChange={(title) => change({ title })} />
            </Named>
            <Named label="Company">
              <TextInput value={entry.company ?? ''} onChange={(company) => change({ company })} />
            </Named>
            <Named label="Start Date">
              <DateInput isMonth value={entry.startDate ?? ''} onChange={(startDate) => change({ startDate })} />
            </Named>
            <Named label="End Date">
              <DateInput isMonth value={entry.endDate ?? ''} onChange={(endDate) => change({ endDate })} />
            </Named>
          </div>
          <Bullets bullets={bulletsOf(entry)} onChange={(bullets) => change({ bullets })} />
        </>
      )}
    </EntryList>
  );
}

function Bullets({ bullets, onChange }: { bullets: string[]; onChange(bullets: string[]): void }) {
  const list = useRef<HTMLUListElement>(null);
  const labelId = useId();
  // Looked up anew at each call, since lines come and go. The selector leaves out the remove
  // buttons, so positions match those in bullets.
  const inputs = () => list.current?.querySelectorAll<HTMLElement>('input, textarea') ?? [];

  function add() {
    onChange([...bullets, '']);
    // The new line is not in the page until the parent has passed the longer list back, hence the
    // wait for a frame.
    focusNextFrame(() => [...inputs()].at(-1));
  }

  function remove(index: number) {
    // Of three bullets, removing index 0 focuses input 0, which then shows the former second
    // bullet. Removing index 2 focuses input 1, from min(2, 1), because input 2 disappears. A
    // single bullet has no remove button, so the position never falls below 0.
    inputs()[Math.min(index, bullets.length - 2)]?.focus(); // the last line is the one that goes
    onChange(bullets.toSpliced(index, 1));
  }

  return (
    <div>
      <span className="label" id={labelId}>
        Bullets
      </span>
      <ul ref={list} className="bullets" aria-labelledby={labelId}>
        {bullets.map((bullet, index) => (
          // biome-ignore lint/suspicious/noArrayIndexKey: a line is nothing but its place
          <li key={index}>
            <TextInput
              aria-label={`Bullet ${index + 1}`}
              value={bullet}
              onChange={(text) => onChange(bullets.with(index, text))}
            />
            {bullets.length > 1 && <IconButton label="Remove bullet" icon={<X />} onClick={() => remove(index)} />}
          </li>
        ))}
      </ul>
      <Button size="sm" variant="ghost" onClick={add}>
        + Add bullet
      </Button>
    </div>
  );
}

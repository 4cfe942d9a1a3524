/*
 * Edits the education entries of one profile field. EntryList draws the blocks and adds, changes
 * and removes entries, while this component supplies the inputs. An edit goes up as a part of one
 * entry, is merged into a new array there, and leaves here as a copy of the field with that array
 * as its value.
 */
import type { ProfileField } from '../../src/shared/sdk/index.ts';
import { EntryList, Named } from './entry-list.tsx';
import { type EducationEntry, entriesValue } from './field-values.ts';
import { DateInput, NumberInput, TextInput } from './text-inputs.tsx';

const newEntry = (): EducationEntry => {
  // All parts but the id start empty, so EntryList removes an untouched entry without asking; a
  // preset value here would bring up the confirmation.
  return { id: `edu-${Date.now()}`, school: '', degree: '', field: '', startDate: '', endDate: '' };
};

export function EducationEditor({
  field,
  token,
  onChange,
}: {
  field: ProfileField;
  token: ((position: number) => string) | null;
  onChange(field: ProfileField): void;
}) {
  // Stored entries may lack parts despite their type, so the text and date inputs fall back to an
  // empty string.
  return (
    <EntryList
      entries={entriesValue<EducationEntry>(field)}
      token={token}
      addLabel="+ Add Education"
      removeLabel="Remove school"
      newEntry={newEntry}
      onChange={(value) => onChange({ ...field, value })}
    >
      {(entry, change) => (
        <div className="entry-fields">
          <Named label="School">
            <TextInput value={entry.school ?? ''} onChange={(school) => change({ school })} />
          </Named>
          <Named label="Degree">
            <TextInput value={entry.degree ?? ''} onChange={(degree) => change({ degree })} />
          </Named>
          <Named label="Field of Study">
            <TextInput value={entry.field ?? ''} onChange={(subject) => change({ field: subject })} />
          </Named>
          <Named label="GPA">
            <NumberInput value={entry.gpa} onChange={(gpa) => change({ gpa })} />
          </Named>
          <Named label="Start Date">
            <DateInput isMonth value={entry.startDate ?? ''} onChange={(startDate) => change({ startDate })} />
          </Named>
          <Named label="End Date">
            <DateInput isMonth value={entry.endDate ?? ''} onChange={(endDate) => change({ endDate })} />
          </Named>
          <Named label="Coursework" wide>
            <TextInput value={entry.coursework ?? ''} onChange={(coursework) => change({ coursework })} />
          </Named>
        </div>
      )}
    </EntryList>
  );
}

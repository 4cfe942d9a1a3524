/*
 * Asks for the label, type and privacy category of a new profile field and hands the finished
 * field to onSubmit; it stores nothing itself. The category follows the label and the type until
 * the user picks one. The type also decides the starting value and whether options are asked for.
 */
import { type FormEvent, useState } from 'react';
import type { ProfileField } from '../../src/shared/sdk/index.ts';
import { Button, dialogPanelClass, inputClass, Modal } from '../kit/index.ts';
import { Named } from './entry-list.tsx';
import { startingValue } from './field-values.ts';
import { guessPiiType } from './guess-pii-type.ts';
import { PII_CATEGORIES, PROFILE_FIELD_TYPES } from './profile-sections.ts';

type FieldType = ProfileField['fieldType'];
type Category = (typeof PII_CATEGORIES)[number];

/** Where the label says nothing: the names in these lists are private, too. */
const CATEGORY_OF_TYPE: Partial<Record<FieldType, Category>> = { education: 'school', experience: 'employer' };

export function AddFieldDialog({
  profileId,
  onSubmit,
  onCancel,
}: {
  profileId: string;
  onSubmit(field: ProfileField): void;
  onCancel(): void;
}) {
  const [label, setLabel] = useState('');
  const [type, setType] = useState<FieldType>('text');
  const [options, setOptions] = useState('');
  // Null means no choice yet. A picked 'none' is a choice as well, so no guess overrules it.
  const [chosen, setChosen] = useState<Category | null>(null);
  const [suggested, setSuggested] = useState<Category>('none');
  // The first that is not null wins: the user's pick, the label, the type, then the last guess.
  // With the type 'education', the label 'Email' gives 'email', and the label 'Notes' gives
  // 'school'.
  const category = chosen ?? guessPiiType(label) ?? CATEGORY_OF_TYPE[type] ?? suggested;
  const name = label.trim();

  function submit(event: FormEvent) {
    // Without this the browser would submit the form itself and load the page anew.
    event.preventDefault();
    // A label of spaces only counts as empty.
    if (name === '') return;
    // Options typed before a switch to another type are not sent along, and the category 'none' is
    // stored as null.
    onSubmit({
      id: crypto.randomUUID(),
      profileId,
      label: name,
      fieldType: type,
      value: startingValue(type),
      options: type === 'select' ? optionsOf(options) : null,
      piiType: category === 'none' ? null : category,
      sortOrder: 0,
    });
  }

  return (
    <Modal aria-label="Add Field" panelClassName={`${dialogPanelClass} dialog-form`} onClose={onCancel}>
      <h3>Add Field</h3>
      <form onSubmit={submit}>
        <Named label="Label">
          <input
            className={inputClass}
            placeholder="e.g. Full Name, Phone Number"
            autoComplete="off"
            value={label}
            onChange={({ target }) => {
              setLabel(target.value);
              // Keeps the last guess when the label no longer matches: 'Phone' cut back to 'Pho'
              // still shows 'phone' for a text field.
              setSuggested(guessPiiType(target.value) ?? suggested);
            }}
          />
        </Named>
        <Named label="Type">
          <select className={inputClass} value={type} onChange={(event) => setType(event.target.value as FieldType)}>
            {PROFILE_FIELD_TYPES.map((it) => (
              <option key={it} value={it}>
                {inWords(it)}
              </option>
            ))}
          </select>
        </Named>
        <Named label="PII Category">
          <select
            className={inputClass}
            value={category}
            onChange={(event) => setChosen(event.target.value as Category)}
          >
            {PII_CATEGORIES.map((it) => (
              <option key={it} value={it}>
                {inWords(it)}
              </option>
            ))}
          </select>
        </Named>
        {type === 'select' && (
          <Named label="Options (comma or newline separated)">
            <textarea
              className={inputClass}
              rows={3}
              placeholder="Option 1, Option 2, Option 3"
              value={options}
              onChange={(event) => setOptions(event.target.value)}
            />
          </Named>
        )}
        <footer>
          <Button onClick={onCancel}>Cancel</Button>
          <Button type="submit" variant="primary" disabled={name === ''}>
            Add
          </Button>
        </footer>
      </form>
    </Modal>
  );
}

/**
 * Keeps the order in which the options were first written: 'A, B, A,' gives 'A' and 'B'. Without
 * any text the list is empty.
 */
function optionsOf(text: string): string[] {
  const options = text.split(/[,\n]/).map((option) => option.trim());
  // The options are trimmed before they reach the Set, or 'A' and ' A' would count as two.
  return [...new Set(options)].filter(Boolean);
}

/**
 * Holds the codes that a capital first letter alone would not make readable; others need no entry,
 * as 'phone' becomes 'Phone' in inWords.
 */
const WORDS: Partial<Record<FieldType | Category, string>> = { url: 'URL', work_auth: 'Work authorization' };

function inWords(code: FieldType | Category): string {
  return WORDS[code] ?? code.charAt(0).toUpperCase() + code.slice(1);
}

/*
 * Edits a single profile field in the control that fits its type. Education and experience lists
 * go to editors of their own; the rest become a row with label, control, error text and token.
 * `FieldControl` reports just the new value, `FieldRow` puts it into a copy of the field, and the
 * copy goes up through `onChange`. Nothing is held here, so what is shown always follows the field
 * passed in.
 */
import { ShieldCheck, Trash2 } from 'lucide-react';
import { memo, useId } from 'react';
import type { ProfileField } from '../../src/shared/sdk/index.ts';
import { Badge, classNames, IconButton, inputClass } from '../kit/index.ts';
import { EducationEditor } from './education-editor.tsx';
import { ExperienceEditor } from './experience-editor.tsx';
import { addressValue, isEmailField, phoneValue, problemWith, textValue } from './field-values.ts';
import { isSentUnlikeSaid } from './profile-sections.ts';
import { companyToken, schoolToken } from './redaction-preview-lines.ts';
import { DateInput, TextInput } from './text-inputs.tsx';
import { TokenChip } from './token-chip.tsx';

interface FieldEditorProps {
  field: ProfileField;
  /** What the AI sees in place of the value. */
  token: string | undefined;
  /** Whether a profile without it is not complete. */
  missing: boolean;
  /**
   * Receives a complete field, not a change to one. It should keep its identity between drawings,
   * or the memo below has no effect.
   */
  onChange(field: ProfileField): void;
  /**
   * Called with the id by the delete button of a row; the parent asks for confirmation before it
   * removes anything.
   */
  onDelete(fieldId: string): void;
}

/** Edits one field in place. Only the one that changes is drawn again. */
export const ProfileFieldEditor = memo(function ProfileFieldEditor(props: FieldEditorProps) {
  const { field, onChange } = props;
  // The names in a list are only hidden where the field has a category.
  if (field.fieldType === 'education') {
    return <EducationEditor field={field} token={field.piiType ? schoolToken : null} onChange={onChange} />;
  }
  if (field.fieldType === 'experience') {
    return <ExperienceEditor field={field} token={field.piiType ? companyToken : null} onChange={onChange} />;
  }
  return <FieldRow {...props} />;
});

function FieldRow({ field, token, missing, onChange, onDelete }: FieldEditorProps) {
  const { id, label, piiType } = field;
  // Unique per row, so that label, control and error text can refer to each other even when two
  // fields have the same label.
  const controlId = useId();
  // Recomputed from the field at each drawing. A problem is displayed but does not hold back the
  // change.
  const problem = problemWith(field);
  return (
    <>
      <div className="field-row">
        <label htmlFor={controlId}>
          {label}
          {piiType && !token && (
            <span className="private-mark" title="Private">
              <ShieldCheck aria-label="Private" />
            </span>
          )}
        </label>
        <div className={classNames(missing && 'missing')}>
          <FieldControl
            field={field}
            id={controlId}
            problemId={problem ? `${controlId}-problem` : undefined}
            onChange={(value) => onChange({ ...field, value })}
          />
          {problem && (
            <p className="field-error" id={`${controlId}-problem`}>
              {problem}
            </p>
          )}
        </div>
        <span className="field-aside">
          {token && <TokenChip token={token} />}
          {isSentUnlikeSaid(field) && (
            <Badge tone="amber" title="This field has no PII category, so the AI reads the answer.">
              Sent as it is
            </Badge>
          )}
        </span>
      </div>
      <IconButton label={`Delete ${label}`} icon={<Trash2 />} onClick={() => onDelete(id)} />
    </>
  );
}

function FieldControl({
  field,
  id,
  problemId,
  onChange,
}: {
  field: ProfileField;
  id: string;
  problemId: string | undefined;
  /**
   * The shape depends on the type: an object for phone and address, text for the others.
   */
  onChange(value: unknown): void;
}) {
  const { fieldType, label } = field;
  // Links the control to its error text for screen readers. It is spread on the phone number and
  // on the plain text input, but not on the remaining controls.
  const checked = { 'aria-invalid': problemId !== undefined, 'aria-describedby': problemId };
  const text = textValue(field);
  if (fieldType === 'phone') {
    // Each input spreads the parsed phone before its own part, so typing a number keeps the
    // country code and the reverse.
    const phone = phoneValue(field);
    return (
      <fieldset className="phone-parts" aria-label={label}>
        <TextInput
          id={id}
          type="tel"
          aria-label="Country code"
          placeholder="+1"
          value={phone.countryCode ?? ''}
          onChange={(countryCode) => onChange({ ...phone, countryCode })}
        />
        <TextInput
          {...checked}
          type="tel"
          aria-label="Phone number"
          placeholder="Phone number"
          value={phone.number ?? ''}
          onChange={(number) => onChange({ ...phone, number })}
        />
      </fieldset>
    );
  }
  if (fieldType === 'address') {
    // The field's label points at the first input, since an id may occur just once; the others are
    // named by `aria-label`. A change replaces one part and keeps the other three.
    const address = addressValue(field);
    return (
      <fieldset className="address-parts" aria-label={label}>
        {ADDRESS_PARTS.map(([part, name], index) => (
          <TextInput
            key={part}
            id={index === 0 ? id : undefined}
            aria-label={name}
            placeholder={name}
            value={address[part] ?? ''}
            onChange={(value) => onChange({ ...address, [part]: value })}
          />
        ))}
      </fieldset>
    );
  }
  if (fieldType === 'select') {
    // A stored answer that is not among the options gets an entry of its own. Without it the
    // select would fall back to its first entry and look unanswered although a value is stored.
    const options = field.options ?? [];
    return (
      <select id={id} className={inputClass} value={text} onChange={(event) => onChange(event.target.value)}>
        <option value="">-- Select --</option>
        {text !== '' && !options.includes(text) && <option>{text}</option>}
        {options.map((option) => (
          <option key={option}>{option}</option>
        ))}
      </select>
    );
  }
  if (fieldType === 'boolean') {
    // Both true and 'true' tick the box. A change is stored as the text 'true' or 'false', and
    // `isFieldFilled` counts either as an answer.
    const isYes = String(field.value) === 'true';
    return (
      <span className="choice">
        <input
          id={id}
          type="checkbox"
          className="check"
          checked={isYes}
          onChange={(event) => onChange(String(event.target.checked))}
        />
        {isYes ? 'Yes' : 'No'}
      </span>
    );
  }
  // The remaining types end here or in the text input below, which also takes any type without a
  // branch of its own.
  if (fieldType === 'date') return <DateInput id={id} value={text} onChange={onChange} />;
  return (
    <TextInput {...checked} id={id} type={isEmailField(field) ? 'email' : 'text'} value={text} onChange={onChange} />
  );
}

/**
 * The keys are those of the stored address, and `isFieldFilled` reads the same four. The order is
 * that of the inputs, and the first one takes the id of the label. `as const` keeps the keys
 * literal, so that they can index the address.
 */
const ADDRESS_PARTS = [
  ['city', 'City'],
  ['state', 'State'],
  ['country', 'Country'],
  ['postalCode', 'Postal Code'],
] as const;

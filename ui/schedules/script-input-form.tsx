/*
 * Draws a control for each property of a script's schema, either as a plain list of fields or as
 * compact rows. The form holds no input itself: `fieldsOf` binds each property to its present
 * value and to a change function that hands a whole new input to the parent. `Control` picks the
 * element by type, and `useOptional` decides whether the control of an optional value is visible.
 * An optional value that is left out is missing from the input, not stored as empty.
 */
import { X } from 'lucide-react';
import { type FocusEvent, useId, useRef, useState } from 'react';
import { flushSync } from 'react-dom';
import { Button, focusFirstIn, IconButton, inputClass, labelClass, Switch } from '../kit/index.ts';
import {
  type InputProperty,
  type InputValue,
  type ScriptInput,
  type ScriptInputSchema,
  startingValue,
  withValue,
} from './script-input.ts';
import './script-input-form.css';

interface FormProps {
  schema: ScriptInputSchema;
  input: ScriptInput;
  /**
   * Receives the complete new input, not just the changed value; the parent has to pass it back as
   * `input` for the change to show.
   */
  onChange(input: ScriptInput): void;
}

/** One control for each value that a script takes. The form around it checks them when it is submitted. */
export function ScriptInputForm({ layout = 'plain', ...props }: FormProps & { layout?: 'plain' | 'rows' }) {
  return layout === 'rows' ? <InputRows {...props} /> : <PlainInput {...props} />;
}

function PlainInput(props: FormProps) {
  const fields = fieldsOf(props);
  return (
    <fieldset className="script-input">
      <legend className={labelClass}>Script input</legend>
      {fields.length === 0 && <p className="small muted">This script needs no input.</p>}
      {fields.map((field) =>
        field.isRequired ? (
          <RequiredField key={field.name} {...field} />
        ) : (
          <OptionalField key={field.name} {...field} />
        ),
      )}
    </fieldset>
  );
}

function InputRows(props: FormProps) {
  const fields = fieldsOf(props);
  const hasRequired = fields.some((it) => it.isRequired);
  return (
    <fieldset className="function-input">
      <legend className="list-label">Function input</legend>
      {fields.length === 0 && <p className="small muted">This function needs no input.</p>}
      {fields.length > 0 && (
        <>
          <ul className="list">
            {fields.map((field) => (
              <FieldRow key={field.name} {...field} />
            ))}
          </ul>
          <p className="footnote">
            {hasRequired
              ? 'Required values must be set. Optional values use the function defaults when left out.'
              : 'All optional. Leave one out and the function uses its own default.'}
          </p>
        </>
      )}
    </fieldset>
  );
}

interface Field {
  name: string;
  property: InputProperty;
  isRequired: boolean;
  /**
   * Undefined means left out. Null, false and an empty string are real values.
   */
  value: InputValue | undefined;
  onChange(value: InputValue | undefined): void;
}

function fieldsOf({ schema, input, onChange }: FormProps): Field[] {
  return Object.entries(schema.properties).map(([name, property]) => ({
    name,
    property,
    isRequired: schema.required.includes(name),
    value: input[name],
    // Passing undefined makes `withValue` drop the name from the input altogether.
    onChange: (value) => onChange(withValue(input, name, value)),
  }));
}

function RequiredField(field: Field) {
  const { name, property } = field;
  const id = useId();
  const isFlag = property.type === 'boolean';
  // `required` in the browser refuses an empty text, yet an empty string is valid where the schema
  // sets no `minLength` or sets 0. So only a text with a minimum of 1 or more must be filled in,
  // while a number always must.
  const mustHaveText = property.type !== 'string' || !!property.minLength;
  return (
    <div className={isFlag ? 'choice' : 'named'}>
      <label htmlFor={id} className={isFlag ? undefined : labelClass}>
        {name} (required)
      </label>
      <Control {...field} id={id} isRequired={mustHaveText} />
    </div>
  );
}

function OptionalField(field: Field) {
  const { name, property } = field;
  // The checkbox uses `choose`, which takes effect at once, and the control uses `type`, which
  // keeps it in place while its value is briefly undefined.
  const { isShown, choose, type, onBlur } = useOptional(field);
  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: it only sees the focus go
    <div className="include" onBlur={onBlur}>
      <label className="choice">
        <input
          type="checkbox"
          className="check"
          checked={isShown}
          onChange={({ target }) => choose(target.checked ? startingValue(property) : undefined)}
        />
        Include {name}
      </label>
      {isShown && <Control {...field} label={name} onChange={type} />}
    </div>
  );
}

const TYPE_WORDS = { string: 'Text', number: 'Number', boolean: 'On or off', null: 'Null' };

/**
 * A required row shows its control from the start, even for a number that has no value yet. The
 * buttons to set a value and to leave it out therefore appear for optional values only.
 */
function FieldRow(field: Field) {
  const { name, property, isRequired } = field;
  const { isShown, choose, type, onBlur } = useOptional(field);
  const row = useRef<HTMLLIElement>(null);

  /** The pressed button goes, so the focus moves to what comes in its place. */
  function chooseInPlace(value: InputValue | undefined) {
    // React would otherwise render later, and the focus would be sought in the old content of the
    // row. `flushSync` puts the new control or button into the DOM first.
    flushSync(() => choose(value));
    focusFirstIn(row.current!);
  }

  return (
    <li ref={row} tabIndex={-1} className="input-row" onBlur={onBlur}>
      <span>
        <b className="mono">{name}</b>
        <small>
          {TYPE_WORDS[property.type]}
          {isRequired && ' · Required'}
        </small>
      </span>
      {isShown ? (
        <Control {...field} label={name} isSwitch onChange={type} />
      ) : (
        <Button size="sm" aria-label={`Set ${name}`} onClick={() => chooseInPlace(startingValue(property))}>
          Set
        </Button>
      )}
      {isShown && !isRequired && (
        <IconButton label={`Leave out ${name}`} icon={<X />} onClick={() => chooseInPlace(undefined)} />
      )}
    </li>
  );
}

/**
 * Whether the control of a value is there. An emptied number leaves the input at once, its control only with the
 * focus: the "-" of a negative number counts as empty too.
 */
function useOptional({ isRequired, value, onChange }: Field) {
  // Keeps the control of an optional value alive while it is empty. If the user deletes the 5 in a
  // number field, the value becomes undefined and this true, so the field stays; when the focus
  // leaves, it turns false and the field goes.
  const [isTyping, setIsTyping] = useState(false);
  // Both functions report the value and differ only in the flag. `choose` sets it to false, so a
  // value that is left out by button or checkbox disappears without waiting for the focus.
  const change = (isNowTyping: boolean) => (next: InputValue | undefined) => {
    setIsTyping(isNowTyping);
    onChange(next);
  };
  return {
    isShown: isRequired || value !== undefined || isTyping,
    choose: change(false),
    type: change(true),
    onBlur({ currentTarget, relatedTarget }: FocusEvent) {
      const next = relatedTarget ?? document.activeElement; // still the same one when the whole window loses the focus
      // A move within the same field or row, such as from the number to its button, does not end
      // the typing.
      if (!currentTarget.contains(next)) setIsTyping(false);
    },
  };
}

/**
 * The caller's `onChange` comes after the spread field and so replaces the field's own, which is
 * how `type` gets between. `isRequired` matters for numbers and texts only.
 */
function Control({
  property,
  value,
  isRequired,
  id,
  label,
  isSwitch,
  onChange,
}: Field & {
  /**
   * Set where a separate label points to the control by `htmlFor`; the other callers give `label`
   * instead.
   */
  id?: string /** Where no label stands around it. */;
  label?: string;
  isSwitch?: boolean;
}) {
  switch (property.type) {
    case 'null':
      return <span className="mono">null</span>;
    case 'boolean': {
      // Shared by the switch and the checkbox, so both act alike. A value that is still undefined
      // shows as off.
      const props = {
        id,
        'aria-label': label,
        checked: value === true,
        onChange: ({ target }: { target: HTMLInputElement }) => onChange(target.checked),
      };
      return isSwitch ? <Switch {...props} /> : <input type="checkbox" className="check" {...props} />;
    }
    case 'number':
      // The browser reports an empty string for text that is not yet a number, such as "-", and
      // `valueAsNumber` would be NaN then. So that case is passed on as undefined. The limits are
      // attributes for the browser's check on submit; a number outside them still reaches the
      // input while typing.
      return (
        <input
          type="number"
          step="any"
          id={id}
          className={inputClass}
          aria-label={label}
          min={property.minimum}
          max={property.maximum}
          required={isRequired}
          value={typeof value === 'number' ? value : ''}
          onChange={({ target }) => onChange(target.value === '' ? undefined : target.valueAsNumber)}
        />
      );
    case 'string':
      // Unlike a number, an emptied text is passed on as an empty string, so it stays part of the
      // input.
      return (
        <input
          id={id}
          className={inputClass}
          aria-label={label}
          minLength={property.minLength}
          maxLength={property.maxLength}
          required={isRequired}
          value={typeof value === 'string' ? value : ''}
          onChange={({ target }) => onChange(target.value)}
        />
      );
  }
}

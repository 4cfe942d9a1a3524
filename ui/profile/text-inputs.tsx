import { type ChangeEvent, type ComponentProps, useState } from 'react';
import { inputClass } from '../kit/index.ts';

type InputProps = Omit<ComponentProps<'input'>, 'value' | 'onChange' | 'type'>;

type TextAttributes = Pick<InputProps, 'id' | 'placeholder' | 'aria-label' | 'aria-invalid' | 'aria-describedby'>;

/**
 * A text field that tells its text. A text of several lines gets room for them, as a single line would drop its breaks,
 * and keeps it while the user joins them.
 */
export function TextInput({
  value,
  onChange,
  type,
  ...attributes
}: TextAttributes & { type?: 'text' | 'email' | 'tel'; value: string; onChange(value: string): void }) {
  const hasLines = /[\n\r]/.test(value);
  const [hadLines, setHadLines] = useState(false);
  const shared = {
    autoComplete: 'off',
    ...attributes,
    className: inputClass,
    value,
    onFocus: () => setHadLines(hasLines),
    onBlur: () => setHadLines(false),
    onChange: (event: ChangeEvent<HTMLInputElement | HTMLTextAreaElement>) => onChange(event.target.value),
  };
  return hasLines || hadLines ? <textarea rows={1} {...shared} /> : <input type={type} {...shared} />;
}

/**
 * A date field, or a text field for what the stored text has of a date: a month, such as "2018-08", is one, too. It never
 * changes from one to the other under the user's hands.
 */
export function DateInput({
  value,
  isMonth = false,
  onChange,
  ...attributes
}: InputProps & {
  value: string;
  /** The day does not matter, and few people know it. */
  isMonth?: boolean;
  onChange(value: string): void;
}) {
  const type = (value === '' && !isMonth) || /^\d{4,6}-\d\d-\d\d$/.test(value) ? 'date' : 'text';
  const [typeInUse, setTypeInUse] = useState<'date' | 'text' | null>(null);
  return (
    <input
      {...attributes}
      type={typeInUse ?? type}
      placeholder={isMonth ? 'YYYY-MM' : 'YYYY-MM-DD'}
      className={inputClass}
      value={value}
      onFocus={() => setTypeInUse(type)}
      onBlur={({ target }) => {
        if (target.validity.badInput) target.value = ''; // half a date is not stored, so it must not seem to be
        setTypeInUse(null);
        const [, month, year] = /^(0?[1-9]|1[0-2])[/.-](\d{4})$/.exec(value.trim()) ?? [];
        if (isMonth && month && year) onChange(`${year}-${month.padStart(2, '0')}`);
      }}
      onChange={(event) => onChange(event.target.value)}
    />
  );
}

/** Tells the number that the text starts with. What is typed stays as it is until the focus leaves. */
export function NumberInput({
  value,
  onChange,
  ...attributes
}: InputProps & { value: number | undefined; onChange(value: number | undefined): void }) {
  const [typed, setTyped] = useState<string | null>(null);
  return (
    <input
      autoComplete="off"
      inputMode="decimal"
      {...attributes}
      className={inputClass}
      value={typed ?? value ?? ''}
      onBlur={() => setTyped(null)}
      onChange={({ target }) => {
        setTyped(target.value);
        onChange(Number.parseFloat(target.value.replace(',', '.')) || undefined);
      }}
    />
  );
}

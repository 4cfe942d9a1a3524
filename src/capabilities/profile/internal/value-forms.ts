import { randomUUID } from 'node:crypto';
import Type, { type TSchema } from 'typebox';
import { EntryError } from '../../../platform/registry/index.ts';
import { matchesSchema, type ProfileField } from '../../../shared/sdk/index.ts';
import { closed, orNull } from '../../../shared/sdk/schemas.ts';
import { DEFAULT_FIELDS } from './default-fields.ts';

const text = Type.Optional(orNull(Type.String()));

const FORMS: { [Kind in ProfileField['fieldType']]?: { schema: TSchema; form: string } } = {
  phone: {
    schema: orNull(closed({ countryCode: text, number: text })),
    form: 'a record with countryCode and number (texts)',
  },
  address: {
    schema: orNull(closed({ city: text, state: text, country: text, postalCode: text })),
    form: 'a record with city, state, country and postalCode (texts). A street goes into a text field of its own',
  },
  education: {
    schema: Type.Array(
      closed({
        ...{ id: text, school: text, degree: text, field: text, startDate: text, endDate: text, coursework: text },
        gpa: Type.Optional(orNull(Type.Number())),
      }),
    ),
    form: 'a list of records with id, school, degree, field, startDate, endDate and coursework (texts) and gpa (a number)',
  },
  experience: {
    schema: Type.Array(
      closed({
        ...{ id: text, company: text, title: text, startDate: text, endDate: text },
        bullets: Type.Optional(orNull(Type.Array(Type.String()))),
      }),
    ),
    form: 'a list of records with id, company, title, startDate and endDate (texts) and bullets (a list of texts)',
  },
};

/**
 * Refuses a value in another form than the profile page shows and the privacy filter searches. One that is stored so
 * already may stay, or no other field could be saved.
 */
export function checkForms(fields: readonly ProfileField[], stored: readonly ProfileField[]): void {
  for (const field of fields) {
    const { id, label, value } = field;
    const form = FORMS[typeOf(field)];
    // A new field begins as an empty text, whatever its label will make of it.
    if (!form || value === '' || matchesSchema(form.schema, value)) continue;
    const before = stored.find((it) => it.id === id);
    if (before && before.value !== '' && !matchesSchema(form.schema, before.value)) continue;
    throw new EntryError('invalid_args', `The value of ${label} is ${form.form}.`);
  }
}

/**
 * Adds what an app left out. Readers know a phone or an address by its parts, so each gets all of them. Jobs and schools get
 * ids, by which the profile page merges the user's changes with those of others, and chats know them: one that is `stored`
 * keeps its own.
 */
export function completeValue(field: ProfileField, stored?: ProfileField): ProfileField {
  const { value } = field;
  const fieldType = typeOf(field);
  const form = FORMS[fieldType];
  if (!form || !value || !matchesSchema(form.schema, value)) return field;
  if (Array.isArray(value)) return { ...field, value: withIds(value, stored?.value) };
  const empty = DEFAULT_FIELDS.find((it) => it.fieldType === fieldType)!.value;
  return { ...field, value: Object.assign({}, empty, value) };
}

interface ListEntry {
  id?: string;
  company?: string;
  school?: string;
}

function withIds(entries: readonly ListEntry[], stored: unknown): ListEntry[] {
  const taken = new Set(entries.map(({ id }) => id));
  const former: ListEntry[] = Array.isArray(stored) ? stored.filter((it) => it?.id && !taken.has(it.id)) : [];
  return entries.map((entry) => {
    if (entry.id) return entry;
    const place = former.findIndex((it) => nameOf(it) !== undefined && nameOf(it) === nameOf(entry));
    const [same] = place < 0 ? [] : former.splice(place, 1);
    return { ...entry, id: same?.id ?? randomUUID() };
  });
}

const nameOf = ({ company, school }: ListEntry) => company ?? school;

/** The next start gives a field with a default's label the type of that. */
function typeOf({ label, fieldType }: ProfileField): ProfileField['fieldType'] {
  return DEFAULT_FIELDS.find((it) => it.label === label)?.fieldType ?? fieldType;
}

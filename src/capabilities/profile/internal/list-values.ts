import Type, { type TSchema } from 'typebox';
import { EntryError } from '../../../platform/registry/index.ts';
import { matchesSchema, type ProfileField } from '../../../shared/sdk/index.ts';
import { closed, orNull } from '../../../shared/sdk/schemas.ts';

const text = Type.Optional(orNull(Type.String()));

const FORMS: { [Kind in ProfileField['fieldType']]?: { schema: TSchema; members: string } } = {
  education: {
    schema: Type.Array(
      closed({
        ...{ id: text, school: text, degree: text, field: text, startDate: text, endDate: text, coursework: text },
        gpa: Type.Optional(orNull(Type.Number())),
      }),
    ),
    members: 'id, school, degree, field, startDate, endDate and coursework (texts) and gpa (a number)',
  },
  experience: {
    schema: Type.Array(
      closed({
        ...{ id: text, company: text, title: text, startDate: text, endDate: text },
        bullets: Type.Optional(orNull(Type.Array(Type.String()))),
      }),
    ),
    members: 'id, company, title, startDate and endDate (texts) and bullets (a list of texts)',
  },
};

/**
 * Refuses a list in another form than the profile page shows and the privacy filter searches for names. One that is
 * stored so already may stay, or no other field could be saved.
 */
export function checkLists(fields: readonly ProfileField[], stored: readonly ProfileField[]): void {
  for (const { id, fieldType, value } of fields) {
    const form = FORMS[fieldType];
    if (!form || matchesSchema(form.schema, value)) continue;
    const before = stored.find((it) => it.id === id && it.fieldType === fieldType);
    if (before && !matchesSchema(form.schema, before.value)) continue;
    throw new EntryError('invalid_args', `The value of ${fieldType} is a list of records with ${form.members}.`);
  }
}

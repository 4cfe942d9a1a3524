/*
 * Turns the filled fields of one section into preview lines. The caller passes the fields grouped
 * by section and the tokens by field id, which should come from the same list of fields. A plain
 * field gives one line at most, while a list of jobs or schools is taken apart into several lines
 * per entry, with tokens numbered by the place in that list.
 */
import type { ProfileField } from '../../src/shared/sdk/index.ts';
import { isFieldFilled, type ProfileSectionId } from './profile-sections.ts';
import { formatFieldValue } from './profile-texts.ts';

/** What the AI gets of one value: a token in its place, the value itself, or an answer of yes or no. */
export type PreviewLine = { key: string } & (
  | { kind: 'token'; token: string; value: string }
  | { kind: 'verbatim'; value: string }
  | { kind: 'boolean'; value: boolean }
);

/**
 * Positions count from 1: callers pass the index plus one, so the first school is `[SCHOOL_1]`.
 */
export const schoolToken = (position: number) => `[SCHOOL_${position}]`;
export const companyToken = (position: number) => `[COMPANY_${position}]`;

export function redactionPreviewLines(
  section: ProfileSectionId,
  grouped: Map<ProfileSectionId, ProfileField[]>,
  tokens: Map<string, string>,
): PreviewLine[] {
  // A section without fields gives no lines. A field that is missing from `tokens` passes
  // `undefined` on, which makes a plain value verbatim.
  return (grouped.get(section) ?? []).filter(isFieldFilled).flatMap((field) => linesOf(field, tokens.get(field.id)));
}

/**
 * The order of the checks matters: lists and booleans return before `token` is looked at, so a
 * token for the field as a whole affects plain values only.
 */
function linesOf(field: ProfileField, token: string | undefined): PreviewLine[] {
  const { label, fieldType } = field;
  const key = label.toLowerCase().replace(/\s+/g, '_');
  if (fieldType === 'experience') return entriesOf(field).flatMap((it, index) => jobLines(it, index, field));
  if (fieldType === 'education') return entriesOf(field).flatMap((it, index) => schoolLines(it, index, field));
  // Going through `String` accepts both a stored `true` and the text `'true'`; other values read
  // as no.
  if (fieldType === 'boolean') return [{ key, kind: 'boolean', value: String(field.value) === 'true' }];
  const value = formatFieldValue(field.value);
  return token ? [{ key, kind: 'token', token, value }] : verbatim(key, value);
}

type Entry = Record<string, unknown>;

function entriesOf({ value }: ProfileField): Entry[] {
  // `Object` turns a null entry into an empty object, which the destructuring in `jobLines` and
  // `schoolLines` needs, and which keeps the numbers of the later entries in step with the list.
  return Array.isArray(value) ? value.map(Object) : [];
}

function jobLines({ title, company, ...dates }: Entry, index: number, field: ProfileField): PreviewLine[] {
  const key = `experience.${index}`;
  return [
    ...verbatim(`${key}.title`, title),
    ...nameLine(`${key}.company`, company, companyToken(index + 1), field),
    ...verbatim(`${key}.dates`, datesText(dates)),
  ];
}

/**
 * The entry's own `field`, the subject studied, is renamed because the last parameter has that
 * name.
 */
function schoolLines({ school, degree, field: subject, ...dates }: Entry, index: number, field: ProfileField) {
  const key = `education.${index}`;
  return [
    ...nameLine(`${key}.school`, school, schoolToken(index + 1), field),
    ...verbatim(`${key}.degree`, [degree, subject].filter(Boolean).join(', ')),
    ...verbatim(`${key}.dates`, datesText(dates)),
  ];
}

/** The names in a list are only hidden where the field has a category. */
function nameLine(key: string, name: unknown, token: string, { piiType }: ProfileField): PreviewLine[] {
  // A missing name gets no token, as that would suggest a value where there is none; `verbatim`
  // then gives no line at all.
  if (!piiType || !name) return verbatim(key, name);
  return [{ key, kind: 'token', token, value: String(name) }];
}

function verbatim(key: string, value: unknown): PreviewLine[] {
  return value ? [{ key, kind: 'verbatim', value: String(value) }] : [];
}

function datesText({ startDate, endDate }: Entry): string {
  // Never empty: a start of `2018-08` without an end gives `2018-08 – Present`, and an entry
  // without dates gives `Present`.
  return [startDate, endDate || 'Present'].filter(Boolean).join(' – ');
}

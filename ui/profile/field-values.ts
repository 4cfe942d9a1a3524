/*
 * Reads the loosely typed value of a profile field in the shape its editor needs, and supplies the
 * value of a new one. The readers answer a value of the wrong kind with an empty default instead
 * of failing. The check for problems builds on them and only describes what it finds.
 */
import type { ProfileField } from '../../src/shared/sdk/index.ts';

export interface EducationEntry {
  id: string;
  school: string;
  degree: string;
  field: string;
  gpa?: number;
  startDate: string;
  endDate: string;
  coursework?: string;
}

export interface ExperienceEntry {
  id: string;
  company: string;
  title: string;
  startDate: string;
  endDate?: string | null;
  bullets: string[];
}

/**
 * Handed out as the same object to each field that falls back to it, so it must be replaced, not
 * written into.
 */
const NO_PHONE = { countryCode: '+1', number: '' };
const NO_ADDRESS = { city: '', state: '', country: '', postalCode: '' };

export const textValue = ({ value }: ProfileField) => (typeof value === 'string' ? value : '');
/**
 * One known part is enough, so the others may be missing: a value with only a number passes
 * without a countryCode.
 */
export const phoneValue = ({ value }: ProfileField) =>
  hasPartOf(NO_PHONE, value) ? (value as typeof NO_PHONE) : NO_PHONE;
export const addressValue = ({ value }: ProfileField) =>
  hasPartOf(NO_ADDRESS, value) ? (value as typeof NO_ADDRESS) : NO_ADDRESS;
// What was stored before the form of these lists was checked may hold anything.
export const entriesValue = <Entry>({ value }: ProfileField) =>
  (Array.isArray(value) ? value : []).map((it): Entry => it ?? {});
/**
 * A lone string becomes a list of one, and a missing value an empty list.
 */
export const bulletsOf = ({ bullets }: Partial<ExperienceEntry>): string[] => [bullets ?? []].flat();

/** The value of a new field. */
export function startingValue(type: ProfileField['fieldType']): unknown {
  if (type === 'phone') return NO_PHONE;
  if (type === 'address') return NO_ADDRESS;
  if (type === 'education' || type === 'experience') return [];
  // A boolean starts as the string 'false', not as the boolean itself.
  return type === 'boolean' ? 'false' : '';
}

/** What looks wrong with the value. It is saved all the same. */
export function problemWith(field: ProfileField): string | null {
  if (isEmailField(field)) {
    const email = textValue(field).trim();
    return email === '' || /^[^\s@]+@[^\s@]+\.[^\s@]+$/.test(email) ? null : 'Enter a valid email address';
  }
  if (field.fieldType !== 'phone') return null;
  // The number may be missing or not be a string, as phoneValue checks only that some part exists.
  const number = String(phoneValue(field).number ?? '').trim();
  return number === '' || /^[0-9()\-\s.+]{6,}$/.test(number) ? null : 'Enter a valid phone number';
}

/**
 * The whole label must match: 'EMAIL' does, 'Work email' does not.
 */
export function isEmailField({ fieldType, label }: ProfileField): boolean {
  return fieldType === 'text' && label.toLowerCase() === 'email';
}

/**
 * Object() makes null an empty object and wraps a string; the in operator would throw on either.
 */
const hasPartOf = (parts: object, value: unknown) => Object.keys(parts).some((part) => part in Object(value));

/*
 * Defines the sections of the profile and decides which one a field belongs to and whether it
 * counts as filled. `sectionForField` is the single place that assigns a section; grouping,
 * counting and the warning about unhidden answers all go through it. The page and the navigation
 * column both read from here, so they agree on order and counts.
 */
import {
  BriefcaseBusiness,
  FileText,
  GraduationCap,
  Info,
  Link,
  type LucideIcon,
  ShieldCheck,
  Sparkles,
  UserRound,
} from 'lucide-react';
import type { ProfileField } from '../../src/shared/sdk/index.ts';

export type ProfileSectionId =
  'personal' | 'work_auth' | 'experience' | 'education' | 'links' | 'demographics' | 'other';

export interface ProfileSection {
  id: ProfileSectionId;
  label: string;
  /**
   * A key of `SECTION_ICONS`; an unknown key compiles, as this is a plain string, and leaves the
   * card without an icon.
   */
  icon: string;
  subtitle?: string;
}

/**
 * The order here is the order on the page and in the navigation.
 */
export const PROFILE_SECTIONS: ProfileSection[] = [
  { id: 'personal', label: 'Personal', icon: 'user', subtitle: 'Contact details and identity' },
  {
    id: 'work_auth',
    label: 'Work authorization',
    icon: 'shield-check',
    subtitle: 'Identifying answers redacted; yes/no answers sent as booleans',
  },
  { id: 'experience', label: 'Experience', icon: 'briefcase' },
  { id: 'education', label: 'Education', icon: 'graduation-cap' },
  { id: 'links', label: 'Links', icon: 'link' },
  {
    id: 'demographics',
    label: 'Demographics',
    icon: 'info',
    subtitle: 'Self-ID for EEO forms — answers stay on your device',
  },
  { id: 'other', label: 'Other', icon: 'sparkles' },
];

export const SECTION_ICONS: Record<string, LucideIcon> = {
  user: UserRound,
  'shield-check': ShieldCheck,
  briefcase: BriefcaseBusiness,
  'graduation-cap': GraduationCap,
  link: Link,
  info: Info,
  sparkles: Sparkles,
  'file-text': FileText,
};

/** What can be chosen for a new field, in this order. */
export const PROFILE_FIELD_TYPES: ProfileField['fieldType'][] = [
  'text',
  'phone',
  'address',
  'select',
  'boolean',
  'date',
  'education',
  'experience',
];

/** `none` is stored as no category. */
export const PII_CATEGORIES = [
  'none',
  'name',
  'email',
  'phone',
  'location',
  'school',
  'employer',
  'url',
  'demographic',
  'work_auth',
  'sensitive',
] as const;

/**
 * Labels in these three lists must be lower case, because the field's label is lowered before it
 * is looked up.
 */
const PERSONAL_LABELS = [
  ...['first name', 'last name', 'preferred name', 'pronouns', 'middle name', 'full name', 'name'],
  ...['date of birth', 'birthday', 'age', 'timezone'],
];
const WORK_AUTH_LABELS = [
  ...['work authorization', 'requires sponsorship', 'earliest start date', 'citizenship', 'visa type'],
  ...['security clearance', 'authorized in us', 'work authorized'],
];
const DEMOGRAPHIC_LABELS = [
  ...['gender', 'race/ethnicity', 'race', 'ethnicity', 'veteran status', 'veteran'],
  ...['disability', 'disability status', 'lgbtqia', 'lgbtqia+'],
];

/**
 * Categories without an entry, such as `sensitive`, leave the decision to type and label.
 */
const SECTION_OF_PII: Partial<Record<string, ProfileSectionId>> = {
  name: 'personal',
  email: 'personal',
  phone: 'personal',
  location: 'personal',
  work_auth: 'work_auth',
  employer: 'experience',
  school: 'education',
  url: 'links',
  demographic: 'demographics',
};

/** By what is private about the field, else by its type, else by its label. */
export function sectionForField({ piiType, fieldType, label }: ProfileField): ProfileSectionId {
  // The category comes first: an experience list with the category `school` lands in Education.
  const byPii = SECTION_OF_PII[piiType ?? ''];
  if (byPii) return byPii;
  // These two types have the same names as their sections, so the type can be returned as the id.
  if (fieldType === 'experience' || fieldType === 'education') return fieldType;
  // The whole label must match apart from case and outer spaces: " Full Name " is personal, while
  // "Gender identity" ends in Other.
  const name = label.trim().toLowerCase();
  if (PERSONAL_LABELS.includes(name)) return 'personal';
  if (WORK_AUTH_LABELS.includes(name)) return 'work_auth';
  return DEMOGRAPHIC_LABELS.includes(name) ? 'demographics' : 'other';
}

/** Whether the AI reads an answer that its section promises to keep from it: only a category hides a value. */
export function isSentUnlikeSaid(field: ProfileField): boolean {
  // A field labelled "Gender" without a category gives true; with the category `sensitive` it is
  // still in Demographics but gives false.
  return !field.piiType && sectionForField(field) === 'demographics';
}

/** Every section, also without fields. */
export function groupFieldsBySection(fields: ProfileField[]): Map<ProfileSectionId, ProfileField[]> {
  // Filled in advance from the list, so the map keeps the section order and has empty entries too.
  const grouped = new Map(PROFILE_SECTIONS.map(({ id }): [ProfileSectionId, ProfileField[]] => [id, []]));
  // Sorts a copy, since the list passed in belongs to the profile store. Fields with equal
  // `sortOrder` keep their relative order.
  for (const field of fields.toSorted((a, b) => a.sortOrder - b.sortOrder))
    grouped.get(sectionForField(field))?.push(field);
  return grouped;
}

export function sectionCompleteness(fields: ProfileField[]): Map<ProfileSectionId, { filled: number; total: number }> {
  const counts = ([id, own]: [ProfileSectionId, ProfileField[]]) =>
    [id, { filled: own.filter(isFieldFilled).length, total: own.length }] as const;
  return new Map(Array.from(groupFieldsBySection(fields), counts));
}

/** An answered yes/no question is filled, also with no. */
export function isFieldFilled({ value }: Pick<ProfileField, 'value'>): boolean {
  // Spaces alone do not count, so " " is not filled.
  if (typeof value === 'string') return value.trim() !== '';
  if (typeof value === 'boolean') return true;
  // One element is enough, whatever it contains.
  if (Array.isArray(value)) return value.length > 0;
  if (typeof value !== 'object' || value === null) return false;
  // Recognizes a phone by its `number` key. The country code alone is not an answer: {
  // countryCode: '+47', number: '' } is not filled.
  if ('number' in value) return String(value.number ?? '').trim() !== '';
  if (!('city' in value)) return false;
  const { city, state, country, postalCode } = value as Record<string, unknown>;
  // One part of an address suffices, so a city alone counts as filled.
  return [city, state, country, postalCode].some(Boolean);
}

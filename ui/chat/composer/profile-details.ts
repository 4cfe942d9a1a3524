/*
 * Turns the stored fields of a profile into rows of plain text for display. Each value, whatever
 * its shape, becomes one string, and an empty string marks a field as not filled, which drops its
 * row.
 */
import type { ProfileField } from '../../../src/shared/sdk/index.ts';

export interface ProfileDetail {
  id: string;
  label: string;
  value: string;
  /** The AI sees a placeholder in its place. */
  hidden: boolean;
}

/** The filled fields of a profile, in its own order. */
export function profileDetailRows(fields: ProfileField[]): ProfileDetail[] {
  return fields
    .toSorted((a, b) => a.sortOrder - b.sortOrder)
    .map(({ id, label, value, piiType }) => ({ id, label, value: profileValueText(value), hidden: Boolean(piiType) }))
    .filter(({ value }) => value !== '');
}

export function profileValueText(value: unknown): string {
  if (typeof value === 'string') return value.trim();
  if (typeof value === 'number') return String(value);
  // False becomes "No" and so counts as filled.
  if (typeof value === 'boolean') return value ? 'Yes' : 'No';
  if (Array.isArray(value)) return value.length === 0 ? '' : value.length === 1 ? '1 entry' : `${value.length} entries`;
  if (typeof value !== 'object' || value === null) return '';
  if ('number' in value) return phoneText(value);
  // Joins the parts that hold something: London, an empty state and UK give "London, UK".
  return Object.values(value).map(profileValueText).filter(Boolean).join(', ');
}

function phoneText({ countryCode, number }: { countryCode?: unknown; number: unknown }): string {
  const digits = profileValueText(number);
  // A country code without a number gives an empty string, so the field counts as not filled.
  return digits && [profileValueText(countryCode), digits].filter(Boolean).join(' ');
}

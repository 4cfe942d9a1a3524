/*
 * Tells which of the required labels a profile has no usable value for; it is complete when none
 * is left.
 */
import type { ProfileField, UserProfile } from '../../src/shared/sdk/contracts/profile.ts';

export const REQUIRED_PROFILE_FIELDS = ['First Name', 'Last Name', 'Email', 'Phone'];

export function isProfileComplete(profile: UserProfile | null): boolean {
  return missingRequiredFields(profile).length === 0;
}

export function missingRequiredFields(profile: Pick<UserProfile, 'fields'> | null): string[] {
  // With a `null` profile no field is found, so every required label is returned.
  return REQUIRED_PROFILE_FIELDS.filter((label) => {
    const field = profile?.fields.find((it) => it.label === label);
    return !field || !hasRequiredValue(field);
  });
}

/** A phone number is a record, every other required value a text. */
export function hasRequiredValue({ value }: Pick<ProfileField, 'value'>): boolean {
  // For `{ number: ' ' }` the text is ' ', which trims to nothing. `null` is ruled out first,
  // since `in` would throw on it.
  const text = typeof value === 'object' && value !== null && 'number' in value ? value.number : value;
  return typeof text === 'string' && text.trim() !== '';
}

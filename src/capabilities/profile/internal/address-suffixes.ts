import type { ProfileField } from '../../../shared/sdk/index.ts';

/**
 * What follows the names of an address's parts, so that those of two addresses are never mixed: nothing for the first one
 * that the user gave, " 2" for the next.
 */
export function addressSuffixes(fields: readonly ProfileField[]): Map<ProfileField, string> {
  const given = fields.filter(({ fieldType, value }) => fieldType === 'address' && hasText(value));
  return new Map(given.map((field, index) => [field, index === 0 ? '' : ` ${index + 1}`]));
}

function hasText(address: unknown): boolean {
  return Object.values(Object(address)).some((part) => typeof part === 'string' && part.trim() !== '');
}

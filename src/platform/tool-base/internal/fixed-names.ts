import { capContracts } from '../../../shared/sdk/index.ts';

let names: Set<string> | undefined;

/** Whether the program itself gives this name to a member of results. Such a name says nothing about the user. */
export function isFixedName(name: string): boolean {
  names ??= new Set(['ok', 'error', ...propertyNames(capContracts)]);
  return names.has(name);
}

/** The names of all properties that the schemas in a value describe. */
function propertyNames(value: unknown): string[] {
  if (typeof value !== 'object' || value === null) return [];
  return Object.entries(value).flatMap(([key, inner]) => {
    const described = key === 'properties' ? Object.keys(inner) : [];
    return [...described, ...propertyNames(inner)];
  });
}

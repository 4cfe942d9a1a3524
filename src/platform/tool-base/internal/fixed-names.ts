import { capContracts } from '../../../shared/sdk/index.ts';

/** In the results of the tools that fill forms, which have no contracts. */
const FORM_NAMES = [
  ...['ok', 'error', 'field', 'fields', 'id', 'label', 'role', 'required', 'options', 'text', 'optionsTruncated'],
  ...['needsInput', 'maxLength', 'selectionMode', 'conditional', 'requiredAlternativeGroup', 'attributes', 'values'],
  ...['adapter', 'coverage', 'schema', 'claimed', 'rendered', 'groupedOptions', 'unseen', 'unseenIds', 'snapshot'],
  ...['field_addressing', 'kind', 'url', 'uploaded', 'skipped', 'reason', 'required_empty', 'advice'],
];

let names: Set<string> | undefined;

/** Whether the program itself gives this name to a member of results. Such a name says nothing about the user. */
export function isFixedName(name: string): boolean {
  names ??= propertyNames(capContracts).union(new Set(FORM_NAMES));
  return names.has(name);
}

/** The names of all properties that the schemas in an object describe. */
function propertyNames(schemas: object): Set<string> {
  const found = new Set<string>();
  const seen = new Set<unknown>([schemas]); // contracts share most of their schemas; what is added is visited as well
  for (const schema of seen) {
    if (typeof schema !== 'object' || schema === null) continue;
    for (const [key, inner] of Object.entries(schema)) {
      if (key === 'properties') for (const name of Object.keys(inner)) found.add(name);
      seen.add(inner);
    }
  }
  return found;
}

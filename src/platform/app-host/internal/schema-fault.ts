import type { TLocalizedValidationError } from 'typebox/error';
import { Errors } from 'typebox/schema';
import { appDefinitionSchema } from '../../../shared/sdk/index.ts';

const [, WITH_CODE] = appDefinitionSchema.anyOf;
const FIELD_FORMS = [
  '{type: "string", maxLength: up to 65536, minLength?}',
  '{type: "number", minimum, maximum}',
  '{type: "boolean"}',
  '{type: "null"}',
];

/** Where the definition first leaves the schema of apps with code, and how. Holds none of its values. */
export function schemaFault(definition: unknown): string | undefined {
  const [, [error]] = Errors(WITH_CODE, definition);
  if (!error) return undefined;
  const place = error.instancePath.slice(1);
  // Of a field the library would tell first why it is no text, even if it is meant to be a number.
  const [field] = /^\w+\/\d+\/\w+\/properties\/[^/]+/.exec(place) ?? [];
  if (field) return `${field}: must be exactly ${FIELD_FORMS.join(' or ')}`;
  return place ? `${place}: ${wordsFor(error)}` : wordsFor(error);
}

function wordsFor(error: TLocalizedValidationError): string {
  switch (error.keyword) {
    case 'boolean':
      return 'is unknown';
    case 'const':
      return `must be ${JSON.stringify(error.params.allowedValue)}`;
    case 'enum':
      return `must be one of ${error.params.allowedValues.join(', ')}`;
    default:
      return error.message;
  }
}

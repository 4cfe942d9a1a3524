import { isPlainObject } from '../../../shared/plain-object.ts';
import { type AppDefinition, type ScalarRecord, textLength } from '../../../shared/sdk/index.ts';

/** What an app says of a collection's records and of a script's input and result. */
export type RecordSchema = AppDefinition['collections'][number]['schema'];
type PropertySchema = RecordSchema['properties'][string];

/**
 * Whether the value is a record that the schema admits. Schemas of apps are read, not compiled: compiling holds main for
 * long where there are many fields, and fails beyond some.
 */
export function matchesRecordSchema({ properties, required }: RecordSchema, value: unknown): value is ScalarRecord {
  return (
    isPlainObject(value) &&
    required.every((key) => Object.hasOwn(value, key)) &&
    Object.entries(value).every(([key, field]) => Object.hasOwn(properties, key) && matches(properties[key]!, field))
  );
}

/** Whether the schema contradicts itself nowhere. */
export function isSatisfiable({ properties, required }: RecordSchema): boolean {
  return (
    required.every((key) => Object.hasOwn(properties, key)) &&
    Object.values(properties).every((property) => {
      if (property.type === 'string') return (property.minLength ?? 0) <= property.maxLength;
      return property.type !== 'number' || property.minimum <= property.maximum;
    })
  );
}

function matches(property: PropertySchema, value: unknown): boolean {
  switch (property.type) {
    case 'string': {
      if (typeof value !== 'string') return false;
      const length = textLength(value);
      return length >= (property.minLength ?? 0) && length <= property.maxLength;
    }
    case 'number':
      return typeof value === 'number' && value >= property.minimum && value <= property.maximum;
    case 'boolean':
      return typeof value === 'boolean';
    case 'null':
      return value === null;
  }
}

/** A JSON schema, as far as the contracts use it. */
export interface Schema {
  type?: string;
  const?: unknown;
  enum?: unknown[];
  anyOf?: Schema[];
  properties?: Record<string, Schema>;
  required?: string[];
  /**
   * Describes the values of a map when it is a schema; a boolean gives no type for them.
   */
  additionalProperties?: boolean | Schema;
  propertyNames?: Schema;
  minProperties?: number;
  maxProperties?: number;
  items?: Schema;
  minItems?: number;
  maxItems?: number;
  uniqueItems?: boolean;
  minLength?: number;
  maxLength?: number;
  minimum?: number;
  maximum?: number;
  pattern?: string;
}

/** Schemas that are written as their name, and the names that were used so far. */
export interface NamedSchemas {
  /**
   * Asked for each nested schema too; undefined means that the schema is written out.
   */
  nameOf(schema: Schema): string | undefined;
}

/**
 * Includes the indent but not the field name before a nested value, so real lines can be longer.
 */
const LINE_WIDTH = 100;

/** Writes a schema the way the guides show it: like a TypeScript type, with the limits in it. */
export function schemaText(schema: Schema, named: NamedSchemas, indent = ''): string {
  // A name ends the descent, which keeps large or recursive types short.
  return named.nameOf(schema) ?? structureText(schema, named, indent);
}

/** The same without looking for a name of the schema itself. */
export function structureText(schema: Schema, named: NamedSchemas, indent = ''): string {
  // Unions and fixed values are tried before `type`, because a schema may carry both and they say
  // more.
  if (schema.anyOf) return unionText(schema.anyOf, named, indent);
  if (schema.enum) return schema.enum.map((it) => JSON.stringify(it)).join(' | ');
  // Tested with `in`, as the constant may itself be false or null.
  if ('const' in schema) return JSON.stringify(schema.const);
  switch (schema.type) {
    case 'object':
      return objectText(schema, named, indent);
    case 'array':
      // A list of up to 5 different texts of 1 to 80 characters reads `list(text(1..80), max 5,
      // distinct)`.
      return `list(${[schemaText(schema.items ?? {}, named, indent), ...listLimits(schema)].join(', ')})`;
    case 'string':
      return textText(schema);
    case 'integer':
    case 'number':
      return `${schema.type}${range(schema.minimum, schema.maximum)}`;
    case undefined:
      // An empty schema sets no limits and ends up here.
      return 'any';
    default:
      return schema.type;
  }
}

function unionText(members: Schema[], named: NamedSchemas, indent: string): string {
  const inner = `${indent}  `;
  const texts = members.map((it) => schemaText(it, named, inner));
  const line = texts.join(' | ');
  const hasObjects = members.some((it) => it.properties);
  // Only unions with objects are broken over lines; a long list of plain values stays on one. Each
  // broken member starts with a line break, so the first also stands below the field's name.
  return hasObjects && indent.length + line.length > LINE_WIDTH
    ? texts.map((text) => `\n${inner}| ${text}`).join('')
    : line;
}

function objectText(schema: Schema, named: NamedSchemas, indent: string): string {
  const { properties, additionalProperties } = schema;
  // Without named properties the object is a map, for example `map(integer(0..), max 20)`.
  if (!properties) {
    const value = typeof additionalProperties === 'object' ? schemaText(additionalProperties, named, indent) : 'any';
    const limits = schema.maxProperties === undefined ? '' : `, max ${schema.maxProperties}`;
    return `map(${value}${limits})`;
  }
  const inner = `${indent}  `;
  // A question mark stands for a property missing from `required`; without that list, all get one.
  const fields = Object.entries(properties).map(
    ([name, field]) => `${name}${schema.required?.includes(name) ? '' : '?'}: ${schemaText(field, named, inner)}`,
  );
  if (fields.length === 0) return '{}';
  const limit = schema.minProperties ? ` (at least ${schema.minProperties} of them)` : '';
  const line = `{ ${fields.join(', ')} }${limit}`;
  // A field that is already broken forces this object to break too, even if it is short.
  if (indent.length + line.length <= LINE_WIDTH && !line.includes('\n')) return line;
  return `{\n${fields.map((field) => `${inner}${field}\n`).join('')}${indent}}${limit}`;
}

/**
 * A minimum of 0 says nothing and is left out.
 */
function listLimits({ minItems = 0, maxItems, uniqueItems }: Schema): string[] {
  return [
    ...(minItems > 0 ? [`min ${minItems}`] : []),
    ...(maxItems === undefined ? [] : [`max ${maxItems}`]),
    ...(uniqueItems ? ['distinct'] : []),
  ];
}

function textText({ minLength = 0, maxLength, pattern }: Schema): string {
  const length = maxLength === undefined ? '' : `(${minLength}..${maxLength})`;
  // A pattern with this beginning is taken to limit only the length, so it is not shown.
  const isOnlyLength = !pattern || pattern.startsWith('^[\\s\\S]{');
  return `text${length}${isOnlyLength ? '' : ` /${pattern}/`}`;
}

function range(minimum?: number, maximum?: number): string {
  // The largest safe integer counts as no limit: a minimum of 1 with it gives `(1..)`, and without
  // a minimum nothing is written.
  const to = maximum === Number.MAX_SAFE_INTEGER ? undefined : maximum;
  return minimum === undefined && to === undefined ? '' : `(${minimum ?? ''}..${to ?? ''})`;
}

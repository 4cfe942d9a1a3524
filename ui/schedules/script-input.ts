import type { TargetCatalog } from '../../src/shared/sdk/contracts/schedules.ts';
import type { ScalarRecord } from '../../src/shared/sdk/schemas.ts';

export type ScriptInputSchema = TargetCatalog['apps'][number]['scripts'][number]['inputSchema'];
export type InputProperty = ScriptInputSchema['properties'][string];
export type ScriptInput = ScalarRecord;
export type InputValue = ScalarRecord[string];

/** What a script's input starts as: every required value that can be empty. */
export function defaultScriptInput(schema: ScriptInputSchema | undefined): ScriptInput {
  const input: ScriptInput = {};
  for (const name of schema?.required ?? []) {
    const property = schema?.properties[name];
    if (property && property.type !== 'number') input[name] = startingValue(property);
  }
  return input;
}

/** What a value starts as when the user decides to give one. */
export function startingValue(property: InputProperty): InputValue {
  switch (property.type) {
    case 'string':
      return '';
    case 'number':
      return property.minimum;
    case 'boolean':
      return false;
    case 'null':
      return null;
  }
}

/** The input with another value of this name, or without any. */
export function withValue(input: ScriptInput, name: string, value: InputValue | undefined): ScriptInput {
  const { [name]: _, ...others } = input;
  return value === undefined ? others : { ...input, [name]: value };
}

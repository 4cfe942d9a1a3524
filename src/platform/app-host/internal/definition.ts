import { canonical } from '../../../shared/canonical.ts';
import { isPlainObject } from '../../../shared/plain-object.ts';
import { type AppDefinition, appDefinitionSchema, matchesSchema } from '../../../shared/sdk/index.ts';
import { EntryError } from '../../registry/index.ts';
import { validAssetKey } from './asset-key.ts';
import { sha256 } from './checked-asset.ts';
import { isSatisfiable, matchesRecordSchema } from './record-schema.ts';

/** The definition of an app that has code. */
export type PackageDefinition = Extract<AppDefinition, { formatVersion: 2 }>;

export const MAX_DEFINITION_BYTES = 262_144;
const MAX_TEXT_BYTES = 65_536;
const MAX_DEPTH = 16;

/** A copy of the manifest that satisfies every rule and that nobody can change, whatever the caller does to its own. */
export function validateDefinition(input: unknown, hostId: string): AppDefinition {
  const definition = frozenCopy(input);
  if (!matchesSchema(appDefinitionSchema, definition) || definition.id !== hostId) throw invalidDefinition();
  const { profiles, collections } = definition;
  if (!haveOwnNames(profiles) || !haveOwnNames(collections)) throw invalidDefinition();
  if (!areValidUses(definition)) throw new EntryError('invalid_args', 'Invalid data use.');
  if (!profiles.every(({ instructions }) => Buffer.byteLength(instructions) <= MAX_TEXT_BYTES)) {
    throw invalidDefinition();
  }
  const schemas = collections.map(({ schema }) => schema);
  if (definition.formatVersion === 2) {
    if (!hasValidCode(definition)) throw invalidDefinition();
    schemas.push(...definition.scripts.flatMap(({ inputSchema, resultSchema }) => [inputSchema, resultSchema]));
  }
  if (!schemas.every(isSatisfiable)) throw invalidDefinition();
  return definition;
}

/** Names exactly this content: any changed byte of an asset and any changed value of the definition gives another. */
export function packageRevision(
  definition: PackageDefinition,
  assets: readonly { key: string; mime: string; hash: string }[],
): string {
  const sorted = assets.map(({ key, mime, hash }) => ({ key, mime, hash })).sort((a, b) => (a.key < b.key ? -1 : 1));
  return sha256(canonical({ definition, assets: sorted }));
}

function invalidDefinition(): EntryError {
  return new EntryError('invalid_args', 'Invalid app definition.');
}

function frozenCopy(input: unknown): unknown {
  const json = isPlainData(input, 0) ? JSON.stringify(input) : '';
  if (json === '' || Buffer.byteLength(json) > MAX_DEFINITION_BYTES) throw invalidDefinition();
  return JSON.parse(json, (_key, value) => Object.freeze(value));
}

/** Whether JSON keeps all of it. A cycle ends at the greatest depth. */
function isPlainData(value: unknown, depth: number): boolean {
  if (value === null || typeof value === 'boolean' || typeof value === 'string') return true;
  if (typeof value === 'number') return Number.isFinite(value);
  if (depth > MAX_DEPTH) return false;
  if (Array.isArray(value)) return Array.from(value).every((item) => isPlainData(item, depth + 1)); // holes count
  if (!isPlainObject(value) || Object.getOwnPropertySymbols(value).length > 0) return false;
  return Object.values(value).every((member) => isPlainData(member, depth + 1));
}

function haveOwnNames(parts: readonly { name: string }[]): boolean {
  return areDistinct(parts.map(({ name }) => name));
}

function areDistinct(values: readonly string[]): boolean {
  return new Set(values).size === values.length;
}

function areValidUses({ id, actions, uses = [] }: AppDefinition): boolean {
  const requested = new Set(actions);
  return (
    areDistinct(uses.map(({ connection }) => connection)) &&
    uses.every((use) => use.connection.split(':')[1] !== id && use.actions.every((action) => requested.has(action)))
  );
}

function hasValidCode({ views, scripts, schedules = [] }: PackageDefinition): boolean {
  const entries = [...views, ...scripts].map(({ entry }) => entry);
  return (
    [views, scripts, schedules].every(haveOwnNames) &&
    entries.every((entry) => validAssetKey(entry) && entry.endsWith('.js')) &&
    schedules.every(({ script: name, input }) => {
      const script = scripts.find((it) => it.name === name);
      return (
        script !== undefined &&
        Buffer.byteLength(JSON.stringify(input)) <= MAX_TEXT_BYTES &&
        matchesRecordSchema(script.inputSchema, input)
      );
    })
  );
}

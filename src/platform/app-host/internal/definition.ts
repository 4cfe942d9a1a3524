/*
 * Checks the manifest of an app and computes the revision of a package. The input is first copied
 * through JSON and frozen, and every later check reads that copy. The schema settles the shape,
 * after which come the rules that it leaves open: distinct names, uses of other apps' data, sizes
 * in bytes, and how schedules, scripts and entries fit together. The first broken rule throws, so
 * the order decides which fault is told.
 */
import { canonical } from '../../../shared/canonical.ts';
import { isPlainObject } from '../../../shared/plain-object.ts';
import { type AppDefinition, appDefinitionSchema, matchesSchema } from '../../../shared/sdk/index.ts';
import { EntryError } from '../../registry/index.ts';
import { validAssetKey } from './asset-key.ts';
import { sha256 } from './checked-asset.ts';
import { isSatisfiable, matchesRecordSchema, type RecordSchema } from './record-schema.ts';
import { schemaFault } from './schema-fault.ts';

/** The definition of an app that has code. */
export type PackageDefinition = Extract<AppDefinition, { formatVersion: 2 }>;

export const MAX_DEFINITION_BYTES = 262_144;
/**
 * Holds for the instructions of one profile and for the JSON of one scheduled input.
 */
const MAX_TEXT_BYTES = 65_536;
/**
 * The manifest itself is at depth 0. Lists and objects may lie as deep as 16, and plain values one
 * deeper.
 */
const MAX_DEPTH = 16;

/** A copy of the manifest that satisfies every rule and that nobody can change, whatever the caller does to its own. */
export function validateDefinition(input: unknown, hostId: string): AppDefinition {
  const definition = frozenCopy(input);
  // Has to come before the other rules, which read the fields without asking whether they are
  // there.
  if (!matchesSchema(appDefinitionSchema, definition)) throw invalidDefinition(schemaFault(definition));
  insist(definition.id === hostId, 'id: must be that of the app');
  const { profiles, collections } = definition;
  insistOnOwnNames({ profiles, collections });
  if (!areValidUses(definition)) throw new EntryError('invalid_args', 'Invalid data use.');
  for (const { name, instructions } of profiles) {
    insist(Buffer.byteLength(instructions) <= MAX_TEXT_BYTES, `profile ${name}: instructions take more than 64 KiB`);
  }
  if (definition.formatVersion === 2) checkCode(definition);
  for (const { name, schema } of collections) insistOnSatisfiable(`collection ${name}`, schema);
  return definition;
}

/** Names exactly this content: any changed byte of an asset and any changed value of the definition gives another. */
export function packageRevision(
  definition: PackageDefinition,
  assets: readonly { key: string; mime: string; hash: string }[],
): string {
  // Sorted by key, so that the order in which the files were read does not matter: b.js, a.js
  // gives the same revision as a.js, b.js. The body is left out because its hash stands for it.
  const sorted = assets.map(({ key, mime, hash }) => ({ key, mime, hash })).sort((a, b) => (a.key < b.key ? -1 : 1));
  return sha256(canonical({ definition, assets: sorted }));
}

/**
 * The assertion also narrows types: after it, checkCode can use a script that `find` might not
 * have found.
 */
function insist(isSound: boolean, fault: string): asserts isSound {
  if (!isSound) throw invalidDefinition(fault);
}

function invalidDefinition(fault: string | undefined): EntryError {
  return new EntryError('invalid_args', 'Invalid app definition.', fault);
}

function frozenCopy(input: unknown): unknown {
  // The walk comes first, since JSON.stringify throws on a cycle and silently drops functions. The
  // empty text marks input that failed it.
  const json = isPlainData(input, 0) ? JSON.stringify(input) : '';
  insist(json !== '' && Buffer.byteLength(json) <= MAX_DEFINITION_BYTES, 'too large or too deeply nested');
  // The reviver runs for inner values before outer ones and last for the root, so the whole tree
  // ends up frozen.
  return JSON.parse(json, (_key, value) => Object.freeze(value));
}

/** Whether JSON keeps all of it. A cycle ends at the greatest depth. */
function isPlainData(value: unknown, depth: number): boolean {
  if (value === null || typeof value === 'boolean' || typeof value === 'string') return true;
  // JSON would turn NaN and Infinity into null.
  if (typeof value === 'number') return Number.isFinite(value);
  if (depth > MAX_DEPTH) return false;
  if (Array.isArray(value)) return Array.from(value).every((item) => isPlainData(item, depth + 1)); // holes count
  // JSON.stringify leaves out symbol keys without a word, so an object that has some is refused.
  if (!isPlainObject(value) || Object.getOwnPropertySymbols(value).length > 0) return false;
  return Object.values(value).every((member) => isPlainData(member, depth + 1));
}

/**
 * The keys of `lists` appear in the fault. Names are compared within one list, so a view and a
 * script may share one.
 */
function insistOnOwnNames(lists: Record<string, readonly { name: string }[]>): void {
  for (const [list, parts] of Object.entries(lists)) {
    insist(areDistinct(parts.map(({ name }) => name)), `${list}: two have the same name`);
  }
}

function insistOnSatisfiable(place: string, schema: RecordSchema): void {
  insist(isSatisfiable(schema), `${place}: its schema requires an unknown field or has a minimum above the maximum`);
}

function areDistinct(values: readonly string[]): boolean {
  return new Set(values).size === values.length;
}

/**
 * For 'database:tasks:items' the owner is 'tasks'; an app with that id is refused. An app may use
 * only actions that it also requests for itself.
 */
function areValidUses({ id, actions, uses = [] }: AppDefinition): boolean {
  const requested = new Set(actions);
  return (
    areDistinct(uses.map(({ connection }) => connection)) &&
    uses.every((use) => use.connection.split(':')[1] !== id && use.actions.every((action) => requested.has(action)))
  );
}

function checkCode({ views, scripts, schedules = [] }: PackageDefinition): void {
  insistOnOwnNames({ views, scripts, schedules });
  for (const { name, entry } of [...views, ...scripts]) {
    // Both halves count: view.css is a valid key but no module, and ../view.js has the ending but
    // is no valid key.
    const isModule = validAssetKey(entry) && entry.endsWith('.js');
    insist(isModule, `entry of ${name}: must name a .js file of the app as in lib/${name}.js`);
  }
  for (const { name, script: scriptName, input } of schedules) {
    const script = scripts.find((it) => it.name === scriptName);
    insist(script !== undefined, `schedule ${name}: there is no script ${scriptName}`);
    // Measured in bytes of JSON, before the input is matched against the schema.
    const suits =
      Buffer.byteLength(JSON.stringify(input)) <= MAX_TEXT_BYTES && matchesRecordSchema(script.inputSchema, input);
    insist(suits, `schedule ${name}: its input does not match the inputSchema of script ${scriptName}`);
  }
  for (const { name, inputSchema, resultSchema } of scripts) {
    insistOnSatisfiable(`script ${name}`, inputSchema);
    insistOnSatisfiable(`script ${name}`, resultSchema);
  }
}

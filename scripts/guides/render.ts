/*
 * Makes the guides' final text from their sources, filling in what the code itself knows best.
 * Each source is read, its directive lines are replaced by text made from the contracts, the
 * connectors or an example file, and the result is handed out as lines. Schemas are written by
 * `schema-text.ts`, which asks back here for names and so reports which types a text needs. One
 * set for each document remembers the types already spelled out, so the order of its directives
 * decides where each of them appears. A directive that names something unknown throws, so a guide
 * cannot silently lose a part.
 */
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { ACCESS_REGISTRATION } from '../../src/app/access-registration.ts';
import type { ConnectorAction } from '../../src/platform/access/index.ts';
import * as sdk from '../../src/shared/sdk/index.ts';
import { type NamedSchemas, type Schema, schemaText, structureText } from './schema-text.ts';

const SOURCES = join(import.meta.dirname, '../../guides');

/** Every file, in the order in which it is placed on the virtual disk. */
const FILES: readonly [from: string, to: string][] = [
  ...[
    'README',
    'accounts',
    'calendar',
    'capability-api',
    'clipboard',
    'filesystem',
    'google',
    'health',
    'host-capabilities',
    'mini-apps',
    'native-sources',
    'notifications',
    'public-data',
    'raw-browser',
    'resources',
    'scheduling',
    'sdk',
    'website-commands',
  ].map((name): [string, string] => [`developers/${name}.md`, `/references/developers/${name}.md`]),
  ...[
    'develop-mini-app/SKILL.md',
    'browser-scraper-author/SKILL.md',
    'browser-scraper-author/PRICES.md',
    'browser-scraper-author/price-recipes.example.json',
  ].map((name): [string, string] => [`skills/${name}`, `/skills/${name}`]),
];

/**
 * Taken by its position in the union, so the order of the members there matters.
 */
const packageSchema = asSchema(sdk.appDefinitionSchema.anyOf[1]);

/** The schemas that the guides write by name. Each is written out where a document first needs it. */
const NAMED: Record<string, object> = {
  AppDefinition: packageSchema,
  RecordSchema: packageSchema.properties?.collections?.items?.properties?.schema ?? {},
  AppSourceReview: sdk.appSourceReviewSchema,
  LoadedApp: sdk.loadedAppSchema,
  VfsEntry: sdk.VfsEntry,
  RecordView: sdk.RecordView,
  RecordOutcome: sdk.RecordOutcome,
  UserProfile: sdk.UserProfile,
  ProfileField: sdk.ProfileField,
  ModelCatalog: sdk.ModelCatalog,
  RunSnapshot: sdk.RunSnapshot,
  SessionSnapshot: sdk.SessionSnapshot,
  InteractionView: sdk.InteractionView,
  ScriptRunSummary: sdk.ScriptRunSummary,
  ScriptRunView: sdk.ScriptRunView,
  ScheduleTarget: sdk.ScheduleTarget,
  ScheduleView: sdk.ScheduleView,
  OccurrenceView: sdk.OccurrenceView,
  TargetCatalog: sdk.TargetCatalog,
  WebsiteRecipe: sdk.websiteRecipeSchema,
  ExtractionResult: sdk.ExtractionResult,
  Scalars: sdk.ScalarRecord,
  Uuid: sdk.RequestKey,
};
/**
 * Schemas are recognised by their JSON text, so an equal copy gets the name too, while another
 * order of keys does not. If two names had equal schemas, the later one would win.
 */
const NAME_BY_SCHEMA = new Map(Object.entries(NAMED).map(([name, schema]) => [JSON.stringify(schema), name]));

export function renderGuides(): { path: string; lines: string[] }[] {
  // Trimming the end first keeps the split from giving an empty last line.
  return FILES.map(([from, to]) => ({ path: to, lines: render(readSource(from)).trimEnd().split('\n') }));
}

/** Fills in the lines of the form `{{name arguments}}`. */
function render(source: string): string {
  const written = new Set<string>();
  // A directive must fill its line. `{{entries web.* clock.now}}` arrives with the name `entries`
  // and the two patterns as arguments; one within a sentence stays as it is.
  return source.replace(/^\{\{(\w+) ?(.*)\}\}$/gm, (line, name: string, rest: string) => {
    const args = rest.split(' ').filter(Boolean);
    if (name === 'entries') return entriesText(args, written);
    if (name === 'type') return codeBlock(typesText(args, written));
    if (name === 'actions') return actionsText(args);
    // The ending of the file becomes the language of the block: `headlines/view.js` gives `js`.
    if (name === 'file') return codeBlock(readSource(`examples/${rest}`).trimEnd(), rest.split('.').at(-1));
    throw new Error(`unknown directive ${line}`);
  });
}

function entriesText(patterns: string[], written: Set<string>): string {
  const used = new Set<string>();
  const named = collectingNames(used);
  // The indent counts towards the line width and sets how deep the broken lines stand below `args`
  // and `result`.
  const text = (schema: object) => schemaText(asSchema(schema), named, '  ');
  const blocks = patterns
    .flatMap(entriesOf)
    .map(([name, { kind, args, result }]) => `${name}  // ${kind}\n  args: ${text(args)}\n  result: ${text(result)}`);
  // Must come after the blocks, since writing those is what fills `used`. If all the types stand
  // earlier in the document, this is empty and is left out below.
  const types = typesText([...used], written);
  return codeBlock([...blocks, ...(types ? [types] : [])].join('\n\n'));
}

function entriesOf(pattern: string) {
  // `web.*` is cut to `web.` and matches by its beginning; without a star the name must be equal.
  const found = Object.entries(sdk.capContracts).filter(
    ([name]) => name === pattern || (pattern.endsWith('*') && name.startsWith(pattern.slice(0, -1))),
  );
  if (found.length === 0) throw new Error(`no entry ${pattern}`);
  return found;
}

/** Writes the types out, and those that they need in turn, but none twice in one document. */
function typesText(names: string[], written: Set<string>): string {
  const blocks: string[] = [];
  const waiting = [...names];
  // A queue: the types asked for come first, then those found while writing them.
  for (let name = waiting.shift(); name; name = waiting.shift()) {
    const schema = NAMED[name];
    if (!schema) throw new Error(`no type ${name}`);
    if (written.has(name)) continue;
    // Marked before its text is made, so a type that refers to itself, directly or through others,
    // is not written again.
    written.add(name);
    const used = new Set<string>();
    // structureText skips the name of the schema itself; schemaText would give only `Uuid = Uuid`.
    blocks.push(`${name} = ${structureText(asSchema(schema), collectingNames(used))}`);
    waiting.push(...used);
  }
  return blocks.join('\n');
}

/**
 * Looking a name up also notes it, so the caller learns which types it still has to explain.
 */
function collectingNames(used: Set<string>): NamedSchemas {
  return {
    nameOf(schema) {
      // Without a name the result is undefined, and the schema is written out in place.
      const name = NAME_BY_SCHEMA.get(JSON.stringify(schema));
      if (name) used.add(name);
      return name;
    },
  };
}

function actionsText(ids: string[]): string {
  // An id of a connector gives a row for each of its actions, an id of an action just one.
  const rows = ids.flatMap(actionsOf).map((action) => `| \`${action.id}\` | ${action.label} | ${startLevel(action)} |`);
  return ['| Action | Allows | Starts at |', '|---|---|---|', ...rows].join('\n');
}

/** All actions of a connector, or the one with this id. */
function actionsOf(id: string): ConnectorAction[] {
  const found = ACCESS_REGISTRATION.connectors.flatMap((connector) =>
    connector.actions.filter((action) => connector.id === id || action.id === id),
  );
  if (found.length === 0) throw new Error(`no connector or action ${id}`);
  return found;
}

function startLevel(action: ConnectorAction): string {
  // A level set on the action wins; otherwise reading starts at `allow` and any other kind at
  // `ask`.
  return action.defaultLevel ?? (action.kind === 'read' ? 'allow' : 'ask');
}

function codeBlock(text: string, language = 'text'): string {
  // Spaces at line ends are removed.
  return `\`\`\`${language}\n${text.replace(/ +$/gm, '')}\n\`\`\``;
}

/** The contracts' own types are too exact to be read in general. */
function asSchema(schema: object): Schema {
  return schema;
}

function readSource(path: string): string {
  // With one kind of line end the split into lines leaves no CR behind, however the sources were
  // checked out.
  return readFileSync(join(SOURCES, path), 'utf8').replaceAll('\r\n', '\n');
}

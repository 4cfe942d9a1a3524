import { EntryError } from '../../../../platform/registry/index.ts';
import { matchesSchema, type WebsiteRecipe, websiteRecipeSchema } from '../../../../shared/sdk/index.ts';

const MAX_URL_LENGTH = 4_096;
const PLACEHOLDER = /\{([A-Za-z][A-Za-z0-9_]*)\}/g;

export interface PreparedRecipe {
  recipe: WebsiteRecipe;
  /** The one origin that the command may visit. */
  origin: string;
  /** The first page, with the inputs in place. */
  url: URL;
}

/** Whether an app may visit the address; with an `origin`, only there. */
export function isWebsiteUrl(value: string, origin?: string): boolean {
  const url = URL.parse(value);
  if (!url || url.username || url.password || (origin !== undefined && url.origin !== origin)) return false;
  return url.protocol === 'https:' || url.protocol === 'http:';
}

export function websiteUrl(value: string, origin?: string): URL {
  const url = URL.parse(value);
  if (!url) throw new EntryError('invalid_args', 'Use an absolute web URL.');
  insist(isWebsiteUrl(value, origin), 'The website command must stay on its declared origin.');
  return url;
}

export function prepareWebsiteRecipe(recipe: unknown, inputs: Record<string, string>): PreparedRecipe {
  insist(matchesSchema(websiteRecipeSchema, recipe), 'Invalid website recipe.');
  const { origin, urlTemplate, fields } = recipe;
  insist(websiteUrl(origin).origin === origin, 'Use an exact origin without a path.');

  const names = new Set(recipe.inputs);
  insist(areSame(names, new Set(Object.keys(inputs))), 'Supply exactly the declared command inputs.');
  const placeholders = new Set([...urlTemplate.matchAll(PLACEHOLDER)].map(([, name]) => name!));
  insist(areSame(names, placeholders), 'URL inputs must match the recipe inputs.');
  // Inputs come after the host, so none can choose it.
  insist(urlTemplate.startsWith(`${origin}/`), 'Start the URL template with the exact recipe origin.');

  const isClear = fields.every((field) => (field.read === 'attribute') === (field.attribute !== undefined));
  const hasUniqueNames = new Set(fields.map((field) => field.name)).size === fields.length;
  insist(isClear && hasUniqueNames, 'Use unique field names and attributes only for attribute readers.');

  const url = urlTemplate.replace(PLACEHOLDER, (_, name: string) => encodeURIComponent(inputs[name]!.toWellFormed()));
  insist(!/[{}]/.test(url) && url.length <= MAX_URL_LENGTH, 'Invalid command URL template.');
  return { recipe, origin, url: websiteUrl(url, origin) };
}

function insist(holds: boolean, text: string): asserts holds {
  if (!holds) throw new EntryError('invalid_args', text);
}

function areSame(one: ReadonlySet<string>, other: ReadonlySet<string>): boolean {
  return one.symmetricDifference(other).size === 0;
}

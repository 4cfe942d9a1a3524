/*
 * Sets the shapes of the browser calls, which fall into two groups. Session calls start with
 * `browser.openSession`, whose `sessionId` is then passed to `browser.cdp`, `browser.events` and
 * finally `browser.closeSession`. Page calls need no session: `browser.inspect` lists elements
 * with their selectors, while `browser.extract` and `browser.workflow` take a recipe with its
 * inputs and both answer with an `ExtractionResult`. The workflow also clicks, so it is declared
 * with `mutate` and not with `read`.
 */
import Type, { type Static } from 'typebox';
import { mutate, read } from '../contract.ts';
import { closed, IdText, integer, JsonObject, mapOf, oneOf, orNull, PageLimit, text } from '../schemas.ts';

const SelectorText = text(1, 512);
const WebUrlText = text(8, 4_096);
/**
 * A letter first, then up to 63 letters, digits or underscores, 64 in all: `page_2` passes, `2nd`
 * and `_id` do not. Recipe names, input names, field names and the keys of result rows share this
 * rule.
 */
const RecipeName = Type.String({ pattern: '^[A-Za-z][A-Za-z0-9_]{0,63}$' });
/**
 * The names follow the same pattern as the recipe's `inputs` list, and both stop at 16 entries, so
 * change the two limits together. A value may be an empty string.
 */
const RecipeInputs = mapOf(text(0, 1_024), { propertyNames: RecipeName, maxProperties: 16 });

const RecipeField = closed({
  name: RecipeName,
  selector: Type.Optional(SelectorText), // without one, the row itself is read
  read: oneOf('text', 'textContent', 'attribute'),
  attribute: Type.Optional(oneOf('href', 'src', 'aria-label', 'title', 'datetime')),
  required: Type.Boolean(),
});

/** How a website command reads rows from a page. */
export const websiteRecipeSchema = closed({
  version: Type.Literal(1),
  name: RecipeName,
  description: text(1, 500),
  origin: WebUrlText,
  urlTemplate: WebUrlText,
  inputs: Type.Array(RecipeName, { maxItems: 16, uniqueItems: true }),
  ready: SelectorText,
  rows: SelectorText,
  fields: Type.Array(RecipeField, { minItems: 1, maxItems: 20 }),
  limit: integer(1, 100),
  empty: Type.Optional(SelectorText),
  login: Type.Optional(SelectorText),
  next: Type.Optional(SelectorText),
  maxPages: integer(1, 10),
});
export type WebsiteRecipe = Static<typeof websiteRecipeSchema>;

/**
 * A page that changed or asks for a login is reported as a state, not as a failed call, so callers
 * must look at `state` before using `rows`. A cell may be null. The upper bound of `pages` matches
 * the recipe's `maxPages` of 10.
 */
export const ExtractionResult = closed({
  state: oneOf('ok', 'empty', 'incomplete', 'source_changed', 'login_required'),
  rows: Type.Array(mapOf(orNull(text(0, 4_096)), { propertyNames: RecipeName })),
  complete: Type.Boolean(),
  pages: integer(0, 10),
  sourceUrl: WebUrlText,
  checkedAt: Type.String(),
  issues: Type.Array(text(0, 200), { maxItems: 20 }),
});
export type ExtractionResult = Static<typeof ExtractionResult>;

/**
 * Events are numbered from 1, so 0 lies before the first of them and is valid as `after` or
 * `next`.
 */
const Sequence = Type.Integer({ minimum: 0 });

/**
 * A `browser.cdp` method is two parts with one dot: `Page.navigate` passes, `navigate` and `A.b.c`
 * do not. In `browser.inspect` the highest `limit` equals the cap on `elements`, 200, so raise
 * both or a full answer would break its own schema.
 */
export const browserContracts = {
  'browser.openSession': mutate(closed({ url: WebUrlText }), closed({ sessionId: IdText })),
  'browser.cdp': mutate(
    closed({
      sessionId: IdText,
      method: text(3, 120, '^[A-Za-z]+\\.[A-Za-z0-9]+$'),
      params: Type.Optional(JsonObject),
      targetSessionId: Type.Optional(IdText),
    }),
    closed({ result: JsonObject }),
  ),
  'browser.events': read(
    closed({ sessionId: IdText, after: Type.Optional(Sequence), limit: Type.Optional(PageLimit) }),
    closed({
      events: Type.Array(
        closed({
          sequence: Type.Integer({ minimum: 1 }),
          method: Type.String(),
          params: JsonObject,
          targetSessionId: Type.Optional(IdText),
        }),
        { maxItems: 100 },
      ),
      next: Sequence,
      lost: Type.Boolean(),
    }),
  ),
  'browser.closeSession': mutate(closed({ sessionId: IdText }), closed({})),
  'browser.inspect': read(
    closed({ url: WebUrlText, scope: Type.Optional(SelectorText), limit: Type.Optional(integer(1, 200)) }),
    closed({
      state: oneOf('ok', 'source_changed'),
      sourceUrl: WebUrlText,
      title: text(0, 500),
      truncated: Type.Boolean(),
      elements: Type.Array(
        closed({
          selector: SelectorText,
          tag: Type.String(),
          role: Type.String(),
          text: text(0, 300),
          attributes: mapOf(text(0, 500)),
        }),
        { maxItems: 200 },
      ),
    }),
  ),
  'browser.extract': read(closed({ recipe: websiteRecipeSchema, inputs: RecipeInputs }), ExtractionResult),
  'browser.workflow': mutate(
    closed({
      recipe: websiteRecipeSchema,
      inputs: RecipeInputs,
      steps: Type.Array(closed({ action: Type.Literal('click'), selector: SelectorText, ready: SelectorText }), {
        minItems: 1,
        maxItems: 10,
      }),
    }),
    ExtractionResult,
  ),
};

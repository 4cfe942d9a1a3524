/*
 * Defines the data of mini apps as schemas: the manifest an app declares, the installed app, the
 * source under review and the catalog page. Small schemas are built first and reused in larger
 * ones, and the exported types are derived from the schemas, so both change together. The
 * contracts at the end join some of them to entry names as arguments and results.
 */
import Type, { type Static } from 'typebox';
import { mutate, read } from '../contract.ts';
import {
  closed,
  IdText,
  integer,
  mapOf,
  oneOf,
  orNull,
  ScalarRecord,
  Sha256,
  Slug,
  shortText,
  text,
} from '../schemas.ts';

const ManifestName = Slug;

/**
 * One closed form per type, so a bound is neither forgotten nor misplaced: `{ type: 'string' }`
 * fits no form because `maxLength` is missing, and a boolean with `maxLength` is refused too. The
 * bounds are not compared with each other. Objects and arrays are no option, which keeps records
 * flat.
 */
const PropertySchema = Type.Union([
  closed({ type: Type.Literal('string'), maxLength: integer(0, 65_536), minLength: Type.Optional(integer(0)) }),
  closed({ type: Type.Literal('number'), minimum: Type.Number(), maximum: Type.Number() }),
  closed({ type: oneOf('boolean', 'null') }),
]);

/** The schema of a collection's records and of a script's input and result: flat, with every size bounded. */
const ObjectSchema = closed({
  type: Type.Literal('object'),
  properties: mapOf(PropertySchema),
  required: Type.Array(Type.String(), { uniqueItems: true }),
  additionalProperties: Type.Literal(false),
});

/**
 * Spread into both formats rather than intersected, because a closed object refuses the fields
 * that another part of an intersection would add. The pattern in `uses` spells out the form of a
 * slug, a letter and up to 63 more characters, once per name; keep it in step with `Slug`.
 */
const commonFields = {
  id: ManifestName,
  name: shortText(1, 100),
  actions: Type.Array(IdText, { uniqueItems: true }),
  profiles: Type.Array(
    closed({
      name: ManifestName,
      instructions: text(0, 65_536),
      tools: Type.Array(IdText, { uniqueItems: true }),
      thinkingLevel: oneOf('off', 'minimal', 'low', 'medium', 'high', 'xhigh', 'max'),
      piiPolicy: Type.Literal('redact'),
    }),
    { maxItems: 16 },
  ),
  collections: Type.Array(closed({ name: ManifestName, schema: ObjectSchema }), { maxItems: 16 }),
  uses: Type.Optional(
    Type.Array(
      closed({
        connection: Type.String({
          pattern:
            '^(database:[a-z][a-z0-9-]{0,63}:[a-z][a-z0-9-]{0,63}|scripts:[a-z][a-z0-9-]{0,63}|schedules:[a-z][a-z0-9-]{0,63})$',
        }),
        actions: Type.Array(IdText, { minItems: 1, uniqueItems: true }),
      }),
      { maxItems: 32 },
    ),
  ),
};

/** The manifest of a mini app. Format 1 is a definition without code. */
export const appDefinitionSchema = Type.Union([
  closed({ ...commonFields, formatVersion: Type.Literal(1) }),
  closed({
    ...commonFields,
    formatVersion: Type.Literal(2),
    views: Type.Array(closed({ name: ManifestName, entry: Type.String() }), { maxItems: 8 }),
    schedules: Type.Optional(
      Type.Array(
        closed({
          name: ManifestName,
          script: ManifestName,
          cron: shortText(1, 100),
          timeZone: shortText(1, 128),
          input: ScalarRecord,
        }),
        { maxItems: 16 },
      ),
    ),
    scripts: Type.Array(
      closed({ name: ManifestName, entry: Type.String(), inputSchema: ObjectSchema, resultSchema: ObjectSchema }),
      { maxItems: 16 },
    ),
  }),
]);
export type AppDefinition = Static<typeof appDefinitionSchema>;

/** An installed app. */
export const loadedAppSchema = closed({
  id: IdText,
  name: IdText,
  revision: IdText,
  source: oneOf('bundled', 'imported', 'development'),
  desiredState: oneOf('enabled', 'disabled', 'removed'),
  state: oneOf('loading', 'ready', 'unavailable', 'stopping', 'disabled'),
  error: orNull(Type.String()),
  views: Type.Array(closed({ name: IdText, runtime: oneOf('trusted-ui', 'sandbox') })),
});
export type LoadedApp = Static<typeof loadedAppSchema>;

/**
 * Shared by the source review and the catalog. It has no `input`, unlike a schedule in the
 * manifest.
 */
export const DeclaredSchedules = Type.Array(closed({ name: IdText, script: IdText, cron: IdText, timeZone: IdText }));

/** App source on the virtual disk as the user reviews it before it is installed. */
export const appSourceReviewSchema = closed({
  token: IdText,
  path: Type.String(),
  sourceRevision: IdText,
  installedRevision: orNull(IdText),
  expiresAt: Type.Number(),
  id: IdText,
  name: IdText,
  revision: IdText,
  byteLength: Type.Integer(),
  actions: Type.Array(IdText),
  views: Type.Array(IdText),
  schedules: DeclaredSchedules,
});
export type AppSourceReview = Static<typeof appSourceReviewSchema>;

export const MarketplaceCategory = oneOf('shopping', 'productivity', 'finance', 'health', 'other');

/**
 * `category` and `publisherName` may be absent. The two review fields must be present and are null
 * when there is nothing to tell.
 */
const MarketplaceSubmission = closed({
  id: IdText,
  appId: IdText,
  name: IdText,
  description: text(0, 2_000),
  category: Type.Optional(MarketplaceCategory),
  publisherName: Type.Optional(text(1, 80)),
  revision: Sha256,
  zipSha256: Sha256,
  byteLength: Type.Integer(),
  actions: Type.Array(IdText),
  views: Type.Array(IdText),
  schedules: DeclaredSchedules,
  state: oneOf('pending', 'approved', 'rejected'),
  createdAt: Type.Number(),
  reviewedAt: orNull(Type.Number()),
  reviewNote: orNull(Type.String()),
});

/**
 * A page with 51 submissions is invalid as a whole. `nextCursor` is required, and null is allowed.
 */
export const marketplacePageSchema = closed({
  submissions: Type.Array(MarketplaceSubmission, { maxItems: 50 }),
  nextCursor: orNull(IdText),
});
export type MarketplacePage = Static<typeof marketplacePageSchema>;

/**
 * At least two characters, so '/' alone is refused.
 */
const SourcePath = text(2, 4_096);
const SourceAddress = closed({ path: SourcePath, expectedRevision: IdText });

/**
 * Preview and load take the same address. `apps.update` repeats its fields, since a closed object
 * cannot be widened, and names two revisions: that of the source and that of the installed app.
 * None of the arguments has a `requestKey`, so no entry here promises to act once per key.
 */
export const appsContracts = {
  'apps.describe': read(
    closed({}),
    closed({
      manifestSchemaJson: Type.String(),
      sdkContractsJson: Type.String(),
      instructions: Type.String(),
      starter: Type.Array(closed({ key: Type.String(), content: Type.String() })),
    }),
  ),
  'apps.preview': mutate(SourceAddress, appSourceReviewSchema),
  'apps.load': mutate(SourceAddress, loadedAppSchema),
  'apps.update': mutate(
    closed({ appId: IdText, path: SourcePath, expectedRevision: IdText, expectedInstalledRevision: IdText }),
    loadedAppSchema,
  ),
};

import Type, { type Static } from 'typebox';
import { mutate, read, subscribe } from '../sdk/contract.ts';
import { appSourceReviewSchema, DeclaredSchedules, loadedAppSchema } from '../sdk/contracts/apps.ts';
import { closed, IdText, integer, oneOf, orNull, RequestKey, text } from '../sdk/schemas.ts';
import { ViewBounds } from './schemas.ts';

export const appSummarySchema = loadedAppSchema;
export type AppSummary = Static<typeof appSummarySchema>;

/** A package that waits for the user's consent to install it. */
export const previewSchema = closed({
  token: IdText,
  expiresAt: Type.Number(),
  id: IdText,
  name: IdText,
  revision: IdText,
  byteLength: Type.Integer(),
  actions: Type.Array(IdText),
  uses: Type.Array(closed({ connection: IdText, actions: Type.Array(IdText) })),
  views: Type.Array(IdText),
  scriptCount: Type.Optional(integer(0)),
  schedules: DeclaredSchedules,
});
export type InstallPreview = Static<typeof previewSchema>;

/** An open view of an app. */
export const viewSchema = closed({
  viewId: IdText,
  appId: IdText,
  revision: IdText,
  view: IdText,
  runtime: oneOf('trusted-ui', 'sandbox'),
  module: orNull(IdText), // the page of the user interface that shows a trusted view
});
export type ViewDescriptor = Static<typeof viewSchema>;

const AppAddress = closed({ appId: IdText });
const AppList = closed({ apps: Type.Array(appSummarySchema) });
const OperationId = RequestKey; // the page makes one per attempt, so that it can cancel the attempt

/** Refuses an install that the user has canceled. The code alone would not tell it from other refusals. */
export const INSTALL_CANCELED = 'Installation canceled.';

const viewPlace = { viewId: IdText, bounds: ViewBounds, visible: Type.Boolean() };

export const installedAppsContracts = {
  'app.list': read(closed({}), AppList),
  'app.watch': subscribe(closed({}), AppList, 'latest'),
  'app.get': read(AppAddress, appSummarySchema),
  'app.preview': mutate(closed({}), closed({ preview: orNull(previewSchema) })),
  'app.install': mutate(closed({ token: IdText, operationId: Type.Optional(OperationId) }), appSummarySchema),
  'app.cancelInstall': mutate(
    closed({ operationId: OperationId }),
    closed({ state: oneOf('cancel_requested', 'already_finished') }),
  ),
  'app.enable': mutate(AppAddress, appSummarySchema),
  'app.disable': mutate(AppAddress, appSummarySchema),
  'app.remove': mutate(AppAddress, closed({})),
  'app.open': mutate(closed({ appId: IdText, view: IdText }), viewSchema),
  'app.layout': mutate(closed(viewPlace), closed({})),
  'app.close': mutate(closed({ viewId: IdText }), closed({})),
};

const ReviewAddress = closed({ token: IdText });

/** Reviews of app source on the virtual disk, before it is installed. */
export const appSourceContracts = {
  'app.source.review': mutate(
    closed({ path: text(2, 4_096), expectedRevision: Type.Optional(IdText) }),
    appSourceReviewSchema,
  ),
  'app.source.watch': subscribe(closed({}), closed({ reviews: Type.Array(appSourceReviewSchema) }), 'latest'),
  'app.source.read': read(
    ReviewAddress,
    closed({
      review: appSourceReviewSchema,
      files: Type.Array(
        closed({
          key: Type.String(),
          mime: Type.String(),
          encoding: oneOf('utf8', 'base64'),
          content: Type.String(),
        }),
      ),
    }),
  ),
  'app.source.open': mutate(closed({ token: IdText, view: IdText }), viewSchema),
  'app.source.layout': mutate(closed({ token: IdText, ...viewPlace }), closed({})),
  'app.source.stop': mutate(ReviewAddress, closed({})),
  'app.source.discard': mutate(ReviewAddress, closed({})),
  'app.source.install': mutate(ReviewAddress, loadedAppSchema),
};

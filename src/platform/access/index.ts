export type { AccessService } from './internal/access-service.ts';
export { APP_SCOPE_REF, appScopeId, isAppScope } from './internal/app-scope.ts';
export type { AccessEdit } from './internal/changes.ts';
export { install } from './internal/install.ts';
export { stricter } from './internal/levels.ts';
export type { UserConnectionHandle } from './internal/managed-user-connections.ts';
export type {
  AccessApp,
  AccessConnection,
  AccessLevel,
  AccessRegistration,
  ConnectorAction,
  ConnectorManifest,
} from './internal/model.ts';

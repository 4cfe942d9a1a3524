import type { AccessApp, AccessConnection } from './model.ts';

/** Marks the connection that stands for all data of one app on a connector. No collection can have this name. */
export const APP_SCOPE_REF = '*';

export function appScopeId(connectorId: string, owner: string): string {
  return `${connectorId}:${owner}`;
}

export function isAppScope(connection: Pick<AccessConnection, 'ref'>): boolean {
  return connection.ref === APP_SCOPE_REF;
}

export function crossApp(app: AccessApp, connectorId: string): boolean {
  return app.crossAppConnectors?.includes(connectorId) ?? false;
}

/** An app that works across apps sees the apps' scopes, every other app the single connections. */
export function visibleTo(app: AccessApp, connection: AccessConnection): boolean {
  return isAppScope(connection) === crossApp(app, connection.connectorId);
}

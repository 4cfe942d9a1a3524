import { crossApp, visibleTo } from './app-scope.ts';
import {
  ACCESS_LEVELS,
  type AccessApp,
  type AccessConnection,
  type AccessLevel,
  type ConnectorAction,
  type ConnectorManifest,
} from './model.ts';

export function isAccessLevel(value: unknown): value is AccessLevel {
  return ACCESS_LEVELS.includes(value as AccessLevel);
}

export function stricter(a: AccessLevel, b: AccessLevel): AccessLevel {
  return ACCESS_LEVELS.indexOf(a) <= ACCESS_LEVELS.indexOf(b) ? a : b;
}

export function manifestDefault(action: ConnectorAction): AccessLevel {
  return action.defaultLevel ?? (action.kind === 'read' ? 'allow' : 'ask');
}

export function levelsOf(action: ConnectorAction): readonly AccessLevel[] {
  return action.levels ?? ACCESS_LEVELS;
}

/** What the user stored wins over every default; an app's own default can only make the action's stricter. */
export function resolveLevel(grant: {
  owner: boolean;
  stored: AccessLevel | null;
  appDefault?: AccessLevel | undefined;
  action: ConnectorAction;
}): AccessLevel {
  if (grant.owner) return 'allow';
  if (grant.stored) return grant.stored;
  const base = manifestDefault(grant.action);
  return grant.appDefault ? stricter(grant.appDefault, base) : base;
}

export function commonLevel(levels: readonly AccessLevel[]): AccessLevel | 'custom' {
  const [first] = levels;
  return first && levels.every((level) => level === first) ? first : 'custom';
}

export function declared(app: AccessApp, actionId: string): boolean {
  return app.actions?.includes(actionId) ?? true;
}

/** Only a connector that resolves connections by itself, for agent tools or accounts, has a default to choose. */
export function canSetDefault(connector: ConnectorManifest, connections: number): boolean {
  return (
    connections > 1 && (connector.add === 'sign-in' || connector.actions.some((action) => action.tools.length > 0))
  );
}

/** Whether the connection holds another app's data, as this app sees it. */
export function foreignAppData(app: AccessApp, connection: AccessConnection, ownedByHost: boolean): boolean {
  return ownedByHost && connection.owner !== app.id && !crossApp(app, connection.connectorId);
}

export function foreignDefault(app: AccessApp): AccessLevel {
  return app.uses ? 'ask' : 'off';
}

export function usableActions(
  app: AccessApp,
  connector: Pick<ConnectorManifest, 'actions'>,
  connection: AccessConnection,
  ownedByHost: boolean,
): string[] {
  let uses: readonly string[] | undefined;
  if (app.uses && foreignAppData(app, connection, ownedByHost)) {
    uses = app.uses.find((it) => it.connection === connection.id)?.actions;
    if (!uses) return [];
  }
  return connector.actions.map((it) => it.id).filter((id) => declared(app, id) && (uses?.includes(id) ?? true));
}

/** The level that the user set, if any. */
export type StoredLevels = (appId: string, connectionId: string, actionId: string) => AccessLevel | null;

/**
 * The usable actions with their levels. Both the check of a call and the Access screen ask here, so that the screen
 * shows exactly what a call would meet.
 */
export function levelsOn(
  app: AccessApp,
  connector: Pick<ConnectorManifest, 'actions'>,
  connection: AccessConnection,
  ownedByHost: boolean,
  stored: StoredLevels,
): { actionId: string; level: AccessLevel }[] {
  if (!visibleTo(app, connection)) return [];
  const usable = usableActions(app, connector, connection, ownedByHost);
  const isForeign = foreignAppData(app, connection, ownedByHost);
  return connector.actions
    .filter((action) => usable.includes(action.id))
    .map((action) => ({
      actionId: action.id,
      level: resolveLevel({
        owner: connection.owner === app.id,
        stored: stored(app.id, connection.id, action.id),
        appDefault: isForeign ? foreignDefault(app) : app.appDefaults?.[action.id],
        action,
      }),
    }));
}

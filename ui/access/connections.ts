/*
 * Turns the access state into what pages show: which resources exist, what each one is called, and
 * which of them an app has rows for. A resource pairs a connection with its connector, since the
 * group and part of the title come from the connector while a row holds only a connection id. The
 * flat list of these pairs is the base for the lookup by id and for the grouped rows of one app.
 * Nothing is kept between calls; the results follow from the state passed in.
 */
import type { AccessRow, AccessState, AppView, ConnectionView, ConnectorView } from '../../src/shared/access-state.ts';
import { aiAccountLabel, aiConnectionLabel } from '../../src/shared/models/ai-connection.ts';
import type { AccountSummary, AccountsState } from '../../src/shared/platform-contracts/accounts.ts';
import type { NativeSourcesState, NativeSourceView } from '../../src/shared/platform-contracts/native-sources.ts';

/**
 * The order here is the order of the groups in appRowsByGroup. A connector whose group has no
 * entry here would drop out of that list, and `satisfies` checks only that the listed groups
 * exist, not that none is left out.
 */
export const RESOURCE_GROUPS = [
  { group: 'account', label: 'Accounts' },
  { group: 'data', label: 'Your data' },
  { group: 'desktop', label: 'This desktop' },
  { group: 'app-data', label: 'App data' },
] as const satisfies { group: ConnectorView['group']; label: string }[];

/** A connection with the connector that it belongs to. */
export interface Resource {
  connector: ConnectorView;
  connection: ConnectionView;
}

/** All that apps can use, the AI accounts first. */
export function accessConnections({ connectors }: AccessState): Resource[] {
  const isAi = ({ id }: ConnectorView) => id === 'ai';
  // Two filters rather than a sort: both parts keep the order that the state gives them.
  // Connectors without connections add nothing.
  return [...connectors.filter(isAi), ...connectors.filter((it) => !isAi(it))].flatMap((connector) =>
    connector.connections.map((connection) => ({ connector, connection })),
  );
}

export function findResource(state: AccessState, connectionId: string): Resource | undefined {
  return accessConnections(state).find(({ connection }) => connection.id === connectionId);
}

export function connectionTitle({ connector, connection: { name, account } }: Resource): string {
  // A signed-in connector without an account falls through to the checks below and usually ends
  // with the plain connection name. AI connections skip this, as connectionLine puts their account
  // on the second line.
  if (connector.add === 'sign-in' && connector.id !== 'ai' && account) return `${connector.name} · ${account}`;
  if (connector.id === 'browser' || connector.id === 'zivra') return connector.name;
  if (connector.id === 'scripts' || connector.id === 'schedules') return `${connector.name} · ${name}`;
  return connector.id === 'profile' ? `Profile · ${name}` : name;
}

/** Tells two accounts of one AI provider apart, where the second line is not there to do it. */
export function connectionDisplayName(resource: Resource): string {
  return resource.connector.id === 'ai' ? aiConnectionLabel(resource.connection) : connectionTitle(resource);
}

export function connectionLine(state: AccessState, { connector, connection }: Resource): string {
  const { id, owner, account, plan, authKind } = connection;
  if (connector.id === 'ai') {
    if (account) return plan ? `${account} · ${plan}` : account;
    return authKind === 'api_key' ? aiAccountLabel(connection) : `${aiAccountLabel(connection)} · Subscription`;
  }
  if (connector.id !== 'database') return connector.description;
  const app = accessAppName(state, owner);
  // The id `database:notes` with owner `notes` stands for all data of that app; any other id under
  // this connector is read as one table.
  return id === `database:${owner}` ? `All data of ${app}` : `Table · owned by ${app}`;
}

export function accessAppName({ apps }: AccessState, appId: string): string {
  // An app that is not in the state still gets a readable name from its id: `notes` becomes
  // `Notes`.
  return apps.find(({ id }) => id === appId)?.name ?? appId.charAt(0).toUpperCase() + appId.slice(1);
}

/** What the app may do with a connection; nothing where it does not use it. */
export function appRow(app: AppView, connectionId: string): AccessRow | undefined {
  return appRows(app).find((row) => row.connectionId === connectionId);
}

export function appRows({ connectors }: AppView): AccessRow[] {
  return connectors.flatMap(({ rows }) => rows);
}

export function appsUsingConnection({ apps }: AccessState, connectionId: string): number {
  // Counts the apps that have a row for the connection, whatever the level of that row, `off`
  // included.
  return apps.filter((app) => appRow(app, connectionId)).length;
}

export interface AppRowGroup {
  label: string;
  rows: (Resource & { row: AccessRow })[];
}

/** The resources of one app as its page lists them. */
export function appRowsByGroup(state: AccessState, app: AppView): AppRowGroup[] {
  // Indexed by connection id once, so that each row below finds its resource without another walk
  // through all connectors.
  const resources = new Map(accessConnections(state).map((resource) => [resource.connection.id, resource]));
  const rows = appRows(app).flatMap((row) => {
    const resource = resources.get(row.connectionId);
    // A row whose connection is no longer in the state is left out, as there would be nothing to
    // title it with.
    return resource ? [{ ...resource, row }] : [];
  });
  return RESOURCE_GROUPS.map(({ group, label }) => ({
    label,
    rows: rows.filter(({ connector }) => connector.group === group),
  })).filter((group) => group.rows.length > 0);
}

/** What an app uses of others, and the tables that are its own; null for an unknown app. */
export function appUses(state: AccessState, appId: string): { uses: string[]; tables: string[] } | null {
  // Unknown apps give null, which callers can tell from a known app with two empty lists.
  const app = state.apps.find(({ id }) => id === appId);
  if (!app) return null;
  const used = appRowsByGroup(state, app).flatMap(({ rows }) =>
    rows.filter(({ row }) => !row.owner && row.level !== 'off'),
  );
  const tables = state.connectors.find(({ id }) => id === 'database')?.connections ?? [];
  // For the app `notes`, the entry `database:notes` is skipped because it means the whole
  // database, not a table. Tables are given by id, uses by title.
  return {
    uses: used.map(connectionTitle),
    tables: tables.filter(({ id, owner }) => owner === appId && id !== `database:${appId}`).map(({ id }) => id),
  };
}

/** The personal account behind a connection. */
export function accountFor(
  accounts: AccountsState | null,
  { connector, connection }: Resource,
): AccountSummary | undefined {
  // Connection ids are the connector id and the account id joined by a colon, so an account
  // matches only under its own connector.
  return accounts?.accounts.find(({ id }) => `${connector.id}:${id}` === connection.id);
}

/** The source of this computer behind a connection. */
export function nativeSourceFor(native: NativeSourcesState | null, connectionId: string): NativeSourceView | undefined {
  return native?.sources.find(({ connectorId }) => `${connectorId}:${native.device.id}` === connectionId);
}

/*
 * Turns the access state into the rows of the resources overview, where a row is a single
 * connection or a set of related ones. resourceGroups builds an item for each connection, and
 * groupResourceRows decides per group which items are joined. The lookups for sets derive from
 * that same result and keep nothing in between, so the overview, the set pages and the back links
 * agree on what belongs together.
 */
import type { AccessState, ConnectorView } from '../../src/shared/access-state.ts';
import { counted } from '../chat/counted.ts';
import {
  accessAppName,
  accessConnections,
  appsUsingConnection,
  connectionLine,
  connectionTitle,
  RESOURCE_GROUPS,
  type Resource,
} from './connections.ts';

/** Tells what is wrong with a connection. */
export type FindProblem = (resource: Resource) => string | null;

export interface ResourceItem extends Resource {
  title: string;
  line: string;
  /**
   * Text of the problem, or null when none was found. setSummary counts the items where it is not
   * null.
   */
  error: string | null;
  /** How many use it. */
  apps: number;
}

/** Related connections that share one row of the overview and have a page of their own. */
export interface ResourceSet {
  /** `desktop`, `connector:<connector id>` or `app:<app id>` */
  key: string;
  title: string;
  line: string;
  items: ResourceItem[];
}

/**
 * The kind tells which field is there, so callers have to check it before they read item or set.
 */
type ResourceRow = { kind: 'item'; item: ResourceItem } | { kind: 'set'; set: ResourceSet };

export interface ResourceGroup {
  group: ConnectorView['group'];
  label: string;
  rows: ResourceRow[];
}

const noProblem: FindProblem = () => null;

/** The overview of everything that apps can use. */
export function resourceGroups(state: AccessState, findProblem = noProblem): ResourceGroup[] {
  // Built once for all groups, so findProblem runs once per connection, and the groups below only
  // filter this list.
  const items = accessConnections(state).map((resource) => resourceItem(state, resource, findProblem));
  return RESOURCE_GROUPS.map(({ group, label }) => ({
    group,
    label,
    rows: groupResourceRows(
      state,
      group,
      items.filter(({ connector }) => connector.group === group),
    ),
  })).filter(({ group, rows }) => group === 'account' || rows.length > 0); // accounts can be added
}

export function resourceItem(state: AccessState, resource: Resource, findProblem: FindProblem): ResourceItem {
  return {
    ...resource,
    title: connectionTitle(resource),
    line: connectionLine(state, resource),
    error: findProblem(resource),
    apps: appsUsingConnection(state, resource.connection.id),
  };
}

export function groupResourceRows(
  state: AccessState,
  group: ConnectorView['group'],
  items: ResourceItem[],
): ResourceRow[] {
  const itemRow = (item: ResourceItem): ResourceRow => ({ kind: 'item', item });
  const setRow = (set: ResourceSet): ResourceRow => ({ kind: 'set', set });
  // A lone desktop item falls through to the last return and stays a plain row, so the key
  // 'desktop' exists only with two or more items.
  if (group === 'desktop' && items.length > 1) {
    const line = items.map(({ connector }) => connector.name).join(', ');
    return [setRow({ key: 'desktop', title: 'This desktop', line, items })];
  }
  if (group === 'data') {
    // Map.groupBy compares connectors by identity, so connections are joined only if they carry
    // the same connector object. Three connections of one connector become one set row, and a
    // single one stays an item row.
    return [...Map.groupBy(items, ({ connector }) => connector)].flatMap(([{ id, name }, own]) => {
      const line = own.map(({ title }) => title).join(', ');
      return own.length > 1 ? setRow({ key: `connector:${id}`, title: name, line, items: own }) : own.map(itemRow);
    });
  }
  // Here even one item makes a set, as the app's name stands only in the set's title. The items
  // are copied with shorter titles that leave it out.
  if (group === 'app-data') {
    return [...Map.groupBy(items, ({ connection }) => connection.owner)].map(([appId, own]) =>
      setRow({
        key: `app:${appId}`,
        title: accessAppName(state, appId),
        line: appDataSetLine(own),
        items: own.map((item) => ({ ...item, title: appDataItemTitle(item) })),
      }),
    );
  }
  return items.map(itemRow);
}

/** Without the app's name, which stands above it. */
export function appDataItemTitle(item: Resource): string {
  const { connector, connection } = item;
  if (connector.id !== 'database') return connector.name;
  if (!isTable(item)) return 'All data';
  // Drops the part before the first separator: 'Notes / work / tasks' gives 'work / tasks'. A name
  // without a separator leaves nothing over, and the full name is used.
  const [, ...table] = connection.name.split(' / ');
  return table.join(' / ') || connection.name;
}

/** Such as "Scripts, All data, 2 tables". */
export function appDataSetLine(items: Resource[]): string {
  // The Set merges equal titles, so two items titled 'Scripts' are named once. Tables are left out
  // here and only counted at the end.
  const titles = new Set(items.filter((item) => !isTable(item)).map(appDataItemTitle));
  const tables = items.filter(isTable).length;
  return [...titles, ...(tables > 0 ? [counted(tables, 'table')] : [])].join(', ');
}

function isTable({ connector, connection }: Resource): boolean {
  // The id made of 'database:' and the owner stands for all data of that app. For the owner
  // 'notes', 'database:notes' is not a table, and any other id of the database connector is.
  return connector.id === 'database' && connection.id !== `database:${connection.owner}`;
}

export function resourceSets(state: AccessState, findProblem = noProblem): ResourceSet[] {
  return resourceGroups(state, findProblem).flatMap(({ rows }) =>
    rows.flatMap((row) => (row.kind === 'set' ? [row.set] : [])),
  );
}

/**
 * Gives null also for a set that has dissolved, such as the desktop set when one item is left.
 * Callers have to handle a key that was valid before.
 */
export function findResourceSet(state: AccessState, key: string, findProblem = noProblem): ResourceSet | null {
  return resourceSets(state, findProblem).find((set) => set.key === key) ?? null;
}

/**
 * Null means that the connection has a row of its own. Problems play no part in the grouping, so
 * the default finder is enough.
 */
export function setKeyOfConnection(state: AccessState, connectionId: string): string | null {
  const set = resourceSets(state).find(({ items }) => items.some(({ connection }) => connection.id === connectionId));
  return set?.key ?? null;
}

/** The line of a set, or how many of its items are in trouble. */
export function setSummary({ line, items }: ResourceSet): { text: string; error: boolean } {
  const count = items.filter(({ error }) => error !== null).length;
  if (count === 0) return { text: line, error: false };
  return { text: count === 1 ? '1 needs attention' : `${count} need attention`, error: true };
}

import { createHash } from 'node:crypto';
import { type Connection, transaction } from '../../db/index.ts';
import { createLogger } from '../../logging/index.ts';
import { EntryError } from '../../registry/index.ts';
import type { AccessRegistry } from './access-registry.ts';
import { visibleTo } from './app-scope.ts';
import type { Connections } from './connections.ts';
import { declared, levelsOf, levelsOn, stricter, usableActions } from './levels.ts';
import type { AccessApp, AccessLevel, ConnectorAction } from './model.ts';
import {
  bumpPolicyVersion,
  insertReceipt,
  readLevels,
  readPolicyVersion,
  readReceipt,
  turnOff,
  writeLevels,
} from './store.ts';

const log = createLogger('access');

export const STALE_VERSION = 'Access changed. Review it and try again.';

export interface LevelChange {
  appId: string;
  connectionId: string;
  /** Every action of the connection that the app uses, when absent. */
  actionId?: string;
  level: AccessLevel;
}

/** Turns off all that the app uses of a connector that has no connection yet: it is off on the first one. */
export interface ConnectorOff {
  appId: string;
  connectorId: string;
}

export type AccessEdit = (LevelChange | ConnectorOff) & {
  /** The policy version that the sender saw. */
  expectedVersion: number;
  requestKey: string;
};

/** Writes the change through `write`, unless the same request has done so before. */
export function checkedEdit(
  db: Connection,
  { expectedVersion, requestKey, ...change }: AccessEdit,
  now: string,
  write: (change: LevelChange | ConnectorOff) => void,
): { policyVersion: number; isRepeat: boolean } {
  const payloadDigest = createHash('sha256').update(JSON.stringify(change)).digest('hex');
  return transaction(db, () => {
    const receipt = readReceipt(db, requestKey);
    if (receipt) {
      if (receipt.payloadDigest === payloadDigest) return { policyVersion: receipt.resultVersion, isRepeat: true };
      throw new EntryError('invalid_args', 'This request was already used for another change.');
    }
    if (readPolicyVersion(db) !== expectedVersion) throw new EntryError('invalid_args', STALE_VERSION);
    try {
      write(change);
    } catch (error) {
      throw new EntryError('invalid_args', error instanceof Error ? error.message : 'Access was not changed');
    }
    const policyVersion = bumpPolicyVersion(db);
    insertReceipt(db, requestKey, { payloadDigest, resultVersion: policyVersion }, now);
    return { policyVersion, isRepeat: false };
  });
}

/** Sets the level of every action that the change names, or of none when one of them cannot have it. */
export function writeChange(
  db: Connection,
  registry: AccessRegistry,
  connections: Connections,
  { appId, connectionId, actionId, level }: LevelChange,
): void {
  const app = registry.app(appId);
  if (!app) throw new Error(`Unknown app '${appId}'`);
  const connection = connections.get(connectionId);
  const connector = registry.connector(connection.connectorId)!;
  if (connection.owner === appId) throw new Error('Owner access cannot change');
  if (!app.connectors.includes(connector.id)) throw new Error(`${app.name} does not use ${connector.name}`);
  if (!visibleTo(app, connection)) throw new Error(`${app.name} does not use ${connection.name}`);

  const action = connector.actions.find((it) => it.id === actionId);
  if (actionId !== undefined && !action) throw new Error(`Unknown action '${actionId}' for ${connector.name}`);
  const usable = usableActions(app, connector, connection, connections.isOwned(connectionId));
  const changed = (action ? [action] : connector.actions).filter((it) => usable.includes(it.id));
  const subject = action?.label ?? connector.name;
  if (changed.length === 0) throw new Error(`${app.name} does not use ${subject}.`);
  if (!changed.every((it) => levelsOf(it).includes(level))) throw new Error(`${subject} cannot be set to ${level}`);

  const rows = changed.map((it) => ({ appId, connectionId, actionId: it.id, level }));
  writeLevels(db, rows);
  log.info(
    `access set (app=${appId}, ${action ? `action=${action.id}` : `connector=${connector.id}`}, level=${level})`,
  );
}

export function turnOffConnector(
  db: Connection,
  registry: AccessRegistry,
  connections: Connections,
  { appId, connectorId }: ConnectorOff,
): void {
  const app = registry.app(appId);
  if (!app) throw new Error(`Unknown app '${appId}'`);
  const connector = registry.connector(connectorId);
  if (!connector) throw new Error(`Unknown connector '${connectorId}'`);
  if (!app.connectors.includes(connectorId)) throw new Error(`${app.name} does not use ${connector.name}`);
  if (connections.list(connectorId).length > 0) throw new Error(`${connector.name} has connections to set`);

  const actionIds = connector.actions.map((it) => it.id).filter((id) => declared(app, id));
  turnOff(db, appId, connectorId, actionIds);
  log.info(`access set (app=${appId}, connector=${connectorId}, level=off)`);
}

/** Sets the levels at which an update of the app starts with the actions that are not among the `known` ones. */
export function limitNewActions(
  db: Connection,
  registry: AccessRegistry,
  connections: Connections,
  app: AccessApp,
  known: readonly string[],
): void {
  const stored = readLevels(db);
  // What only the old version asked for also tells what the user wants.
  const both = { ...app, ...(app.actions && { actions: [...app.actions, ...known] }) };
  const rows = app.connectors.flatMap((connectorId) => {
    const connector = registry.connector(connectorId)!;
    const levels = connections
      .list(connectorId)
      .filter(({ owner }) => owner !== app.id)
      .flatMap((it) =>
        levelsOn(both, connector, it, connections.isOwned(it.id), stored).map((action) => ({
          appId: app.id,
          connectionId: it.id,
          ...action,
        })),
      );
    const before = levels.filter(({ actionId }) => known.includes(actionId));
    const isOff = before.length > 0 && before.every(({ level }) => level === 'off');
    return levels
      .filter((it) => !before.includes(it))
      .map((it) => ({ ...it, level: isOff ? 'off' : levelOfNew(registry.action(it.actionId)!.action, it.level) }))
      .filter(({ actionId, level }) => levelsOf(registry.action(actionId)!.action).includes(level));
  });
  writeLevels(db, rows);
}

/**
 * Turns off the new actions that the app could use without a question, also on connections that the user has yet to add or
 * to turn on again. Of an app that they have reviewed, only reads.
 */
export function turnOffUnasked(
  db: Connection,
  registry: AccessRegistry,
  app: AccessApp,
  { known, isUnseen }: { known: readonly string[]; isUnseen: boolean },
): void {
  for (const actionId of app.actions ?? []) {
    const { action, connector } = registry.action(actionId)!;
    const isOff = readsUnasked(action) || (isUnseen && !levelsOf(action).includes('ask'));
    if (isOff && !known.includes(actionId)) turnOff(db, app.id, connector.id, [actionId]);
  }
}

function levelOfNew(action: ConnectorAction, level: AccessLevel): AccessLevel {
  return readsUnasked(action) ? 'off' : stricter('ask', level);
}

/** Such a read hands out at once all that the user has there. */
function readsUnasked(action: ConnectorAction): boolean {
  return action.kind === 'read' && !levelsOf(action).includes('ask');
}

import { createHash } from 'node:crypto';
import { type Connection, transaction } from '../../db/index.ts';
import { createLogger } from '../../logging/index.ts';
import { EntryError } from '../../registry/index.ts';
import type { AccessService } from './access-service.ts';
import { visibleTo } from './app-scope.ts';
import { levelsOf } from './levels.ts';
import type { AccessApp, AccessConnection, AccessLevel, ConnectorManifest } from './model.ts';
import { bumpPolicyVersion, insertReceipt, readPolicyVersion, readReceipt, writeLevels } from './store.ts';

const log = createLogger('access');

export const STALE_VERSION = 'Access changed. Review it and try again.';

export interface LevelChange {
  appId: string;
  connectionId: string;
  /** Every action of the connection that the app uses, when absent. */
  actionId?: string;
  level: AccessLevel;
}

export interface AccessEdit extends LevelChange {
  /** The policy version that the sender saw. */
  expectedVersion: number;
  requestKey: string;
}

export function checkedEdit(
  access: AccessService,
  db: Connection,
  input: AccessEdit,
  now: string,
): { policyVersion: number; isRepeat: boolean } {
  const { expectedVersion, requestKey, ...change } = input;
  const payloadDigest = createHash('sha256').update(JSON.stringify(change)).digest('hex');
  return transaction(db, () => {
    const receipt = readReceipt(db, requestKey);
    if (receipt) {
      if (receipt.payloadDigest === payloadDigest) return { policyVersion: receipt.resultVersion, isRepeat: true };
      throw new EntryError('invalid_args', 'This request was already used for another change.');
    }
    if (readPolicyVersion(db) !== expectedVersion) throw new EntryError('invalid_args', STALE_VERSION);
    try {
      if (change.actionId === undefined) writeConnectionLevel(access, db, change);
      else writeLevel(access, db, { ...change, actionId: change.actionId });
    } catch (error) {
      throw new EntryError('invalid_args', error instanceof Error ? error.message : 'Access was not changed');
    }
    const policyVersion = bumpPolicyVersion(db);
    insertReceipt(db, requestKey, { payloadDigest, resultVersion: policyVersion }, now);
    return { policyVersion, isRepeat: false };
  });
}

export function writeLevel(access: AccessService, db: Connection, change: Required<LevelChange>): void {
  const { appId, connectionId, actionId, level } = change;
  const { app, connector, connection } = changeable(access, appId, connectionId);
  const action = connector.actions.find((it) => it.id === actionId);
  if (!action) throw new Error(`Unknown action '${actionId}' for ${connector.name}`);
  if (!access.usableActions(app, connector, connection).includes(actionId)) {
    throw new Error(`${app.name} does not use ${action.label}.`);
  }
  if (!levelsOf(action).includes(level)) throw new Error(`${action.label} cannot be set to ${level}`);
  writeLevels(db, [change]);
  log.info(`access set (app=${appId}, action=${actionId}, level=${level})`);
}

export function writeConnectionLevel(access: AccessService, db: Connection, change: LevelChange): void {
  const { appId, connectionId, level } = change;
  const { app, connector, connection } = changeable(access, appId, connectionId);
  const usable = access.usableActions(app, connector, connection);
  const actions = connector.actions.filter((action) => usable.includes(action.id));
  if (actions.length === 0) throw new Error(`${app.name} does not use ${connector.name}.`);
  if (!actions.every((action) => levelsOf(action).includes(level))) {
    throw new Error(`${connector.name} cannot be set to ${level}`);
  }
  writeLevels(
    db,
    actions.map((action) => ({ appId, connectionId, actionId: action.id, level })),
  );
  log.info(`access set (app=${appId}, connector=${connector.id}, level=${level})`);
}

function changeable(
  access: AccessService,
  appId: string,
  connectionId: string,
): { app: AccessApp; connector: ConnectorManifest; connection: AccessConnection } {
  const app = access.registry.app(appId);
  if (!app) throw new Error(`Unknown app '${appId}'`);
  const connection = access.connections().find(({ id }) => id === connectionId);
  const connector = connection && access.registry.connector(connection.connectorId);
  if (!connection || !connector) throw new Error(`Unknown connection '${connectionId}'`);
  if (connection.owner === appId) throw new Error('Owner access cannot change');
  if (!app.connectors.includes(connector.id)) throw new Error(`${app.name} does not use ${connector.name}`);
  if (!visibleTo(app, connection)) throw new Error(`${app.name} does not use ${connection.name}`);
  return { app, connector, connection };
}

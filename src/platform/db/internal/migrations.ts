import { errorMessage } from '../../../shared/error-message.ts';
import { createLogger } from '../../logging/index.ts';
import type { Connection } from './connection.ts';
import { NewerFileError } from './lasting-failure.ts';

export interface Migration {
  version: number;
  /** One or more statements, or a function that runs them. */
  sql: string | ((connection: Connection) => void);
}

export interface MigrationPlan {
  /** Ensures the whole schema. Runs on every open, so it creates only what is missing. */
  baseline(connection: Connection): void;
  /** In ascending order, from version 2. */
  migrations: readonly Migration[];
}

const log = createLogger('db');

export function runMigrations(connection: Connection, { baseline, migrations }: MigrationPlan): void {
  const latest = migrations.at(-1)?.version ?? 1;
  let current = connection.pragma('user_version', { simple: true }) as number;
  if (current > latest) throw new NewerFileError(`database version ${current} is newer than this build (${latest})`);
  log.debug(`ensuring the schema (version=${current})`);
  baseline(connection);
  if (current < 1) {
    connection.pragma('user_version = 1');
    current = 1;
  }
  for (const migration of migrations) {
    if (migration.version > current) apply(connection, migration);
  }
}

function apply(connection: Connection, { version, sql }: Migration): void {
  connection.exec('BEGIN');
  try {
    if (typeof sql === 'string') connection.exec(sql);
    else sql(connection);
    connection.pragma(`user_version = ${version}`);
    connection.exec('COMMIT');
  } catch (error) {
    if (connection.inTransaction) connection.exec('ROLLBACK'); // some failures have already rolled back
    log.error(`migration failed, rolled back (version=${version}):`, errorMessage(error));
    throw error;
  }
  log.info(`migration applied (version=${version})`);
}

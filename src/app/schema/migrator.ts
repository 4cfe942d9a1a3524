/*
 * Brings an opened database file up to the current schema. migrator() finds the migrations that
 * belong to a schema list and returns a step for a connection, which hands the list's texts and
 * those migrations to runMigrations. A migration is either SQL text or a function that gets the
 * connection, and numbering begins at 2 because the oldest files carry version 1.
 */
import { COLLECTION_TABLES_SCHEMA, registerStringCheck } from '../../capabilities/database/schema.ts';
import { ACCESS_SCHEMA, REMOVE_HARNESS_CONNECTIONS } from '../../platform/access/schema.ts';
import {
  CHAT_FILE_REQUEST_SCHEMA,
  CHAT_FILE_TRANSFER_SCHEMA,
  migrateChatSentText,
  migrateChatThinking,
} from '../../platform/chat/schema.ts';
import { addMissingColumn, type Connection, type Migration, runMigrations } from '../../platform/db/index.ts';
import { INTERACTIONS_BASELINE_SCHEMA, INTERACTIONS_MIGRATION } from '../../platform/interactions/schema.ts';
import { migrateScriptProgress } from '../../platform/scripts/schema.ts';
import { APPS_SCHEMA } from './lists.ts';
import { RETIRED_APP_TABLES, RETIRED_PROFILE_TABLES } from './retired.ts';

/** The migrate step of the file whose schema list this is. */
export function migrator(schema: readonly string[]): (connection: Connection) => void {
  // The migration lists are constants further down, so migrator() can be called only once this
  // module has loaded to its end.
  const migrations = migrationsOf(schema);
  return (connection) => {
    // Comes before any SQL, since the CHECK of an app's table may name this function.
    if (schema.includes(COLLECTION_TABLES_SCHEMA)) registerStringCheck(connection);
    runMigrations(connection, {
      baseline: () => {
        for (const piece of schema) connection.exec(piece);
      },
      migrations,
    });
  };
}

/**
 * Knows a list by one text that no other list holds. Moving that text to another list would give a
 * file the wrong migrations.
 */
function migrationsOf(schema: readonly string[]): readonly Migration[] {
  if (schema.includes(INTERACTIONS_BASELINE_SCHEMA)) return CHAT_MIGRATIONS;
  if (schema.includes(COLLECTION_TABLES_SCHEMA)) return APPS_MIGRATIONS;
  if (schema.includes(ACCESS_SCHEMA)) return ZIVRA_MIGRATIONS;
  return [];
}

/**
 * Version 3 inserts the policy version at 0 only where it is missing and then raises it: none
 * becomes 1, and 4 becomes 5.
 */
const ZIVRA_MIGRATIONS: readonly Migration[] = [
  { version: 2, sql: REMOVE_HARNESS_CONNECTIONS },
  {
    version: 3,
    sql: `
      INSERT OR IGNORE INTO access_policy_version (id, version) VALUES (1, 0);
      DELETE FROM access
        WHERE action_id IN ('zivra.run_scripts', 'zivra.manage_schedules', 'zivra.read_schedules');
      DELETE FROM access_edit_receipts;
      UPDATE access_policy_version SET version = version + 1;
    `,
  },
  { version: 4, sql: RETIRED_PROFILE_TABLES },
];

/**
 * Versions 7 and 8 run texts that the baseline has run already, so those texts must bear a second
 * run.
 */
const CHAT_MIGRATIONS: readonly Migration[] = [
  { version: 2, sql: INTERACTIONS_MIGRATION },
  { version: 3, sql: (connection) => addIdentity(connection, 'app_script_runs', 'initiator_app_id') },
  { version: 4, sql: migrateChatThinking },
  { version: 5, sql: migrateChatSentText },
  { version: 6, sql: migrateScriptProgress },
  { version: 7, sql: CHAT_FILE_TRANSFER_SCHEMA },
  { version: 8, sql: CHAT_FILE_REQUEST_SCHEMA },
];

const APPS_MIGRATIONS: readonly Migration[] = [
  { version: 2, sql: APPS_SCHEMA.join(';\n') },
  {
    version: 3,
    sql(connection) {
      addIdentity(connection, 'app_schedules', 'creator_app_id');
      migrateVfsGuides(connection);
    },
  },
  { version: 4, sql: RETIRED_APP_TABLES },
];

/**
 * Rows from before get null in the new column. Only app_script_runs also loses receipts;
 * app_schedules just gains its column.
 */
function addIdentity(connection: Connection, table: string, column: string): void {
  addMissingColumn(connection, table, column, 'TEXT');
  // The keys of older receipts do not cover the app that asked.
  if (table === 'app_script_runs') connection.exec('DELETE FROM app_script_receipts');
}

/** Drops the receipts under which the program itself wrote guides: their keys were random, so nobody asks for them. */
function migrateVfsGuides(connection: Connection): void {
  connection.exec("DELETE FROM vfs_receipts WHERE caller IN ('host:bundled-content', 'host:capability-cutover')");
}

export type { Connection, DbConnection, DbConnectionOptions } from './internal/connection.ts';
export { createDbConnection } from './internal/connection.ts';
export type { Migration, MigrationPlan } from './internal/migrations.ts';
export { runMigrations } from './internal/migrations.ts';
export type { ScopedSettings } from './internal/settings.ts';
export { deleteAllSettings, deleteSettingsStartingWith, SETTINGS_SCHEMA, settingsFor } from './internal/settings.ts';
export { transaction } from './internal/transaction.ts';

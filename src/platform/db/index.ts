export type { Connection, DbConnection, DbConnectionOptions, OpenOptions } from './internal/connection.ts';
export { createDbConnection, openConnection } from './internal/connection.ts';
export {
  diskState,
  isDiskFullError,
  onDiskChange,
  tellIfDiskIsFull,
  whenDiskHasSpace,
} from './internal/full-disk.ts';
export type { KeySource } from './internal/key.ts';
export { resolveDbKeyHex } from './internal/key.ts';
export { lastingFailure } from './internal/lasting-failure.ts';
export type { Migration, MigrationPlan } from './internal/migrations.ts';
export { runMigrations } from './internal/migrations.ts';
export type { ScopedSettings } from './internal/settings.ts';
export { deleteAllSettings, deleteSettingsStartingWith, memorySettings, settingsFor } from './internal/settings.ts';
export { keptStatement } from './internal/statements.ts';
export {
  addMissingColumn,
  clearAllTables,
  clearTableInSteps,
  purgeDeleted,
  quotedName,
  readAllTables,
} from './internal/tables.ts';
export { transaction } from './internal/transaction.ts';

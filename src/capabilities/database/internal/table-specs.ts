import type { Connection } from '../../../platform/db/index.ts';
import { errorMessage } from '../../../shared/error-message.ts';

/** A table that a module keeps in `apps.db` and opens to agents. */
export interface TableSpec {
  /** Also the `ref` of the table's connection in access control. */
  table: string;
  fields: readonly TableField[];
}

export interface TableField {
  key: string;
  type: 'text' | 'number';
  /** Its values are neither searched nor shown. */
  private?: boolean;
}

const PLAIN_NAME = /^[a-z_][a-z0-9_]*$/;

/** The names enter SQL texts later on, so each must be plain and exist. */
export function validateTables(db: Connection, specs: readonly TableSpec[]): void {
  for (const { table, fields } of specs) {
    const keys = ['id', ...fields.map(({ key }) => key)];
    for (const name of [table, ...keys]) {
      if (!PLAIN_NAME.test(name)) throw new Error(`'${name}' is not a plain name`);
    }
    const columns = (db.pragma(`table_info("${table}")`) as { name: string }[]).map(({ name }) => name);
    if (columns.length === 0) throw new Error(`apps.db has no table '${table}'`);
    const missing = keys.find((key) => !columns.includes(key));
    if (missing) throw new Error(`Table '${table}' has no column '${missing}'`);
  }
}

/** Opens the file and checks the tables at the first use; after a failure the next use tries again. */
export function verifiedDb(getDb: () => Connection, specs: readonly TableSpec[]): () => Connection {
  let isChecked = false;
  return () => {
    try {
      const db = getDb();
      if (!isChecked) validateTables(db, specs);
      isChecked = true;
      return db;
    } catch (error) {
      throw new Error(`Saved data is not available: ${errorMessage(error)}`, { cause: error });
    }
  };
}

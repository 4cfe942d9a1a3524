import { registerStringCheck } from '../../capabilities/database/schema.ts';
import { clearAllTables, openConnection, purgeDeleted } from '../../platform/db/index.ts';
import { doJobs } from '../../platform/thread/index.ts';

interface ClearWork {
  path: string;
  keyHex: string | null;
  /** The tables that stay as they are. */
  keep: readonly string[];
}

export const clearJobs = {
  /** Empties a database file that the program has open, too. */
  clear({ path, keyHex, keep }: ClearWork): void {
    const connection = openConnection(path, keyHex, { fileMustExist: true });
    try {
      registerStringCheck(connection); // the tables of apps name it
      clearAllTables(connection, keep);
      purgeDeleted(connection);
    } finally {
      connection.close();
    }
  },
};
doJobs(clearJobs);

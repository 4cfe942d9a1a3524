import { mkdirSync, readdirSync, rmSync } from 'node:fs';
import { join } from 'node:path';

const KEPT_RECORDS = 20;

/**
 * From now on a fatal failure of the main process itself, such as memory that has run out, leaves a report in this
 * folder. It is never sent anywhere.
 */
export function keepCrashRecords(folder: string): void {
  // Only the argument keeps the environment, with its keys and tokens, out of the report of a fatal failure.
  if (!process.execArgv.includes('--report-exclude-env')) throw new Error('Node runs without --report-exclude-env');
  mkdirSync(folder, { recursive: true, mode: 0o700 });
  const records = readdirSync(folder).filter((name) => name.startsWith('report.'));
  for (const old of records.sort().slice(0, -KEPT_RECORDS)) rmSync(join(folder, old), { force: true }); // named by time
  Object.assign(process.report, { directory: folder, reportOnFatalError: true, compact: true });
}

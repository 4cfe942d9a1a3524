import { existsSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { parseEnvLine } from './parse-env-line.ts';

/** Fills in what the environment lacks, from `.env` or the file that `ZIVRA_ENV` chooses. */
export function loadEnvFile(folder: string, environment: NodeJS.ProcessEnv): void {
  const path = join(folder, environment.ZIVRA_ENV ? `.env.${environment.ZIVRA_ENV}` : '.env');
  if (!existsSync(path)) return;
  for (const line of readFileSync(path, 'utf8').split('\n')) {
    const assignment = parseEnvLine(line);
    if (assignment && !Object.hasOwn(environment, assignment.key)) environment[assignment.key] = assignment.value;
  }
}

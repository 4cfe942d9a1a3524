// Imported first, for its effect only: several modules read their variables when they load.
import { join } from 'node:path';
import { loadEnvFile } from './internal/load-env-file.ts';

loadEnvFile(join(import.meta.dirname, '../../..'), process.env);

// Imported first, for its effect only: several modules read their variables when they load.
import { join } from 'node:path';
import { loadEnvFile } from './internal/load-env-file.ts';
import { takeProxy } from './internal/machine-proxy.ts';
import { followTimeZone, requireNamedTimeZone } from './internal/time-zone.ts';

loadEnvFile(join(import.meta.dirname, '../../..'), process.env);
requireNamedTimeZone(process.env);
followTimeZone(process.env);
// A name for which no server answers holds a thread for ten seconds and more, and only half of the threads look up
// names. Eight such pages at once must not keep the models' requests waiting.
process.env.UV_THREADPOOL_SIZE ??= '32';
takeProxy(process.env);

/*
 * Gives each scope five log functions that drop values below the scope's threshold and pass the
 * rest to the sink.
 */
import { LEVELS, type Level, parseLogConfig } from './config.ts';
import { emit } from './sink.ts';

/** Takes ids, counts, sizes, states and entry names, never a user's values. */
export type Logger = Record<Level, (...values: unknown[]) => void>;

const config = parseLogConfig(process.env);

export function createLogger(scope: string): Logger {
  // Settled once per logger: with `db:error` as the scope setting, `db` drops info even if the
  // general level is debug.
  const threshold = LEVELS[config.scopes.get(scope) ?? config.level];
  const log =
    (level: Level) =>
    (...values: unknown[]) => {
      if (LEVELS[level] >= threshold) emit(level, scope, values);
    };
  return { trace: log('trace'), debug: log('debug'), info: log('info'), warn: log('warn'), error: log('error') };
}

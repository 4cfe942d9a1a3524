import { readStored } from './page-storage.ts';

const LEVELS = { trace: 10, debug: 20, info: 30, warn: 40, error: 50 };
type Level = keyof typeof LEVELS;

type Logger = Record<Level, (...values: unknown[]) => void>;

const OUTPUTS = { trace: 'debug', debug: 'debug', info: 'log', warn: 'warn', error: 'error' } as const;

const levelOf = scopeLevels(readStored('LOG_LEVEL'), readStored('LOG_SCOPES'));

/** Writes to the page's console what the scope's level lets through. */
export function UiLogger(scope: string): Logger {
  const least = LEVELS[levelOf(scope)];
  const writer = (level: Level) => {
    return (...values: unknown[]) => {
      // biome-ignore lint/suspicious/noConsole: the console is where the page's log goes
      if (LEVELS[level] >= least) console[OUTPUTS[level]](`[${scope}]`, ...values);
    };
  };
  return {
    trace: writer('trace'),
    debug: writer('debug'),
    info: writer('info'),
    warn: writer('warn'),
    error: writer('error'),
  };
}

/** Each scope's level, from one for all and from pairs like `layout:debug, settings:trace`. */
export function scopeLevels(forAll: string | null, pairs: string | null): (scope: string) => Level {
  const ofScopes = new Map<string, Level>();
  for (const pair of (pairs ?? '').split(',')) {
    const [scope, level] = pair.split(':').map((part) => part.trim());
    if (scope && isLevel(level)) ofScopes.set(scope, level);
  }
  return (scope) => ofScopes.get(scope) ?? (isLevel(forAll) ? forAll : 'info');
}

function isLevel(name: string | null | undefined): name is Level {
  return typeof name === 'string' && Object.hasOwn(LEVELS, name);
}

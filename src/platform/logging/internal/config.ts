export const LEVELS = { trace: 10, debug: 20, info: 30, warn: 40, error: 50 } as const;
export type Level = keyof typeof LEVELS;

export type LogConfig = { level: Level; scopes: ReadonlyMap<string, Level> };

/** `LOG_LEVEL` holds the level of every scope, `LOG_SCOPES` exceptions such as `jobs:trace,db:error`. */
export function parseLogConfig(environment: Record<string, string | undefined>): LogConfig {
  const scopes = new Map<string, Level>();
  for (const pair of (environment.LOG_SCOPES ?? '').split(',')) {
    const [scope, level] = pair.split(':').map((part) => part.trim());
    if (scope && isLevel(level)) scopes.set(scope, level);
  }
  return { level: isLevel(environment.LOG_LEVEL) ? environment.LOG_LEVEL : 'info', scopes };
}

function isLevel(name: string | undefined): name is Level {
  return name !== undefined && Object.hasOwn(LEVELS, name);
}

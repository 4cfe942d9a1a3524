import { spawnSync } from 'node:child_process';

/**
 * Variables for the engine where the machine has no locale, or names one that is not installed. The engine could then
 * read no path with a letter outside ASCII, its own profile included, and compose no letter of several keys. Its
 * language stays the one that was asked for.
 */
export function localeVariables(env = process.env): NodeJS.ProcessEnv {
  if (process.platform !== 'linux') return {};
  // It complains when a single category is not installed: then the engine, too, gets none of them.
  const { stdout, stderr } = spawnSync('locale', ['charmap'], { env, encoding: 'utf8' });
  if (!stdout || (stdout.trim() === 'UTF-8' && !stderr)) return {};
  return { LC_ALL: 'C.UTF-8', LANGUAGE: env.LANGUAGE || env.LC_ALL || env.LC_MESSAGES || env.LANG };
}

import { inspect } from 'node:util';
import { LEVELS, type Level } from './config.ts';

/** The one place where records leave for their destinations. */
export function emit(level: Level, scope: string, values: unknown[]): void {
  const msg = values.map(toText).join(' ');
  process.stdout.write(`${JSON.stringify({ level: LEVELS[level], time: Date.now(), scope, msg })}\n`);
}

function toText(value: unknown): string {
  if (typeof value === 'string') return value;
  return inspect(value);
}

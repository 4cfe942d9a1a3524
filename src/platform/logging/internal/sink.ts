import { inspect, styleText } from 'node:util';
import { LEVELS, type Level } from './config.ts';
import { forwardRemote, isRemoteLoggingActive } from './remote-logs.ts';

export interface LogRecord {
  level: Level;
  scope: string;
  msg: string;
}

const COLORS = { trace: 'gray', debug: 'gray', info: 'green', warn: 'yellow', error: 'red' } as const;
const MAX_CAUSES = 5;

const stdoutLine = process.stdout.isTTY ? prettyLine : jsonLine;
let writeToFile: ((line: string) => void) | null = null;
let relay: ((record: LogRecord) => void) | null = null;

// The reader of a pipe may go away. Unheard, that error would be logged, which would raise it again.
process.stdout.on('error', () => {});

export function emit(level: Level, scope: string, values: unknown[]): void {
  const record = { level, scope, msg: values.map(toText).join(' ') };
  if (relay) relay(record);
  else writeRecord(record);
}

/** Every record that passed its level leaves here for all destinations. */
export function writeRecord({ level, scope, msg }: LogRecord): void {
  process.stdout.write(`${stdoutLine(level, scope, msg)}\n`);
  writeToFile?.(JSON.stringify({ time: new Date().toISOString(), level, scope, msg }));
  if (isRemoteLoggingActive()) forwardRemote(level, scope, msg);
}

/** Null leaves only the other destinations. */
export function setFileWriter(writer: ((line: string) => void) | null): void {
  writeToFile = writer;
}

/** Takes the records in place of their destinations, which only the main thread has. */
export function relayRecords(to: (record: LogRecord) => void): void {
  relay = to;
}

/** The stack with those of its causes, and nothing else: libraries hang whole requests on their errors. */
export function errorText(error: Error): string {
  const stacks: string[] = [];
  for (let cause: unknown = error; cause instanceof Error && stacks.length <= MAX_CAUSES; cause = cause.cause) {
    stacks.push(cause.stack || String(cause));
  }
  return stacks.join('\ncaused by: ');
}

function toText(value: unknown): string {
  if (typeof value === 'string') return value;
  return value instanceof Error ? errorText(value) : inspect(value);
}

function jsonLine(level: Level, scope: string, msg: string): string {
  return JSON.stringify({ level: LEVELS[level], time: Date.now(), scope, msg });
}

function prettyLine(level: Level, scope: string, msg: string): string {
  const time = new Date().toTimeString().slice(0, 8);
  return `${time} ${styleText(COLORS[level], level.padEnd(5))} ${styleText('cyan', scope)} ${msg}`;
}

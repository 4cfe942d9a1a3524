import { errorMessage } from '../../../shared/error-message.ts';
import type { ShellApp } from '../../../shell/types.ts';
import { createLogger } from './logger.ts';
import { errorText } from './sink.ts';

type ErrorEvent = {
  kind: 'uncaught-exception' | 'unhandled-async-error' | 'renderer-gone' | 'child-gone' | 'renderer';
  message: string;
  stack: string;
};

const log = createLogger('crash');
let installed = false;
let redact = (text: string): string => text;
let forwarder: ((event: ErrorEvent) => void) | null = null;

/**
 * Texts of errors from anywhere pass through here, and users hand the log on.
 * Whoever knows the user's private values sets this as soon as it can tell them.
 */
export function setCrashRedactor(redactor: (text: string) => string): void {
  redact = redactor;
}

/** The place of a remote error reporter. While it is empty, no event leaves the machine. */
export function setForwarder(forward: ((event: ErrorEvent) => void) | null): void {
  forwarder = forward;
}

/** Logs every failure that nobody handled. The program goes on. */
export function installCrashReporting(shell: Pick<ShellApp, 'keepCrashRecords' | 'on'>): void {
  if (installed) return;
  installed = true;
  try {
    shell.keepCrashRecords();
  } catch (error) {
    log.warn('crash records are not kept:', errorMessage(error));
  }
  process.on('uncaughtException', (error) => reportFailure('uncaught-exception', error));
  process.on('unhandledRejection', (reason) => reportFailure('unhandled-async-error', reason));
  shell.on('processGone', ({ kind, reason, exitCode }) => {
    if (kind === 'renderer') reportFailure('renderer-gone', `${reason} (exitCode=${exitCode ?? 'unknown'})`);
    else reportFailure('child-gone', `${kind}: ${reason}`);
  });
  log.info('crash reporting installed');
}

/** An error of the user interface's own page. */
export function reportRendererError(error: { message: string; source?: string; stack?: string }): void {
  report({ kind: 'renderer', message: error.message, stack: error.stack ?? '' }, error.source ?? '');
}

/** Only says so in the log: no reporter is connected yet. */
export function initReporter({ dsn }: { dsn?: string | undefined }): void {
  if (dsn) log.info('remote error reporting configured');
}

function reportFailure(kind: ErrorEvent['kind'], failure: unknown): void {
  report({ kind, message: errorMessage(failure), stack: failure instanceof Error ? errorText(failure) : '' });
}

function report({ kind, ...texts }: ErrorEvent, ...details: string[]): void {
  const event = { kind, message: redacted(texts.message), stack: redacted(texts.stack) };
  log.error(`${kind}: ${event.message}`, ...details.map(redacted), event.stack);
  try {
    forwarder?.(event);
  } catch {
    // The log has the event.
  }
}

function redacted(text: string): string {
  try {
    return text && redact(text);
  } catch {
    return '[text dropped]';
  }
}

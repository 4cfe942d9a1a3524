import { AsyncLocalStorage } from 'node:async_hooks';
import { createLogger, type Logger } from '../../../platform/logging/index.ts';

type Redact = (text: string) => string;

const redactor = new AsyncLocalStorage<Redact>();

/** What `createPrivateLogger` logs during the work, however deep in it, goes through `redact`. */
export function withPrivateLog<Result>(redact: Redact, work: () => Result): Result {
  return redactor.run(redact, work);
}

/** For work on a page: its labels, its messages and the paths of files can hold what identifies the user. */
export function createPrivateLogger(scope: string): Logger {
  const log = createLogger(scope);
  const redacted =
    (level: keyof Logger) =>
    (...texts: unknown[]) =>
      log[level](...texts.map((text) => redactor.getStore()?.(String(text)) ?? text));
  return {
    trace: redacted('trace'),
    debug: redacted('debug'),
    info: redacted('info'),
    warn: redacted('warn'),
    error: redacted('error'),
  };
}

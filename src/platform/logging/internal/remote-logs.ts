/*
 * Sends log records to an OTLP receiver in development builds that ask for it. `initRemoteLogging`
 * builds the pipeline from the environment; until it succeeds, and again from the start of the
 * shutdown, `forwardRemote` drops what it gets. Setup failures go to standard error and are not
 * thrown, so the program runs on without remote logs.
 */
import type { Logger } from '@opentelemetry/api';
import type { LoggerProvider } from '@opentelemetry/sdk-logs';
import { errorMessage } from '../../../shared/error-message.ts';
import type { Level } from './config.ts';
import { EXPORT_LIMIT_MS, withoutSecrets } from './otlp.ts';

/**
 * The first number of each severity range in OpenTelemetry's log model, a different scale from
 * that of `LEVELS`.
 */
const severityNumberFor = { trace: 1, debug: 5, info: 9, warn: 13, error: 17 } as const;

let pipeline: { provider: LoggerProvider; logger: Logger } | null = null;

/**
 * Any non-empty text switches it on, even `0`.
 */
export function shouldEnableRemoteLogging(flag: string | undefined, isPackaged: boolean): boolean {
  return Boolean(flag) && !isPackaged;
}

export function isRemoteLoggingActive(): boolean {
  return pipeline !== null;
}

export async function initRemoteLogging({ isPackaged }: { isPackaged: boolean }): Promise<void> {
  if (!shouldEnableRemoteLogging(process.env.ZIVRA_LOG_OTLP, isPackaged)) return;
  const url = process.env.ZIVRA_LOG_OTLP_ENDPOINT;
  if (!url) {
    tell('ZIVRA_LOG_OTLP is set but ZIVRA_LOG_OTLP_ENDPOINT is missing — remote logging disabled.');
    return;
  }
  try {
    // Only development setups have these packages.
    const { logs } = await import('@opentelemetry/api');
    const { BatchLogRecordProcessor, LoggerProvider } = await import('@opentelemetry/sdk-logs');
    const { OTLPLogExporter } = await import('@opentelemetry/exporter-logs-otlp-proto');
    const { resourceFromAttributes } = await import('@opentelemetry/resources');
    const exporter = new OTLPLogExporter({
      url: new URL(url).href, // the exporter's own complaint would quote the address with its keys
      timeoutMillis: EXPORT_LIMIT_MS,
    });
    const provider = new LoggerProvider({
      resource: resourceFromAttributes({ 'service.name': 'zivra' }),
      processors: [new BatchLogRecordProcessor({ exporter })],
    });
    logs.setGlobalLoggerProvider(provider);
    // Set after the steps that can fail, so that a missing package or a broken address leaves
    // remote logging inactive.
    pipeline = { provider, logger: provider.getLogger('zivra') };
    tell(`remote logs enabled → ${withoutSecrets(url)}`);
  } catch (error) {
    tell(`remote logging init failed: ${errorMessage(error)}`);
  }
}

export function forwardRemote(level: Level, scope: string, message: string): void {
  try {
    pipeline?.logger.emit({
      severityNumber: severityNumberFor[level],
      severityText: level,
      body: message,
      attributes: { scope },
    });
  } catch {
    // The record has reached its other destinations.
  }
}

/** Sends what is still waiting. */
export async function shutdownRemoteLogging(): Promise<void> {
  const stopped = pipeline;
  // Cleared before the wait: records logged meanwhile are not handed to a provider that is
  // closing, and a second call has nothing to stop.
  pipeline = null;
  await stopped?.provider.shutdown().catch(() => {});
}

// Not through the logger, whose records come back here.
function tell(text: string): void {
  process.stderr.write(`[logging] ${text}\n`);
}

/*
 * Starts and stops the export of traces for development builds. `initTelemetry` checks the switch
 * and the required settings, then registers a provider with the OpenTelemetry API, from which
 * other modules get their tracers without importing this one. Failures are logged and not thrown,
 * so the program runs on untraced. `shutdownTelemetry` has to be awaited before the process ends,
 * or spans still waiting in the batch can be lost.
 */
import type { TracerProvider } from '@opentelemetry/sdk-trace';
import { errorMessage } from '../../../shared/error-message.ts';
import { createLogger } from './logger.ts';
import { EXPORT_LIMIT_MS, withoutSecrets } from './otlp.ts';

const log = createLogger('telemetry');
let provider: TracerProvider | null = null;

/**
 * Any non-empty text counts as on, so `0` enables tracing too.
 */
export function shouldEnableTracing(flag: string | undefined, isPackaged: boolean): boolean {
  return Boolean(flag) && !isPackaged;
}

export function isTracingEnabled(): boolean {
  return provider !== null;
}

export async function initTelemetry({ isPackaged }: { isPackaged: boolean }): Promise<void> {
  const { ZIVRA_TRACE, ZIVRA_TRACE_ENDPOINT: url, LANGFUSE_PUBLIC_KEY, LANGFUSE_SECRET_KEY } = process.env;
  if (!shouldEnableTracing(ZIVRA_TRACE, isPackaged)) {
    log.debug('tracing disabled (ZIVRA_TRACE unset or packaged build)');
    return;
  }
  if (!url || !LANGFUSE_PUBLIC_KEY || !LANGFUSE_SECRET_KEY) {
    log.warn(
      'ZIVRA_TRACE is set but ZIVRA_TRACE_ENDPOINT / LANGFUSE_PUBLIC_KEY / LANGFUSE_SECRET_KEY are missing — tracing disabled.',
    );
    return;
  }
  log.debug('initializing OTLP tracing provider');
  try {
    // Only development setups have these packages.
    const { context, trace } = await import('@opentelemetry/api');
    const { AsyncLocalStorageContextManager } = await import('@opentelemetry/context-async-hooks');
    const { BatchSpanProcessor, TracerProvider } = await import('@opentelemetry/sdk-trace');
    const { OTLPTraceExporter } = await import('@opentelemetry/exporter-trace-otlp-proto');
    const { resourceFromAttributes } = await import('@opentelemetry/resources');
    // Basic authentication, with the public key as the user name and the secret key as the
    // password.
    const credentials = Buffer.from(`${LANGFUSE_PUBLIC_KEY}:${LANGFUSE_SECRET_KEY}`).toString('base64');
    const exporter = new OTLPTraceExporter({
      url: new URL(url).href, // the exporter's own complaint would quote the address with its keys
      timeoutMillis: EXPORT_LIMIT_MS,
      headers: { Authorization: `Basic ${credentials}`, 'x-langfuse-ingestion-version': '4' },
    });
    const started = new TracerProvider({
      resource: resourceFromAttributes({ 'service.name': 'zivra' }),
      spanProcessors: [new BatchSpanProcessor({ exporter })],
    });
    trace.setGlobalTracerProvider(started);
    // The default manager ignores `context.with`, so spans started inside a run would not find it
    // as their parent. The run's own steps do not depend on this, because they pass their context.
    context.setGlobalContextManager(new AsyncLocalStorageContextManager()); // lets spans nest
    // Set after the steps that can throw, so `isTracingEnabled` stays false when one fails.
    provider = started;
    log.info(`tracing enabled → ${withoutSecrets(url)}`);
  } catch (error) {
    log.warn(`tracing init failed: ${errorMessage(error)}`);
  }
}

/** Sends what is still waiting. */
export async function shutdownTelemetry(): Promise<void> {
  const stopped = provider;
  // Cleared first: a second call returns at once, and tracing counts as off while the last spans
  // are sent.
  provider = null;
  if (!stopped) return;
  try {
    await stopped.shutdown();
    log.info('tracing shut down');
  } catch (error) {
    log.warn('tracing shutdown failed:', errorMessage(error));
  }
}

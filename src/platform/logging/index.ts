export { initReporter, installCrashReporting, reportRendererError, setCrashRedactor } from './internal/crash.ts';
export { createFileSink, type FileSink } from './internal/file-sink.ts';
export { createLogger, type Logger } from './internal/logger.ts';
export { initRemoteLogging, shutdownRemoteLogging } from './internal/remote-logs.ts';
export { type LogRecord, relayRecords, setFileWriter, writeRecord } from './internal/sink.ts';
export { initTelemetry, shutdownTelemetry } from './internal/telemetry.ts';

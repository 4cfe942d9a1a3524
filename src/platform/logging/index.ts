export { createLogger, type Logger } from './internal/logger.ts';

export { type AppConfig, getAppConfig } from './internal/app-config.ts';

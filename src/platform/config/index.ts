export { type AppConfig, getAppConfig } from './internal/app-config.ts';
export { ZIVRA_HOMEPAGE_URL } from './internal/build-settings.ts';

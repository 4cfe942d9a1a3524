export { type AppConfig, getAppConfig } from './internal/app-config.ts';
export { ACCOUNT_SMTP, ZIVRA_HOMEPAGE_URL } from './internal/build-settings.ts';

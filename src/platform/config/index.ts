export { type AppConfig, getAppConfig } from './internal/app-config.ts';
export { ACCOUNT_SMTP, FORM_VENDORS, ZIVRA_HOMEPAGE_URL } from './internal/build-settings.ts';

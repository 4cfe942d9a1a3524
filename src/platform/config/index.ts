export { type AppConfig, getAppConfig, type RemoteAccessConfig } from './internal/app-config.ts';
export { ACCOUNT_SMTP, FORM_VENDORS, ZIVRA_HOMEPAGE_URL } from './internal/build-settings.ts';

export { NOTIFICATIONS_CONNECTION, NOTIFICATIONS_CONNECTOR } from './connector.ts';
export { install } from './internal/install.ts';
export type { Alert, DesktopNotificationPort } from './internal/notifications.ts';

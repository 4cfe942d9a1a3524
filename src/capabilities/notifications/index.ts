export { NOTIFICATIONS_CONNECTION, NOTIFICATIONS_CONNECTOR } from './connector.ts';
export { install } from './internal/install.ts';
export type { DesktopNotificationPort } from './internal/notifications.ts';

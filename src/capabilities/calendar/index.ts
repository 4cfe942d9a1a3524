export { APPLE_CALENDAR_CONNECTOR } from './connector.ts';
export { appleNativeSource } from './internal/apple-calendar.ts';
export { install } from './internal/calendar-entries.ts';

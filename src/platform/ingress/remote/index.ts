export { isConnectorSelftest, runConnectorSelftest } from './connector-selftest.ts';
export { RemoteApps, type RemoteAppsPorts } from './internal/apps/remote-apps.ts';
export type {
  CompanionAuthority,
  CompanionLease,
  RemoteSessionRegistry,
} from './internal/companion/companion-lease.ts';
export { type ClockPort, systemClock } from './internal/connector/clock.ts';
export { install } from './internal/install.ts';
export type { AppCard } from './internal/phone-entries/apps.ts';
export { assertBundleOnly, type PhoneEntryTypes } from './internal/phone-entries/bundle.ts';
export { CHAT_LIMITS } from './internal/phone-entries/chat.ts';
export { MOBILE_LIMITS } from './internal/phone-entries/fields.ts';
export { LIVE_VIEW_KEYS } from './internal/phone-entries/live-view.ts';
export type { Emit, PhonePeer, RemoteHandlers, StreamSource } from './internal/policy/handlers.ts';
export {
  HEALTH_SOURCE_LIMITS,
  HEALTH_SOURCE_OPERATIONS,
  type HealthDailyResult,
  type HealthSharingStatus,
} from './internal/protocol/health-operations.ts';
export { PROTOCOL_VERSION } from './internal/protocol/messages.ts';
export { type FileTargets, phoneLabel, RemoteAccessSlot } from './internal/remote-access-slot.ts';
export { scopedRequestKey } from './internal/scoped-request-key.ts';

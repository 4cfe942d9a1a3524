export { isConnectorSelftest, runConnectorSelftest } from './connector-selftest.ts';
export type { CompanionAuthority, CompanionLease, RemoteSessionRegistry } from './internal/companion-lease.ts';
export { assertBundleOnly } from './internal/phone-entries/bundle.ts';
export {
  HEALTH_SOURCE_LIMITS,
  HEALTH_SOURCE_OPERATIONS,
  type HealthDailyResult,
  type HealthSharingStatus,
} from './internal/protocol/health-operations.ts';
export { type InstalledRemoteAccess, RemoteAccessSlot } from './internal/remote-access-slot.ts';
export { scopedRequestKey } from './internal/scoped-request-key.ts';

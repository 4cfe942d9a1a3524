export { isConnectorSelftest, runConnectorSelftest } from './connector-selftest.ts';
export { assertBundleOnly } from './internal/phone-bundle.ts';
export { type InstalledRemoteAccess, RemoteAccessSlot } from './internal/remote-access-slot.ts';
export { scopedRequestKey } from './internal/scoped-request-key.ts';

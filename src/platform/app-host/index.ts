export { AppCatalog } from './internal/app-catalog.ts';
export { AppHost } from './internal/app-host.ts';
export type { BuiltinApp, CatalogPorts } from './internal/app-lifecycle.ts';
export type { PackageAsset } from './internal/checked-asset.ts';
export type { AppHostService, AppServiceHandle } from './internal/contract.ts';
export { type PackageDefinition, validateDefinition } from './internal/definition.ts';
export { PackageSnapshot } from './internal/package-snapshot.ts';
export { PackageStore } from './internal/package-store.ts';
export { matchesRecordSchema, type RecordSchema } from './internal/record-schema.ts';

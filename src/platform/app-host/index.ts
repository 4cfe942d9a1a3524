export type {
  AppHostService,
  AppServiceHandle,
  PackageAsset,
  PackageDefinition,
  PackageSnapshot,
} from './internal/contract.ts';

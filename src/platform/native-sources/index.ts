export { install } from './internal/install.ts';
export type { NativePermission, NativeReadOperation, NativeSource } from './internal/native-source.ts';
export type { NativeSources } from './internal/native-sources.ts';

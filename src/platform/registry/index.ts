export type {
  AccessBinding,
  Entry,
  EntryCaller,
  Invocation,
  OpenedStream,
} from './internal/entry.ts';
export {
  callingApp,
  EmptyArgs,
  entryFactory,
  isLiveCaller,
  requireUserInterface,
} from './internal/entry.ts';
export type { EntryErrorCode } from './internal/entry-error.ts';
export { EntryError } from './internal/entry-error.ts';
export type { RegistrationHandle, RegistryChange } from './internal/entry-registry.ts';
export { EntryRegistry } from './internal/entry-registry.ts';

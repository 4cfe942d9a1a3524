/*
 * Builds registry entries by joining a given handler or list with the contract of the same name.
 * Reads and mutations share one wrapper, subscriptions have another. Both check the caller before
 * they touch what they were given.
 */
import { appSourceContracts, installedAppsContracts } from '../../../shared/platform-contracts/apps.ts';
import type { EntryTypes } from '../../../shared/sdk/index.ts';
import { type Entry, type EntryCaller, requireUserInterface } from '../../registry/index.ts';

const contracts = { ...installedAppsContracts, ...appSourceContracts };
type Types = EntryTypes<typeof contracts>;
type Answer<Name extends keyof Types> = Types[Name]['result'] | Promise<Types[Name]['result']>;

const owner = 'app-host';

/** An entry for the desktop's user interface alone: no app may install or open another. */
export function ownerEntry<Name extends keyof Types>(
  name: Name,
  handle: (args: Types[Name]['args']) => Answer<Name>,
): Entry {
  const handler = (args: Types[Name]['args'], caller: EntryCaller) => {
    requireUserInterface(caller);
    return handle(args);
  };
  const common = { ...contracts[name], name, owner };
  // The contract's kind decides which member holds the handler. Whatever is not 'read' becomes a
  // mutation, so subscriptions go through ownerWatch.
  return contracts[name].kind === 'read'
    ? { ...common, kind: 'read', read: handler }
    : { ...common, kind: 'mutate', run: handler };
}

/** Such an entry that gives the whole list anew after every change. */
export function ownerWatch<Name extends 'app.watch' | 'app.source.watch'>(
  name: Name,
  source: { list(): Types[Name]['result']; onChange(listener: () => void): () => void },
): Entry {
  return {
    ...contracts[name],
    name,
    owner,
    kind: 'subscribe',
    open(_args: object, caller: EntryCaller, emit: (value: () => Types[Name]['result']) => void) {
      requireUserInterface(caller);
      // The listener emits a function, so the list is read when that function is called, not when
      // the change is reported.
      return { initial: source.list(), close: source.onChange(() => emit(() => source.list())) };
    },
  };
}

import { callingApp, type EntryCaller, EntryError } from '../../../platform/registry/index.ts';

/** The app for which the caller acts. No script counts, nor an agent that one has started. */
export function actingApp(caller: EntryCaller): string {
  if (caller.kind === 'app-script') throw new EntryError('unauthorized');
  return callingApp(caller);
}

/** The acting app if it works with what another app owns, of which it sees only its own share. */
export function otherApp(caller: EntryCaller, ownerAppId: string): string | undefined {
  const appId = actingApp(caller);
  return appId === ownerAppId ? undefined : appId;
}

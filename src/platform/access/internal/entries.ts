/*
 * Exposes the access service as two sets of entries: the platform ones read, watch and change
 * access, and the app one lists the connections that the calling app may use. Level edits go
 * straight to the service, while setting a default first checks the caller and the policy version
 * here. The app list keeps only connections for which the service's check answers 'allow'.
 */
import { accessContracts } from '../../../shared/platform-contracts/access.ts';
import { resourcesContracts } from '../../../shared/sdk/index.ts';
import {
  callingApp,
  type Entry,
  type EntryCaller,
  EntryError,
  entryFactory,
  isLiveCaller,
  requireUserInterface,
} from '../../registry/index.ts';
import type { AccessService } from './access-service.ts';
import { isAppScope } from './app-scope.ts';
import { STALE_VERSION } from './changes.ts';

const MAX_CANDIDATES = 512;
const DEFAULT_LIMIT = 20;

const platformEntry = entryFactory(accessContracts, { owner: 'access' });
const capEntry = entryFactory(resourcesContracts, {
  owner: 'access',
  appScoped: true,
  sandbox: ['app-view', 'app-script'],
});

export function accessPlatformEntries(access: AccessService): Entry[] {
  return [
    platformEntry('access.setDefault', {
      run({ connectionId, expectedVersion }, caller) {
        requireUserInterface(caller);
        // Must come before the write, so that a choice made on an outdated view is refused instead
        // of applied.
        if (access.policyVersion() !== expectedVersion) throw new EntryError('invalid_args', STALE_VERSION);
        try {
          access.setDefault(connectionId);
        } catch (error) {
          throw new EntryError('invalid_args', error instanceof Error ? error.message : 'The default was not changed');
        }
        return { policyVersion: access.policyVersion() };
      },
    }),
    platformEntry('access.state', {
      open(_args, _caller, emit) {
        return { initial: access.state(), close: access.onChange(() => emit(() => access.state())) };
      },
    }),
    platformEntry('access.setLevel', { run: (edit) => access.edit(edit, new Date().toISOString()) }),
    platformEntry('access.turnOff', { run: (edit) => access.edit(edit, new Date().toISOString()) }),
  ];
}

export function accessCapEntries(access: AccessService): Entry[] {
  return [
    capEntry('resources.list', {
      read: ({ action, limit = DEFAULT_LIMIT }, caller) => allowedResources(access, action, limit, caller),
    }),
  ];
}

/** What the calling app may use already. Nothing here ever asks the user. */
function allowedResources(access: AccessService, actionId: string, limit: number, caller: EntryCaller) {
  const appId = requireLiveApp(caller);
  // An unknown action or an unavailable app gets this empty, complete list, not an error.
  const none = { resources: [], complete: true };
  const registered = access.action(actionId);
  if (!registered || !access.available(appId)) return none;

  const candidates = access.connections(registered.connector.id).filter((it) => !isAppScope(it));
  const resources = [];
  // With 513 candidates the answer is incomplete from the start, because the last one is not
  // checked.
  let complete = candidates.length <= MAX_CANDIDATES;
  for (const { id, connectorId, name, isDefault } of candidates.slice(0, MAX_CANDIDATES)) {
    requireLiveApp(caller);
    if (access.check(appId, id, actionId) !== 'allow') continue;
    // Reached only by an allowed connection beyond the limit. At limit 20, twenty allowed and five
    // denied ones leave `complete` as it was; a 21st allowed one makes it false.
    if (resources.length === limit) {
      complete = false;
      break;
    }
    resources.push({ id, connectorId, name, isDefault });
  }
  requireLiveApp(caller);
  return access.available(appId) ? { resources, complete } : none;
}

function requireLiveApp(caller: EntryCaller): string {
  if (!isLiveCaller(caller)) throw new EntryError('unauthorized');
  return callingApp(caller);
}

import Type from 'typebox';
import { ACCESS_LEVELS } from '../../../shared/access-state.ts';
import type { PlatformEntries } from '../../../shared/bridge/platform-entries.ts';
import { type CapEntries, capContracts, IdText, RequestKey } from '../../../shared/sdk/index.ts';
import { closed } from '../../../shared/sdk/schemas.ts';
import {
  AnyObject,
  callingApp,
  EmptyArgs,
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

const Version = Type.Integer({ minimum: 0, maximum: Number.MAX_SAFE_INTEGER });
const Changed = closed({ policyVersion: Type.Integer({ minimum: 0 }) });

const platformEntry = entryFactory<PlatformEntries>();
const capEntry = entryFactory<CapEntries>();

export function accessPlatformEntries(access: AccessService): Entry[] {
  return [
    platformEntry('access.setDefault', {
      kind: 'mutate',
      owner: 'access',
      args: closed({ connectionId: IdText, expectedVersion: Version }),
      result: Changed,
      run({ connectionId, expectedVersion }, caller) {
        requireUserInterface(caller);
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
      kind: 'subscribe',
      owner: 'access',
      args: EmptyArgs,
      result: AnyObject,
      open(_args, _caller, emit) {
        return { initial: access.state(), close: access.onChange(() => emit(() => access.state())) };
      },
    }),
    platformEntry('access.setLevel', {
      kind: 'mutate',
      owner: 'access',
      args: closed({
        appId: IdText,
        connectionId: IdText,
        actionId: Type.Optional(IdText),
        level: Type.Union(ACCESS_LEVELS.map((level) => Type.Literal(level))),
        expectedVersion: Version,
        requestKey: RequestKey,
      }),
      result: Changed,
      run: (edit) => access.edit(edit, new Date().toISOString()),
    }),
  ];
}

export function accessCapEntries(access: AccessService): Entry[] {
  return [
    capEntry('resources.list', {
      ...capContracts['resources.list'],
      kind: 'read',
      owner: 'access',
      appScoped: true,
      sandbox: ['app-view', 'app-script'],
      read: ({ action, limit = DEFAULT_LIMIT }, caller) => allowedResources(access, action, limit, caller),
    }),
  ];
}

/** What the calling app may use already. Nothing here ever asks the user. */
function allowedResources(access: AccessService, actionId: string, limit: number, caller: EntryCaller) {
  const appId = requireLiveApp(caller);
  const none = { resources: [], complete: true };
  const registered = access.action(actionId);
  if (!registered || !access.available(appId)) return none;

  const candidates = access.connections(registered.connector.id).filter((it) => !isAppScope(it));
  const resources = [];
  let complete = candidates.length <= MAX_CANDIDATES;
  for (const { id, connectorId, name, isDefault } of candidates.slice(0, MAX_CANDIDATES)) {
    requireLiveApp(caller);
    if (access.check(appId, id, actionId) !== 'allow') continue;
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

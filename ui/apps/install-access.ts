import type { AccessLevel, AccessState, ConnectorView } from '../../src/shared/access-state.ts';
import type { InstallPreview } from '../../src/shared/platform-contracts/apps.ts';
import { type AccessEdit, type ConnectorOff, startAccessState } from '../access/access-state-store.ts';

const ACCESS_LIMIT_MS = 5_000;

/** Whether the app may use a connector, by connector id; only what the user changed. */
export type AccessChoices = Partial<Record<string, boolean>>;

type Requested = Pick<InstallPreview, 'id' | 'actions' | 'uses'>;

/** What the package wants to use outside itself. Of the data of apps that is only what it names: its own is no question. */
export function requestedConnectors({ connectors }: AccessState, { actions, uses }: Requested): ConnectorView[] {
  return connectors.filter(({ id, group, actions: offered }) => {
    const isShared = group !== 'app-data' || uses.some(({ connection }) => connection.startsWith(`${id}:`));
    return isShared && offered.some((action) => actions.includes(action.id));
  });
}

/** How the switch of a connector stands at first: on, unless an installed version of the app has everything off. */
export function isInUse({ apps }: AccessState, { id }: Pick<Requested, 'id'>, connectorId: string): boolean {
  const rows = apps.find((app) => app.id === id)?.connectors.find((it) => it.connectorId === connectorId)?.rows ?? [];
  const levels = rows.flatMap((row) => row.actions);
  return levels.length === 0 || levels.some(({ level }) => level !== 'off');
}

/** The levels to set after the install. An app that was installed before keeps those that the user did not change. */
export function accessEdits(
  access: AccessState,
  requested: Requested,
  choices: AccessChoices,
  wasInstalled: boolean,
): (AccessEdit | ConnectorOff)[] {
  const app = access.apps.find(({ id }) => id === requested.id);
  return requestedConnectors(access, requested).flatMap((connector): (AccessEdit | ConnectorOff)[] => {
    const choice = choices[connector.id];
    if (wasInstalled && choice === undefined) return [];
    const rows = app?.connectors.find(({ connectorId }) => connectorId === connector.id)?.rows ?? [];
    if (rows.length === 0 && choice === false && connector.group !== 'app-data') {
      return [{ appId: requested.id, connectorId: connector.id }]; // holds for the first account
    }
    return rows
      .filter(({ owner }) => !owner)
      .flatMap(({ connectionId, actions }) =>
        actions.flatMap(({ actionId, level: current }) => {
          const action = connector.actions.find(({ id }) => id === actionId);
          if (!action || !requested.actions.includes(actionId)) return [];
          const level = levelFor(action, choice ?? true);
          const isChange = level !== current && action.levels.includes(level);
          return isChange ? [{ appId: requested.id, connectionId, actionId, level }] : [];
        }),
      );
  });
}

function levelFor({ levels, defaultLevel }: ConnectorView['actions'][number], isOn: boolean): AccessLevel {
  if (!isOn) return 'off';
  return levels.includes('ask') ? 'ask' : defaultLevel;
}

/** What the package does with the data of another app, such as "Reading list / articles: Find records". */
export function describeAppDataUse(
  { connectors }: AccessState,
  { connection: connectionId, actions }: InstallPreview['uses'][number],
): string {
  const [connectorId] = connectionId.split(':');
  const connector = connectors.find(({ id }) => id === connectorId);
  const connection = connector?.connections.find(({ id }) => id === connectionId);
  const labels = actions.map((actionId) => connector?.actions.find(({ id }) => id === actionId)?.label ?? actionId);
  return `${connection?.name ?? connectionId}: ${labels.join(', ')}${connection ? '' : ' · Not installed'}`;
}

/** Waits until the app's levels can be set. An app gets its connections only when it is installed. */
export function waitForAppAccess(appId: string): Promise<AccessState> {
  const { promise, resolve, reject } = Promise.withResolvers<AccessState>();
  const stop = startAccessState(
    (state) => state.apps.some(({ id }) => id === appId) && resolve(state),
    () => reject(new Error('App installed, but Access could not load.')),
  );
  const timer = setTimeout(
    () => reject(new Error('App installed, but Access could not load. Review its settings in Access.')),
    ACCESS_LIMIT_MS,
  );
  return promise.finally(() => {
    clearTimeout(timer);
    stop();
  });
}

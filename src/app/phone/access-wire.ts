import type { PhoneEntryTypes } from '../../platform/ingress/remote/index.ts';
import type { AccessState } from '../../shared/access-state.ts';
import { DATA_BYTES, fitList, fitting, isId, jsonBytes, shorten, withShorterTexts } from './fit.ts';

const TEXT_CHARS = [2_000, 160, 40];
const NAME_CHARS = 200;
/** Of each kind of thing that a connector or an app has. */
const MAX_ROWS = 64;
const MAX_APPS = 256;
/** Room for the apps, however many connections there are. */
const CONNECTOR_BYTES = DATA_BYTES / 2;
/** From which minor version a phone knows the groups of connectors, and what is wrong with a connection. */
const DETAILS_SINCE = 7;

type Wire = PhoneEntryTypes['access.state']['result'];

/** Says nothing of the accounts behind the connections. What does not fit is left out, with all that names it. */
export function accessWire(
  state: AccessState,
  minor: number,
  problems: ReadonlyMap<string, 'reconnect' | 'unavailable'>,
): Wire {
  const wire = withShorterTexts(TEXT_CHARS, (chars) => {
    const connectors = fitConnections(
      connectorsWire(state.connectors, chars, minor >= DETAILS_SINCE ? problems : null),
    );
    const ids = new Set(connectors.flatMap(({ connections }) => connections.map(({ id }) => id)));
    return { policyVersion: state.policyVersion, connectors, apps: appsWire(state.apps, chars, ids) };
  });
  if (jsonBytes(wire) <= DATA_BYTES) return wire;
  const { apps, ...known } = wire;
  return fitList(known, 'apps', apps.map(withDecisionsAlone));
}

/** `problems`: null for a phone that knows no details. */
function connectorsWire(
  connectors: AccessState['connectors'],
  chars: number,
  problems: ReadonlyMap<string, 'reconnect' | 'unavailable'> | null,
): Wire['connectors'] {
  return connectors.slice(0, MAX_ROWS).map(({ id, name, description, icon, group, actions, connections }) => ({
    ...{ id, name, description: shorten(description, chars), icon, actions },
    ...(problems && { group }),
    connections: connections
      .filter((it) => isId(it.id))
      .slice(0, MAX_ROWS)
      .map(({ id: connectionId, name: label, owner, isDefault, builtIn }) => {
        const problem = problems?.get(connectionId);
        return {
          ...{ id: connectionId, name: shortName(label, chars), owner, isDefault, builtIn },
          ...(problem && { problem }),
        };
      }),
  }));
}

function appsWire(apps: AccessState['apps'], chars: number, connectionIds: ReadonlySet<string>): Wire['apps'] {
  return apps.slice(0, MAX_APPS).map(({ id, name, description, connectors }) => ({
    ...{ id, name: shortName(name, chars), description: shorten(description, chars) },
    connectors: connectors.map(({ connectorId, rows }) => ({
      connectorId,
      rows: rows.filter(({ connectionId }) => connectionIds.has(connectionId)),
    })),
  }));
}

function shortName(name: string, chars: number): string {
  return shorten(name, Math.min(chars, NAME_CHARS));
}

/** Without what an app may do with data of its own, which nobody can change. */
function withDecisionsAlone({ connectors, ...app }: Wire['apps'][number]): Wire['apps'][number] {
  const used = connectors.filter(({ rows }) => rows.length > 0);
  const rowsOf = ({ rows }: (typeof connectors)[number]) =>
    rows.map((row) => (row.owner ? { ...row, actions: [] } : row));
  return { ...app, connectors: used.map((it) => ({ ...it, rows: rowsOf(it) })) };
}

/** The first connections of each connector: as many as leave room for the apps. */
function fitConnections(connectors: Wire['connectors']): Wire['connectors'] {
  let rows = MAX_ROWS;
  while (true) {
    const some = connectors.map((it) => ({ ...it, connections: it.connections.slice(0, rows) }));
    if (rows === 0 || jsonBytes(some) <= CONNECTOR_BYTES) return fitting(some, CONNECTOR_BYTES);
    rows >>= 1;
  }
}

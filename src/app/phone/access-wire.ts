import type { PhoneEntryTypes } from '../../platform/ingress/remote/index.ts';
import type { AccessState } from '../../shared/access-state.ts';
import { fitList, shorten } from './fit.ts';

const DESCRIPTION_CHARS = 160;
/** From which minor version a phone knows the groups of connectors, and what is wrong with a connection. */
const DETAILS_SINCE = 7;

type Wire = PhoneEntryTypes['access.state']['result'];

/** Says nothing of the accounts behind the connections. */
export function accessWire(
  { policyVersion, connectors, apps }: AccessState,
  minor: number,
  problems: ReadonlyMap<string, 'reconnect' | 'unavailable'>,
): Wire {
  const hasDetails = minor >= DETAILS_SINCE;
  const known = {
    policyVersion,
    connectors: connectors.map(({ id, name, description, icon, group, actions, connections }) => ({
      ...{ id, name, description: shorten(description, DESCRIPTION_CHARS), icon, actions },
      ...(hasDetails && { group }),
      connections: connections.map((connection) => {
        const problem = hasDetails ? problems.get(connection.id) : undefined;
        const { id: connectionId, name: label, owner, isDefault, builtIn } = connection;
        return { id: connectionId, name: label, owner, isDefault, builtIn, ...(problem && { problem }) };
      }),
    })),
  };
  const short = apps.map((app) => ({ ...app, description: shorten(app.description, DESCRIPTION_CHARS) }));
  return fitList(known, 'apps', short);
}

/*
 * Finds the connections that their owner has to look after, by joining those of the access service
 * with the states of the accounts. AI connections are also asked about through `models`.
 */
import type { AccessService } from '../../platform/access/index.ts';
import type { Accounts } from '../../platform/accounts/index.ts';

interface Deps {
  access: Pick<AccessService, 'connections'>;
  accounts: { state(): { accounts: Pick<ReturnType<Accounts['state']>['accounts'][number], 'id' | 'state'>[] } };
  models: { needsReconnect(connectionId: string): boolean };
}

/** The connections that need their owner. That of an account is called by the connector and the account. */
export function connectionProblems({ access, accounts, models }: Deps): Map<string, 'reconnect' | 'unavailable'> {
  const problems = new Map<string, 'reconnect' | 'unavailable'>();
  const states = new Map(accounts.state().accounts.map(({ id, state }) => [id, state]));
  for (const { id, connectorId } of access.connections()) {
    // Without the connector and its colon, `gmail:bob` gives `bob`. A connection without an
    // account counts as connected, which lets an AI one reach the check below.
    const state = states.get(id.slice(connectorId.length + 1)) ?? 'connected';
    if (state !== 'connected') problems.set(id, state);
    else if (connectorId === 'ai' && models.needsReconnect(id)) problems.set(id, 'reconnect');
  }
  return problems;
}

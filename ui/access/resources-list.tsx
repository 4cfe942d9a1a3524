import { useEffect } from 'react';
import type { AccessState } from '../../src/shared/access-state.ts';
import { AccessList } from './access-rows.tsx';
import { useConnectionProblem } from './connection-problem.ts';
import { loadProvidersQuietly } from './provider-store.ts';
import { type ResourceGroup, resourceGroups } from './resource-groups.ts';
import { ResourceRow, ResourceSetRow } from './resource-rows.tsx';

/** Everything that apps can use: what the user adds, and beside it what is there anyway. */
export function ResourcesList({ access }: { access: AccessState }) {
  const findProblem = useConnectionProblem();
  // biome-ignore lint/correctness/useExhaustiveDependencies: an account may have come, gone or changed with the new state
  useEffect(loadProvidersQuietly, [access]);

  const [accounts, ...others] = resourceGroups(access, findProblem);
  return (
    <div className="resource-groups">
      <section>{accounts && <GroupList group={accounts} />}</section>
      <section>
        {others.map((group) => (
          <GroupList key={group.group} group={group} />
        ))}
      </section>
    </div>
  );
}

function GroupList({ group: { label, rows } }: { group: ResourceGroup }) {
  return (
    <AccessList label={label} headingLevel={2}>
      {rows.map((row) =>
        row.kind === 'item' ? (
          <ResourceRow key={row.item.connection.id} item={row.item} />
        ) : (
          <ResourceSetRow key={row.set.key} set={row.set} />
        ),
      )}
    </AccessList>
  );
}

/*
 * Draws the resources overview, with the accounts and the button to add one in the first section
 * and the remaining groups in the second. The access state and the problem finder go through
 * resourceGroups, and GroupList turns each resulting row into an item or a set row.
 */
import { Plus } from 'lucide-react';
import { AnimatePresence } from 'motion/react';
import { type ReactNode, useState } from 'react';
import type { AccessState } from '../../src/shared/access-state.ts';
import { AccessList } from './access-rows.tsx';
import { AddAccountDialog } from './add-account-dialog.tsx';
import { useConnectionProblem } from './connection-problem.ts';
import { type ResourceGroup, resourceGroups } from './resource-groups.ts';
import { ResourceRow, ResourceSetRow } from './resource-rows.tsx';
import { SavedAccountProblems } from './saved-account-problems.tsx';

/** Everything that apps can use: what the user adds, and beside it what is there anyway. */
export function ResourcesList({ access }: { access: AccessState }) {
  const findProblem = useConnectionProblem();
  const [isAdding, setIsAdding] = useState(false);
  // Takes the first group for the accounts, so it depends on the order in RESOURCE_GROUPS.
  // resourceGroups keeps the account group even when it has no rows, and so Add account can be
  // reached before the first account exists.
  const [accounts, ...others] = resourceGroups(access, findProblem);
  return (
    <div className="resource-groups">
      <section>
        {accounts && (
          <GroupList group={accounts}>
            <li className="row row-add">
              <button type="button" onClick={() => setIsAdding(true)}>
                <Plus />
                Add account
              </button>
            </li>
          </GroupList>
        )}
        <SavedAccountProblems />
      </section>
      <section>
        {others.map((group) => (
          <GroupList key={group.group} group={group} />
        ))}
      </section>
      <AnimatePresence>
        {isAdding && <AddAccountDialog access={access} onClose={() => setIsAdding(false)} />}
      </AnimatePresence>
    </div>
  );
}

/**
 * The children come after the rows, which puts the add button at the end of the accounts.
 */
function GroupList({ group: { label, rows }, children }: { group: ResourceGroup; children?: ReactNode }) {
  return (
    <AccessList label={label} headingLevel={2}>
      {rows.map((row) =>
        row.kind === 'item' ? (
          <ResourceRow key={row.item.connection.id} item={row.item} />
        ) : (
          <ResourceSetRow key={row.set.key} set={row.set} />
        ),
      )}
      {children}
    </AccessList>
  );
}

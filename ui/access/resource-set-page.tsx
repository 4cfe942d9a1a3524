/*
 * Shows the page of one resource set, named by the key in the route, with a row for each item. The
 * set is derived from the access state on each render, so the page follows changes to it.
 */
import { useParams } from 'react-router';
import type { AccessState } from '../../src/shared/access-state.ts';
import { ACCESS_ROUTES } from './access-routes.ts';
import { AccessBackLink, AccessList, AccessStaticRow } from './access-rows.tsx';
import { useConnectionProblem } from './connection-problem.ts';
import { findResourceSet, setSummary } from './resource-groups.ts';
import { ResourceRow, ResourceSetIcon } from './resource-rows.tsx';

export function ResourceSetPage({ access }: { access: AccessState }) {
  const { setKey = '' } = useParams();
  // The problem finder has to be passed here: without it each item would have a null error, and
  // the summary and rows would show no trouble. A key that matches no set gives null and the text
  // below.
  const set = findResourceSet(access, setKey, useConnectionProblem());
  return (
    <>
      <AccessBackLink path={ACCESS_ROUTES.resources} label="Resources" />
      {set ? (
        <>
          <AccessStaticRow icon={<ResourceSetIcon set={set} isLarge />} title={set.title} line={setSummary(set).text} />
          <AccessList label="Items" name={set.title}>
            {set.items.map((item) => (
              <ResourceRow key={item.connection.id} item={item} />
            ))}
          </AccessList>
        </>
      ) : (
        <p className="empty">This item is not available.</p>
      )}
    </>
  );
}

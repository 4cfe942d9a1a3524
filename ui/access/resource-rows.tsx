/*
 * Draws the overview rows for single connections and for sets, each linking to its own page. Both
 * build on AccessRow and differ in where the text and the problem come from: an item brings its
 * own, while a set gets them from setSummary.
 */
import { counted } from '../chat/counted.ts';
import { AccessIcon, AppIcon, ConnectorIcon } from './access-icons.tsx';
import { ACCESS_ROUTES } from './access-routes.ts';
import { AccessRow } from './access-rows.tsx';
import { type ResourceItem, type ResourceSet, setSummary } from './resource-groups.ts';

export function ResourceRow({ item }: { item: ResourceItem }) {
  const { connector, connection, error, apps } = item;
  // A profile is titled by its connector, with the connection's name on the line below. Other
  // items use the title and line worked out for them.
  const isProfile = connector.id === 'profile';
  return (
    <AccessRow
      icon={<ConnectorIcon connector={connector} hasProblem={error !== null} />}
      title={isProfile ? connector.name : item.title}
      line={isProfile ? connection.name : item.line}
      problem={error}
      path={ACCESS_ROUTES.connection(connection.id)}
    >
      {apps > 0 && <span className="small muted count-text">{counted(apps, 'app')}</span>}
    </AccessRow>
  );
}

export function ResourceSetRow({ set }: { set: ResourceSet }) {
  // With problems, the text is their count in place of the usual line, and error marks it as such.
  const { text, error } = setSummary(set);
  return (
    <AccessRow
      icon={<ResourceSetIcon set={set} />}
      title={set.title}
      line={text}
      isProblem={error}
      path={ACCESS_ROUTES.set(set.key)}
    >
      <span className="small muted count-text">{counted(set.items.length, 'item')}</span>
    </AccessRow>
  );
}

export function ResourceSetIcon({ set: { key, items }, isLarge }: { set: ResourceSet; isLarge?: boolean }) {
  // The first item speaks for the whole set. The cast relies on groupResourceRows, which makes no
  // set without items, and the items of an 'app:' set share one owner.
  const [{ connector, connection }] = items as [ResourceItem];
  if (key.startsWith('app:')) return <AppIcon appId={connection.owner} isLarge={isLarge} />;
  if (key === 'desktop') return <AccessIcon icon="monitor" tone="purple" isLarge={isLarge} />;
  return <ConnectorIcon connector={connector} isLarge={isLarge} />;
}

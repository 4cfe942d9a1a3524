/*
 * Lists the apps of the access snapshot, each with a summary of its use and a link to its own
 * page.
 */
import type { AccessState } from '../../src/shared/access-state.ts';
import { Badge } from '../kit/index.ts';
import { AppIcon } from './access-icons.tsx';
import { ACCESS_ROUTES } from './access-routes.ts';
import { AccessList, AccessRow } from './access-rows.tsx';
import { appUsage, usageText } from './levels.ts';

export function AccessAppsList({ access }: { access: AccessState }) {
  return (
    <>
      <AccessList label="Apps" headingLevel={2}>
        {access.apps.map((app) => {
          // Worked out once, so that the line and the badge of a row agree. The badge tests `> 0`
          // because a bare 0 before `&&` would be printed by React.
          const usage = appUsage(app);
          return (
            <AccessRow
              key={app.id}
              icon={<AppIcon appId={app.id} />}
              title={app.name}
              line={usageText(usage)}
              path={ACCESS_ROUTES.app(app.id)}
            >
              {usage.asks > 0 && <Badge tone="amber">{usage.asks} ask</Badge>}
            </AccessRow>
          );
        })}
      </AccessList>
      <p className="footnote">Only connected items show here. Add more on the Resources screen.</p>
    </>
  );
}

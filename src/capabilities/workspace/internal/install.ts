import { randomUUID } from 'node:crypto';
import type { ModuleContext } from '../../../platform/context/index.ts';
import { Listeners } from '../../../shared/listeners.ts';
import type { WorkspaceEvent } from '../../../shared/platform-contracts/workspace.ts';
import { workspaceEntries } from './entries.ts';
import { WorkspaceService } from './service.ts';
import { createSqliteWorkspaceStore } from './store.ts';
import type { TabPort } from './tab-port.ts';

export function install(ctx: ModuleContext, deps: { tabs: TabPort }) {
  const events = new Listeners<WorkspaceEvent>();
  const listen = (listener: (event: WorkspaceEvent) => void) => events.listen(listener);
  const service = new WorkspaceService({
    store: createSqliteWorkspaceStore(() => ctx.db.zivra.get()),
    tabs: deps.tabs,
    publish: (event) => events.emit(event),
    newId: randomUUID,
    epoch: randomUUID(),
    newEpoch: randomUUID,
  });
  ctx.entries.platform.register(workspaceEntries(service, listen));
  ctx.testMode?.onReset(() => service.deleteAll());
  return { service, listen };
}

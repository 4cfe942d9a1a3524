import { type Entry, EntryError, entryFactory } from '../../../platform/registry/index.ts';
import { errorMessage } from '../../../shared/error-message.ts';
import { type WorkspaceEvent, workspaceContracts } from '../../../shared/platform-contracts/workspace.ts';
import { parseWorkspaceKey } from '../../../shared/workspace-contracts.ts';
import type { WorkspaceService } from './service.ts';

const entry = entryFactory(workspaceContracts, { owner: 'workspace' });

/** Through these the window shows and drives the pane beside a chat. */
export function workspaceEntries(
  service: WorkspaceService,
  listen: (listener: (event: WorkspaceEvent) => void) => () => void,
): Entry[] {
  return [
    entry('workspace.get', { read: ({ key }) => inWorkspace(key, () => service.snapshot(key)) }),
    entry('workspace.attach', {
      run: ({ key, requestId = null, resource }) =>
        inWorkspace(key, async () => {
          if (resource.kind === 'job') return service.attachJob(key, resource.id, requestId);
          const { url, contextResourceId, resourceId } = resource;
          const page = await service.openPage({ key, url, contextResourceId, resourceId, requestId, isForUser: true });
          return { resourceId: page.id };
        }),
    }),
    entry('workspace.select', {
      run: ({ key, resourceId }) =>
        inWorkspace(key, () => {
          service.select({ key, resourceId });
          return {};
        }),
    }),
    entry('workspace.close', {
      run: ({ key, resourceId }) =>
        inWorkspace(key, async () => {
          await service.closeForUser(key, resourceId);
          return {};
        }),
    }),
    entry('workspace.events', { open: (_args, _caller, emit) => ({ initial: { kind: 'none' }, close: listen(emit) }) }),
  ];
}

/** The schema knows only the length of a key. Whatever fails is told to the caller as a refusal. */
async function inWorkspace<Result>(key: string, run: () => Result | Promise<Result>): Promise<Result> {
  try {
    parseWorkspaceKey(key);
    return await run();
  } catch (error) {
    throw new EntryError('invalid_args', errorMessage(error));
  }
}

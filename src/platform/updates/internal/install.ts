import type { UpdateStatus } from '../../../shared/interface/update-status.ts';
import { updatesContracts } from '../../../shared/platform-contracts/updates.ts';
import type { ModuleContext } from '../../context/index.ts';
import { createLogger } from '../../logging/index.ts';
import { type Entry, entryFactory } from '../../registry/index.ts';
import { StatusCell } from './status.ts';
import { type AutoUpdater, Updater } from './updater.ts';

const INITIAL_CHECK_DELAY_MS = 10_000;

export interface UpdatesDeps {
  isPackaged: boolean;
  version: string;
  /** Nothing in a build without a release feed: its updates are off. */
  loadUpdater: (() => Promise<AutoUpdater>) | null;
  startBackgroundCheck?: boolean;
}

export function install(ctx: ModuleContext, deps: UpdatesDeps): void {
  ctx.entries.platform.register(updatesPlatformEntries(deps));
}

const entry = entryFactory(updatesContracts, { owner: 'updates' });

export function updatesPlatformEntries(deps: UpdatesDeps): Entry[] {
  const log = createLogger('updater');
  const disabled = disabledStatus(deps);
  const status = new StatusCell(disabled ?? { state: 'idle' });
  const updater = !disabled && deps.loadUpdater ? new Updater(deps.loadUpdater, status, log) : null;
  if (disabled) log.info(`auto-update disabled (${deps.isPackaged ? 'no release feed' : 'unpackaged build'})`);
  // Later, so that it does not compete with the start for the disk and the network.
  else if (deps.startBackgroundCheck !== false) {
    setTimeout(() => void updater?.checkInBackground(), INITIAL_CHECK_DELAY_MS).unref();
  }

  return [
    entry('updates.version', { read: () => ({ version: deps.version, isPackaged: deps.isPackaged }) }),
    entry('updates.check', { run: () => updater?.check() ?? status.current }),
    entry('updates.install', { run: () => updater?.install() ?? status.current }),
    entry('updates.status', {
      open: (_args, _caller, emit) => ({ initial: status.current, close: status.listen(emit) }),
    }),
  ];
}

function disabledStatus({ isPackaged, loadUpdater }: UpdatesDeps): UpdateStatus | null {
  if (!isPackaged) return { state: 'disabled', reason: 'updates run only in packaged builds' };
  return loadUpdater ? null : { state: 'disabled', reason: 'this build has no release feed' };
}

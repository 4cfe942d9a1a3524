import type { AccessService } from '../../../platform/access/index.ts';
import type { ModuleContext } from '../../../platform/context/index.ts';
import { VirtualFileSystem } from '../../../platform/vfs/index.ts';
import { ATTACHMENTS_FOLDER } from '../../../shared/chat/attachments.ts';
import { fileEntries, mountEntries } from './entries.ts';
import { Mounts } from './mounts.ts';
import { type SourceAppPort, sourceAppEntries } from './source-app-entries.ts';

export function install(ctx: ModuleContext, access: AccessService, sourceApps: SourceAppPort) {
  const service = new VirtualFileSystem(() => ctx.db.apps.get(), ATTACHMENTS_FOLDER);
  const mounts = new Mounts(service, access);
  const seed = () => mounts.seed();
  seed();
  access.onReset(seed);
  ctx.entries.cap.register([...fileEntries(service), ...sourceAppEntries(service, sourceApps)]);
  ctx.entries.platform.register(mountEntries(service, mounts));
  ctx.testMode?.onReset(() => {
    service.reset();
    seed();
  });
  return { service, seed };
}

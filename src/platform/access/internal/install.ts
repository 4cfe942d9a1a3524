/*
 * Builds the access service on the module's database, prepares the stored connections and
 * registers the platform and app entries.
 */
import type { ModuleContext } from '../../context/index.ts';
import { AccessService } from './access-service.ts';
import { accessCapEntries, accessPlatformEntries } from './entries.ts';
import type { AccessRegistration } from './model.ts';
import { ensureConnectionColumns } from './store.ts';

export function install(ctx: ModuleContext, deps: { registration: AccessRegistration }): AccessService {
  const { zivra } = ctx.db;
  const access = new AccessService(() => zivra.get(), deps.registration);
  // Goes first, so that the connection columns are in place before the built-ins are ensured and
  // entries can reach the service.
  ensureConnectionColumns(zivra.get());
  access.ensureBuiltIns();
  ctx.entries.platform.register(accessPlatformEntries(access));
  ctx.entries.cap.register(accessCapEntries(access));
  ctx.testMode?.onReset(() => access.reset());
  return access;
}

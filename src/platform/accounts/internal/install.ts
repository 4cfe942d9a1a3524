/*
 * Builds the account service from the module's context and registers its entries. Test mode swaps
 * the stored vault for one in memory and the browser sign-in for a scripted broker.
 */
import type { AccessService } from '../../access/index.ts';
import type { ModuleContext } from '../../context/index.ts';
import { Accounts } from './accounts.ts';
import { accountEntries } from './entries.ts';
import { AccountTestControl } from './testing/account-test-control.ts';
import { createMemoryVault } from './testing/memory-vault.ts';
import { type AccountSealer, AccountVault } from './vault.ts';

export interface AccountsDeps {
  access: AccessService;
  sealer: AccountSealer;
  openExternal(url: string): Promise<void>;
}

export function install(ctx: ModuleContext, { access, sealer, openExternal }: AccountsDeps) {
  const { db, entries, testMode } = ctx;
  const vault = testMode ? createMemoryVault() : new AccountVault(db.settings, sealer);
  // The service and the test control need each other. The broker reads `control` only when a
  // sign-in calls it, after the assignment below.
  const service = new Accounts(vault, access, db.zivra.transaction, {
    openExternal,
    ...(testMode && { broker: { authorize: (config, signal) => control!.authorize(config, signal) } }),
  });
  const control = testMode && new AccountTestControl(service, vault, access, testMode);
  entries.platform.register(accountEntries(service));
  testMode?.onReset(() => {
    service.clear();
    control?.reset();
  });
  return {
    service,
    close() {
      // Goes first, while the service is still open.
      control?.reset();
      service.close();
    },
  };
}
